import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

test("a project and a draft reach the disk without a quit, and outlast a browser that is killed", async (t) => {
  const open = await openApp(t);
  const { app, computer } = open;
  const isOnDisk = (text: string) =>
    globSync(join(computer.dataDir, "**", "Local Storage", "leveldb", "*.log")).some((file) =>
      readFileSync(file).includes(text),
    );
  let visitor = await visitAgents(open);
  await makeProject(open, visitor, "shop");
  await newChat(visitor);
  // One change would prove little: a browser by itself writes the first one soon, and then only one a minute.
  for (const words of ["half a thought", " or two"]) {
    await visitor.type(words);
    await until(() => isOnDisk(words), `"${words}" is on disk`);
  }

  const before = await open.dashboard();
  for (const pid of await app.desktop.app.shellProcessIds()) process.kill(pid, "SIGKILL");
  await until(() => before.isCrashed() || before.isLoading() || before.isDestroyed(), "the page is gone");
  await open.quit();

  visitor = await visitAgents(await computer.open());
  await visitor.readsAll("#agentCrumbProject", ["shop"]);
  await until(
    async () => (await visitor.page.run("document.activeElement.value")) === "half a thought or two",
    "the draft",
  );
});
