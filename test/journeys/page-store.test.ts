import assert from "node:assert/strict";
import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

const PROJECT_ROWS = "#agentSpacesList";

test("projects and unsent words outlast a bit that flips in the browser's store", async (t) => {
  let open = await openApp(t);
  const { computer } = open;
  let visitor = await visitAgents(open);
  await visitor.page.run("localStorage.setItem('witness', 'here')");
  await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.type("half a thought");
  await open.quit();

  const [log] = globSync(join(computer.dataDir, "**", "Local Storage", "leveldb", "*.log"));
  const bytes = readFileSync(log!);
  bytes[bytes.indexOf("witness")]! ^= 1;
  writeFileSync(log!, bytes);

  open = await computer.open();
  visitor = await visitAgents(open);
  assert.equal(
    await visitor.page.run("localStorage.getItem('witness')"),
    null,
    "the browser dropped its store",
  );
  await visitor.reads(PROJECT_ROWS, "shop");
  await until(
    async () => (await visitor.page.run("document.activeElement.value")) === "half a thought",
    "the draft",
  );

  // A page that loads again is given the newest copy of its store.
  await makeProject(open, visitor, "blog");
  await visitor.page.run("localStorage.clear()");
  visitor.page.reload();
  visitor = await visitAgents(open);
  for (const name of ["shop", "blog"]) await visitor.reads(PROJECT_ROWS, name);
});
