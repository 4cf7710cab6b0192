import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Answer } from "../../src/common/contract/answers.ts";
import { UNDO_MS } from "../../src/common/contract/schedules.ts";
import { type Clock, systemClock } from "../../src/main/base/clock.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { row, serveSite } from "../site.ts";
import { until } from "../until.ts";
import { webPageOf } from "./previewing.ts";
import { AT_REST, CONVERSATION, makeProject, newChat, savedChat, visit, visitAgents } from "./visitor.ts";

const DAY = 86_400_000;
const TICK = 15_000;
const POSIX = { skip: process.platform === "win32" };
const EACH_MORNING = { frequency: "daily", time: "09:00", timezone: "UTC", weekday: 1, missed: "catch-up" };

test(
  "a schedule runs with the window closed and calls the user back, and one that an agent proposes waits for them",
  POSIX,
  async (t) => {
    let endUndo = () => {};
    const { clock, turn } = turnedClock({
      after(ms, run) {
        if (ms !== UNDO_MS) return systemClock.after(ms, run);
        endUndo = run;
        return () => {};
      },
    });
    const open = await openApp(t, { clock });
    const { records } = open.app.desktop;
    await until(() => open.app.backend.status.current() === "ready");
    const visitor = await visitAgents(open);
    await makeProject(open, visitor, "shop");
    const proposal = `tamsel-schedule add --prompt "Water the plants" --in 2d`;
    open.computer.stage.play({
      claude: {
        turns: [
          [{ say: "No new errors." }],
          [{ shell: `${proposal} > /dev/null && echo Turn it on below.` }],
        ],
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
    turn(1);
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
  },
);

test(
  "runs that nobody watches know the user's rules and have their browser, and one that can't be sent says so",
  POSIX,
  async (t) => {
    const { clock, turn } = turnedClock();
    const site = await serveSite({ "/": `<title>Orders</title><body style="background: red">` });
    t.after(site.close);
    const open = await openApp(t, { clock, agents: ["claude", "codex"] });
    const { stage } = open.computer;
    stage.play({
      claude: {
        replies: { "Count the orders": [{ shell: `tamsel-browser goto ${site.url("/")}` }] },
        turns: [[{ say: "Hello." }]],
      },
    });
    const visitor = await visitAgents(open);
    const repoPath = await makeProject(open, visitor, "shop");
    const ask = async (operation: string, payload: object) =>
      given((await visitor.page.run(`${operation}(${JSON.stringify(payload)})`)) as Answer<object>);
    await ask("zpAgent.writeMemory", { repoPath, updates: { rules: ["Never push to main"] } });
    const template = { coderChoiceId: "claude:claude-opus-5[1m]" };
    const input = { prompt: "Count the orders", repoPath, when: EACH_MORNING, target: "new-chat", template };
    await ask("zpScheduler.call", { op: "create", input });

    turn(1);
    await visitor.use("#agentNavList [data-chat-id]");
    await visitor.reads(CONVERSATION, "goto");
    await visitor.sees(AT_REST);
    const [told] = stage
      .calls("claude")
      .flatMap(({ input }) => input.filter((line) => line.includes("Count the")));
    assert.match(told ?? "", /Never push to main/);
    await visitor.use("#agentCrumbBrowser.has-agent-tab");
    const page = webPageOf(visitor);
    await page.shows("100");
    await page.click(row(3));
    await visitor.reads(".agent-strip", "You have this tab.");
    turn(2);
    await visitor.reads(".agent-strip", "Claude opened this tab");
    await until(
      async () => (await visitor.texts(CONVERSATION))[0]!.split(": ok").length === 3,
      "the second look",
    );

    await visitor.page.run("document.querySelector('#agentComposerInput').focus()");
    const chat = { repoPath, chatId: await newChat(visitor) };
    await visitor.type("Good morning\n");
    await visitor.reads(CONVERSATION, "Hello.");
    await visitor.sees(AT_REST);
    const messageId = savedChat(repoPath, chat.chatId).messages[0]!.id;
    const repeat = { ...chat, ...EACH_MORNING, messageId, expectedConnectorConnectionIds: [] };
    await ask("zpAgent.chatRepeat", { ...repeat, action: "save" });
    await ask("zpAgent.chatSetModels", { ...chat, coderChoiceId: "codex:gpt-5.5" });
    turn(3);
    await visitor.reads(CONVERSATION, "Send a message there first. Then press Resume under Manage.");
    await savePicture(visitor.page, "repeat-unsent");
    await visitor.type("Go on\n");
    await visitor.reads(CONVERSATION, "You said: Go on");
    await visitor.sees(AT_REST);
    await visitor.use(".agent-repeats button");
    await visitor.use(".repeat-manage [data-action=resume]");
    await visitor.sees(".repeat-manage [data-action=pause]");
    await visitor.press("Escape");
    turn(4);
    await visitor.reads(CONVERSATION, "You said: Good morning");
  },
);

/**
 * A clock that runs like the computer's own, but as many days ahead as `turn` was told. It begins at twenty past the
 * hour, since a schedule that came due in the midst of its test would run once more than expected.
 */
function turnedClock(more: Partial<Clock> = {}) {
  const ahead = ((80 - new Date().getMinutes()) % 60) * 60_000;
  let days = 0;
  const clock: Clock = {
    ...systemClock,
    now: () => Date.now() + ahead + days * DAY,
    // Only the schedules look at the time this often.
    every: (ms, run) => systemClock.every(ms === TICK ? 100 : ms, run),
    ...more,
  };
  return { clock, turn: (to: number) => (days = to) };
}
