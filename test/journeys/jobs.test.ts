import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { ended, leaveNoJobs, POSIX, untilFile } from "../../src/main/jobs/jobs.fixture.ts";
import { openApp } from "../app.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, newChat, savedRows, visitAgents, WORKING_LINE } from "./visitor.ts";

const startsJob = (key: string) => ({
  shell: `tamsel-job start --key ${key} --verify true --command 'echo 3 of 9; ${untilFile(key)}' > /dev/null && echo Started ${key}.`,
});
const plans = (line: string) => [{ shell: `tamsel-plan ${line} > /dev/null && echo Noted.` }, { run: "ls" }];

test(
  "a plan and its jobs outlast a message, a quit and a kill, and each outcome is told once",
  POSIX,
  async (t) => {
    let root = "";
    leaveNoJobs(t, () => [root]);
    const open = await openApp(t);
    const { computer } = open;
    let visitor = await visitAgents(open);
    const shop = await makeProject(open, visitor, "shop");
    const chatId = await newChat(visitor);
    const rows = () => savedRows(shop, chatId);
    root = join(computer.dataDir, "jobs", chatId);
    const turns = [
      [...plans('set "Build it" Pack Ship'), { until: "seen" }, ...plans("start 1"), startsJob("build")],
      [...plans("done 2"), { say: "It is noon." }],
      [{ say: "It is built." }, startsJob("pack")],
      [{ say: "It is packed." }],
      [...plans("done 1"), startsJob("ship")],
      [{ say: "Looking." }, { until: "never" }],
      [{ say: "It is one." }],
    ];
    computer.stage.play({ claude: { turns } });

    await visitor.fill("Build it");
    await visitor.readsAll(".agent-plan-count", ["Step 1 of 3"]);
    computer.stage.release("seen");
    await visitor.reads(".agent-plan [data-status=active]", "Build it");
    await visitor.reads(WORKING_LINE, "build: 3 of 9");
    // A page that opens later shows the job too, and a message is still answered while the job runs.
    open.app.mainWindow.window()!.close();
    await open.app.router.openDashboard("agents", { userAsked: true });
    visitor = await visitAgents(open);
    await visitor.reads(WORKING_LINE, "build: 3 of 9");
    await visitor.fill("What time is it?");
    await visitor.reads(CONVERSATION, "It is noon.");
    await visitor.use("#agentCrumbTasks");
    await visitor.readsAll(".agent-tasks-count", ["1 running in 1 chat"]);
    await open.quit();

    writeFileSync(join(shop, "build"), "");
    await ended(root, "build");
    const second = computer.spawn();
    // On a busy computer the app's start and each of the agent's steps take their time.
    await until(() => rows().some((row) => row.startsWith("Job “build” finished")));
    await until(() => existsSync(join(root, "pack")), "the next job");
    await until(() => rows().at(-1)?.includes('Waiting for the job "pack"'));
    second.kill("SIGKILL");
    await once(second, "exit");
    writeFileSync(join(shop, "pack"), "");
    await ended(root, "pack");

    visitor = await visitAgents(await computer.open());
    await visitor.reads(CONVERSATION, "It is packed.");
    await visitor.readsAll(WORKING_LINE, []);
    assert.deepEqual(
      rows().filter((row) => row.startsWith("Job ")),
      ["build", "pack"].map((key) => `Job “${key}” finished. Asking the agent to report.`),
    );

    await visitor.fill("Go on");
    await visitor.reads(".agent-plan-count", "Step 3 of 3");
    await visitor.reads(WORKING_LINE, "ship: 3 of 9");
    // Neither Send now nor Escape ends the job. Shift+Tab chooses another effort, at which a message can't
    // join the running turn.
    await visitor.fill("Look around");
    await visitor.reads(CONVERSATION, "Looking.");
    await visitor.press("Shift+Tab");
    // A press right after the row above has gone would be dropped.
    await until(
      async () => !/\(0s/.test(String(await visitor.texts(WORKING_LINE))),
      "a second of the answer",
    );
    await visitor.fill("Count the pages");
    await visitor.use(".agent-queued__send");
    await visitor.reads(CONVERSATION, "It is one.");
    await visitor.reads(WORKING_LINE, "ship: 3 of 9");
    await visitor.press("Escape");
    // A press right after the end of an answer counts as meant for that answer, and is dropped.
    await until(async () => {
      await visitor.page.run("document.querySelector('#agentStopBtn').focus()");
      await visitor.enter();
      return (await visitor.texts(CONVERSATION)).some((text) => text.includes("Stopped: ship."));
    });
    const { status, commandPid } = await ended(root, "ship");
    assert.deepEqual([status, isRunning(commandPid!)], ["cancelled", false]);
  },
);
