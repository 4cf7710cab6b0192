import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { UNDO_MS } from "../../src/common/contract/schedules.ts";
import { type Clock, systemClock } from "../../src/main/base/clock.ts";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, visit, visitAgents } from "./visitor.ts";

const DAY = 86_400_000;
const TICK = 15_000;

test("a schedule runs with the window closed and calls the user back, and one that an agent proposes waits for them", {
  skip: process.platform === "win32",
}, async (t) => {
  let ahead = 0;
  let endUndo = () => {};
  const clock: Clock = {
    ...systemClock,
    now: () => Date.now() + ahead,
    after(ms, run) {
      if (ms !== UNDO_MS) return systemClock.after(ms, run);
      endUndo = run;
      return () => {};
    },
    // Only the schedules look at the time this often.
    every: (ms, run) => systemClock.every(ms === TICK ? 100 : ms, run),
  };
  const open = await openApp(t, { clock });
  const { records } = open.app.desktop;
  await until(() => open.app.backend.status.current() === "ready");
  const visitor = await visitAgents(open);
  await makeProject(open, visitor, "shop");
  const proposal = `tamsel-schedule add --prompt "Water the plants" --in 2d`;
  open.computer.stage.play({
    claude: {
      turns: [[{ say: "No new errors." }], [{ shell: `${proposal} > /dev/null && echo Turn it on below.` }]],
    },
  });

  await visitor.use(".rail [data-view=scheduler]");
  await visitor.use("#schedulerBody [data-action=new]");
  await visitor.sees(".schedule-sheet textarea:focus");
  await visitor.type("Check the logs");
  await visitor.use("[data-analytics-id=scheduler_project_menu]");
  await visitor.sees(".t-menu");
  await visitor.press("ArrowDown");
  await visitor.press("Enter");
  await visitor.reads("[data-analytics-id=scheduler_project_menu]", "shop");
  await visitor.use("[data-value=daily]");
  const time = "document.querySelector('.schedule-sheet [type=time]')";
  await visitor.page.run(`${time}.focus()`);
  await visitor.type("1805");
  assert.equal(await visitor.page.run(`${time}.value`), "18:05", "the field has the region's 24 hours");
  await visitor.use("[data-analytics-id=scheduler_sheet_create]:enabled");
  await visitor.reads(".scheduler-name", "Check the logs");

  open.app.mainWindow.window()!.close();
  ahead = DAY;
  const notice = await until(() => records.notifications[0], "the notice");
  assert.deepEqual([notice.title, notice.body], ["Check the logs finished", "No new errors."]);
  notice.click();
  const later = await visit(await open.dashboard());
  await later.reads(CONVERSATION, "No new errors.");
  await later.reads(".agent-run-line", "Scheduled run of Check the logs");

  await later.use(".rail [data-view=scheduler]");
  await later.use("[data-value=history]");
  await later.use(".scheduler-row [data-action=open-run]");
  await later.sees("#agentComposer:not([hidden])");
  await later.press("Control+L");
  await later.sees("#agentComposerInput:focus");
  await later.fill("Remind me of the plants");
  await later.reads(".schedule-card", "Off until you turn it on.");
  await later.use("[data-analytics-id=schedule_card_on]");
  await later.reads(".schedule-card", "Next run: ");

  // The time for an undo runs out also when the window has gone.
  await later.use("[data-analytics-id=schedule_card_remove]");
  await later.reads(".schedule-card", "Schedule removed. Nothing will run.");
  const saved = () => readFileSync(join(open.computer.dataDir, "agent-schedules.json"), "utf8");
  assert.match(saved(), /Water the plants/);
  open.app.mainWindow.window()!.close();
  await until(() => !open.app.mainWindow.window(), "the window's end");
  assert.match(saved(), /Water the plants/);
  endUndo();
  await until(() => !saved().includes("Water the plants"), "the removal");
});
