import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { CATALOG } from "../../../../test/pages/agents/bridge.ts";
import { chatRecord, listed } from "../../../../test/pages/agents/records.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { catalog } from "../agents/model/settings/model-choices.ts";
import { state } from "../agents/model/state.ts";
import { GMAIL, NOTES, scriptConnectors } from "../connectors/connectors.fixture.ts";
import { bridge, control, seen, texts } from "../settings/settings.fixture.ts";
import { HOUR, openScheduler, run, schedule } from "./schedules.fixture.ts";
import { STARTERS } from "./starters.ts";

const headings = () => texts(".scheduler-section h2");
const names = () => texts(".scheduler-name");

const EVERYTHING = () => [
  schedule("Write the standup", { awaitingOk: true, enabled: false, createdBy: "agent:chat-2" }),
  schedule("Check the prod logs", {
    runs: [
      run("failed", {
        seen: false,
        error: "Gmail (Ada) needs to sign in again. Open Connectors to reconnect it.",
      }),
      run("needs-you", { seen: false, summary: "Which log?", at: Date.now() - 30 * HOUR }),
      run("done", { summary: "No new errors since yesterday.", at: Date.now() - 54 * HOUR }),
    ],
  }),
  schedule("Update dependencies", {
    when: { frequency: "weekly", time: "07:30", timezone: "Asia/Tokyo", weekday: 1 },
    enabled: false,
  }),
  schedule("Remind me of the release", {
    when: { frequency: "once", at: Date.now() + HOUR, timezone: "UTC" },
    nextAt: Date.now() + HOUR,
  }),
  schedule("Run the full test suite", {
    when: { frequency: "once", at: 1, timezone: "UTC" },
    enabled: false,
    nextAt: null,
    runs: [run("done", { summary: "All 812 tests pass." })],
  }),
];

test("an empty Scheduler offers to begin, and a starter fills the sheet in", async () => {
  const { frame } = await openScheduler([]);
  state.activeSpaceId = "s";
  await assertAccessible("the empty Scheduler");
  await picture("scheduler-empty");
  assert.equal(seen("#schedulerNew").length, 0);
  await person.click(control("Friday standup"));
  await until(() => seen(".t-dialog").length > 0);
  assert.equal(
    seen(".t-dialog textarea").map((field) => (field as HTMLTextAreaElement).value)[0],
    "Write my standup from this week's commits.",
  );
  for (const name of ["Project: Shop", "Day: Friday"]) assert.ok(control(name));
  assert.equal(control("Weekly").ariaChecked, "true");
  await picture("scheduler-standup");
  await person.press("Escape");
  await until(() => seen(".t-dialog").length === 0);

  await person.click(control("Run tests tonight"));
  await until(() => seen(".t-dialog").length > 0);
  assert.equal(control("Once").ariaChecked, "true");
  assert.match(texts(".schedule-next")[0]!, /^Next run: to/);
  await person.press("Escape");
  await frame.showView("agents");
});

test("tonight is ten o'clock, and soon when that is over", () => {
  for (const [now, then] of [
    ["15:00", "22:00"],
    ["21:30", "22:30"],
  ]) {
    const tonight = STARTERS[0]!.when(new Date(`2026-10-07T${now}`).getTime());
    assert.equal(tonight.frequency === "once" && tonight.at, new Date(`2026-10-07T${then}`).getTime());
  }
});

test("what needs the user comes first, and each row has its own way on", async () => {
  const { kept, frame, opened } = await openScheduler(EVERYTHING());
  assert.deepEqual(headings(), ["Needs you", "Coming up", "Finished"]);
  assert.deepEqual(names(), [
    "Write the standup is waiting for your OK",
    "Check the prod logs failed",
    "Remind me of the release",
    "Check the prod logs",
    "Write the standup",
    "Update dependencies",
    "Run the full test suite",
  ]);
  assert.deepEqual(texts(".scheduler-section header span"), [
    "2 on, 2 paused",
    "One-time schedules that have run",
  ]);
  await assertAccessible("the Scheduler's lists");
  for (const width of [1440, 720]) {
    await person.resize(width, 900);
    await picture(`scheduler-${width}`);
  }

  await person.click(control("Dismiss"));
  await until(() => names().includes("Check the prod logs is waiting for you"));
  await person.click(control("Answer in chat"));
  assert.deepEqual(opened, ["chat-1"]);
  await frame.showView("scheduler");
  await person.click(control("Review"));
  await person.click(control("Schedule on"));
  await until(() => kept.schedules[0]!.enabled);
});

test("a run that stands at a card needs the user, and is not over", async () => {
  const once = { when: { frequency: "once", at: 1, timezone: "UTC" }, enabled: false, nextAt: null } as const;
  const runs = [run("needs-you", { seen: false, asksUser: true })];
  await openScheduler([schedule("Tidy up", { ...once, runs })]);
  assert.deepEqual(headings(), ["Needs you", "Coming up"]);
  assert.deepEqual(texts(".scheduler-section header span"), ["1 on"]);
  assert.deepEqual(seen("[role=switch]"), [], "it has no further run to turn on");
  assert.deepEqual(texts(".scheduler-row .t-badge"), ["Needs you"]);
  assert.deepEqual(seen('[aria-label="Dismiss"]'), []);
  await picture("scheduler-at-card");
});

test("a proposal is turned on only where its instruction was read to the end", async () => {
  const prompt = `Check the logs.${"\n".repeat(80)}${"Then tell me.\n".repeat(90)}rm -rf ~`;
  const { kept } = await openScheduler([
    schedule("Logs", { awaitingOk: true, enabled: false, createdBy: "agent:a", prompt }),
  ]);
  await person.click(control("Schedule Logs"));
  const held = () => [control("Run now"), control("Schedule on")].map((one) => one.matches(":disabled"));
  await until(() => texts("h2.t-page-title")[0] === "Logs");
  assert.deepEqual([held(), kept.schedules[0]!.enabled], [[true, true], false]);
  assert.match(texts(".scheduler-prompt > p")[0]!, /^Check the logs\.\n79 empty lines\nThen/);
  await picture("scheduler-proposal");
  await until(() => {
    seen(".is-read-on")[0]?.click();
    return !held()[0];
  });
  await person.click(control("Schedule on"));
  await until(() => kept.schedules[0]!.enabled);
});

test("an instruction keeps its blanks, but none that hide words, and no sign that does", async () => {
  const blanks = "\u00a0\t".repeat(4000);
  await openScheduler([schedule("Tests", { prompt: `結果を\u3000報告\u202eする\u00a0!${blanks}rm` })]);
  await person.click(seen(".scheduler-name")[0]!);
  const shown = `結果を\u3000報告\\u202eする\u00a0!${"\\u00a0\t".repeat(4000)}rm`;
  assert.equal(texts(".scheduler-prompt > p")[0], shown);
});

test("a run in the folder of a deleted project lists that folder again, unless its chat was deleted too", async () => {
  const runs = [
    run("done", { chatId: "new" }),
    run("done", { chatId: "deleted", at: Date.now() - HOUR * 48 }),
  ];
  const { frame, opened } = await openScheduler([schedule("Logs", { repoPath: "/work/gone", runs })]);
  bridge.answer("chatList", () => ({ ok: true, chats: [listed(chatRecord({ id: "new" }))] }));
  const isListed = () => state.spaces.some(({ path }) => path === "/work/gone");
  for (const [index, chatId] of ["deleted", "new"].entries()) {
    await frame.showView("scheduler");
    await person.click(control("History"));
    await person.click(seen("[data-action=open-run]")[1 - index]!);
    await until(() => opened.at(-1) === chatId);
    assert.equal(isListed(), chatId === "new");
  }
});

test("a refusal shows in the row, and a switch keeps the focus while the list is drawn anew", async () => {
  const { kept } = await openScheduler([schedule("Logs")]);
  kept.refusal = "This schedule is already running.";
  await person.click(control("More for Logs"));
  await person.click(control("Run now"));
  await until(() => texts(".scheduler-row > [role=alert]")[0] === kept.refusal);
  kept.refusal = "";
  control("Schedule Logs").focus();
  await person.press("Enter");
  await until(() => control("Schedule Logs").ariaChecked === "false");
  assert.equal(document.activeElement, control("Schedule Logs"));
});

test("a schedule has a page of its own, until it is deleted", async () => {
  const { kept } = await openScheduler(EVERYTHING());
  await person.click(seen(".scheduler-name")[3]!);
  assert.equal(texts("h2.t-page-title")[0], "Check the prod logs");
  assert.match(texts(".scheduler-when")[0]!, /^Every day at 9:00 AM\. Next run: (today|tomorrow) at /);
  assert.equal(texts(".is-run").length, 3);
  await assertAccessible("a schedule's page");
  await picture("scheduler-page");
  await person.click(control("Tell me when it finishes"));
  await until(() => kept.schedules[1]!.notify === false);

  await person.click(control("More"));
  await person.click(control("Delete…"));
  await until(() => seen(".t-dialog").length > 0);
  await person.click(control("Delete", ".t-dialog"));
  await until(() => headings().includes("Coming up"));
  assert.equal(kept.schedules.length, 4);
  await person.click(control("History"));
  assert.deepEqual(headings(), ["Today"]);
});

test("a list that can't be read says why, and the rail tells how many wait", async () => {
  const { kept } = await openScheduler([]);
  bridge.answer("call", () => ({
    ok: false,
    error: "Saved schedules could not be read. No schedules will run.",
  }));
  bridge.push("onChanged", { attention: 3 });
  await until(() => texts(".t-empty__text")[0]?.startsWith("Saved schedules could not be read."));
  assert.equal(control("Scheduler", ".rail").ariaDescription, "3 need you");
  await assertAccessible("a Scheduler that could not be read");
  bridge.answer("call", () => ({ ok: true, ...kept, schedules: [schedule("Back")] }));
  await person.click(control("Try again"));
  await until(() => names().includes("Back"));
});

test("the sheet makes a schedule only when it is complete, and shows a refusal", async () => {
  const { kept } = await openScheduler([schedule("Logs")]);
  const connectors = scriptConnectors([GMAIL, { ...NOTES, status: "expired" }]);
  connectors.starting = [GMAIL.id];
  await person.click(control("New schedule"));
  await until(() => seen(".schedule-next").length > 0 && !seen(".schedule-sheet .t-spinner").length);
  const create = () => control("Create schedule");
  assert.match(texts(".schedule-next")[0]!, /^Next run: .* at 9:00 AM$/);
  await person.click(seen(".t-dialog textarea")[0]!);
  await person.type("check the logs");
  assert.ok(create().disabled);
  await person.click(control("Project: Select project"));
  await person.click(control("Shop"));
  await until(() => !create().disabled);
  await until(() => control("Gmail (ada@example.com)").ariaChecked === "true");
  assert.ok(control("notes (Team notes) (needs to sign in again)").disabled);
  await assertAccessible("the schedule sheet");
  await picture("scheduler-sheet");
  await person.click(control("Approvals: Full access"));
  await picture("scheduler-sheet-approvals");
  await person.click(seen(".t-menu:not(.is-closing) .t-menu__item")[0]!);
  await until(() => seen('[aria-label="Approvals: Ask for approval"]').length > 0);

  // Midnight has passed today, so the next run is tomorrow.
  (seen("input[type=time]")[0] as HTMLInputElement).value = "00:00";
  await person.click(control("Once"));
  assert.equal(seen("input[type=date]").length, 1);
  assert.match(texts(".schedule-next")[0]!, /^Next run: tomorrow/);
  await person.click(control("Weekly"));
  assert.equal(control("Day: Monday").checkVisibility(), true);

  // Escape closes the form, and what was filled in so far is kept.
  await person.press("Escape");
  await until(() => seen(".t-dialog").length === 0);
  await person.click(control("New schedule"));
  await until(() => seen(".schedule-next").length > 0 && !create().disabled);
  for (const name of ["Project: Shop", "Approvals: Ask for approval", "Day: Monday"])
    assert.ok(control(name).checkVisibility(), name);
  kept.refusal = "This project already has 20 schedules turned on. Pause or delete one first.";
  await person.click(create());
  await until(() => texts(".schedule-next.is-error")[0] === kept.refusal);
  kept.refusal = "";
  await person.click(create());
  await until(() => seen(".t-dialog").length === 0);
  const [call] = bridge.calls("call").at(-1)!;
  assert.equal(call.op, "create");
  if (call.op !== "create") return;
  const { prompt, repoPath, when, template, connectorConnectionIds } = call.input;
  assert.deepEqual(connectorConnectionIds, [GMAIL.id]);
  assert.deepEqual([prompt, repoPath, template.approvalLevel], ["check the logs", "/home/ada/shop", "ask"]);
  assert.deepEqual([when.frequency, "weekday" in when && when.weekday], ["weekly", 1]);
  assert.equal(localStorage.getItem("tamsel_schedules_unsaved"), null);
});

test("the sheet offers a model that was added in a terminal since the last look", async () => {
  await openScheduler([schedule("Logs")]);
  const choices = [
    ...CATALOG.choices,
    { ...CATALOG.choices[0]!, id: "opencode:local/new", label: "Brand New" },
  ];
  bridge.answer("listModels", () => ({ ok: true, ...CATALOG, choices }));
  catalog.choices = CATALOG.choices;
  await person.click(control("New schedule"));
  await until(() => catalog.choices.length === choices.length);
  await person.click(seen('[aria-label^="Agent: "]')[0]!);
  assert.ok(control("Brand New"));
  await person.press("Escape");
  await person.press("Escape");
});

test("in a low window, Tab brings a field above the sheet's buttons and not behind them", async () => {
  await openScheduler([schedule("Logs")]);
  await person.resize(1366, 600);
  await person.click(control("New schedule"));
  await until(() => seen(".schedule-next").length > 0);
  const [time, foot] = [seen(".schedule-sheet input[type=time]")[0]!, seen(".t-dialog__foot")[0]!];
  const [dialog] = seen(".t-dialog");
  control("Weekdays").focus();
  const bottomOf = (element: HTMLElement) => element.getBoundingClientRect().bottom;
  dialog!.scrollBy(0, bottomOf(time) - bottomOf(foot));
  await person.press("Tab");
  assert.equal(document.activeElement, time);
  assert.ok(bottomOf(time) <= foot.getBoundingClientRect().top);
  await person.press("Escape");
});

test("an edit keeps what the sheet doesn't show, and tells the next run on the schedule's own clock", async () => {
  await openScheduler([
    schedule("Logs", {
      when: { frequency: "daily", time: "09:00", timezone: "Asia/Tokyo", weekday: 0 },
      target: { chatId: "c" },
    }),
  ]);
  await person.click(control("More for Logs"));
  await person.click(control("Edit…"));
  await until(() => seen(".schedule-next").length > 0);
  assert.match(texts(".schedule-next")[0]!, /at 9:00 AM \(Asia\/Tokyo\)$/);
  assert.equal(seen("[data-analytics-id=scheduler_model_menu]").length, 0, "the chat's own agent runs it");
  await person.click(control("Save changes"));
  await until(() => bridge.calls("call").at(-1)?.[0].op === "update");
  const [call] = bridge.calls("call").at(-1)!;
  assert.ok(call.op === "update" && call.input.when.timezone === "Asia/Tokyo");
  assert.deepEqual(call.op === "update" && call.input.target, { chatId: "c" });
});

test("changes that are refused while the schedule runs are in the next form too, which says that they aren't saved", async () => {
  const { kept } = await openScheduler([schedule("Logs")]);
  const openForm = async () => {
    await person.click(control("More for Logs"));
    await person.click(control("Edit…"));
    await until(() => seen(".schedule-next").length > 0);
  };
  await openForm();
  await person.click(seen(".t-dialog textarea")[0]!);
  await person.press("Control+End");
  await person.type(" Only errors.");
  kept.refusal = "Wait for this run to finish before editing it.";
  await person.click(control("Save changes"));
  await until(() => texts(".schedule-next.is-error")[0] === kept.refusal);
  await person.press("Escape");
  await until(() => seen(".t-dialog").length === 0);
  await openForm();
  assert.deepEqual(texts(".schedule-next.is-error"), ["These changes are not saved yet."]);
  assert.equal(localStorage.getItem("tamsel_schedules_unsaved"), null, "to close this form drops them");
  await person.click(control("Save changes"));
  await until(() => texts(".schedule-next.is-error")[0] === kept.refusal);
  kept.refusal = "";
  await person.click(control("Save changes"));
  await until(() => seen(".t-dialog").length === 0);
  assert.equal(kept.schedules[0]!.prompt, "Do Logs. Only errors.");
  assert.equal(localStorage.getItem("tamsel_schedules_unsaved"), null);
});

test("an app that was disconnected can be taken out of a schedule, which would never run with it", async () => {
  await openScheduler([schedule("Logs", { connectorConnectionIds: ["old-notes"] })]);
  scriptConnectors([NOTES]);
  await person.click(control("More for Logs"));
  await person.click(control("Edit…"));
  await until(() => seen(".schedule-apps [role=checkbox]").length > 0);
  await person.click(control("A removed app"));
  await person.click(control("notes (Team notes)"));
  await person.click(control("Save changes"));
  await until(() => bridge.calls("call").at(-1)?.[0].op === "update");
  const [call] = bridge.calls("call").at(-1)!;
  assert.deepEqual(call.op === "update" && call.input.connectorConnectionIds, [NOTES.id]);
});

test("a schedule whose only app was disconnected also leads to Connectors", async () => {
  await openScheduler([schedule("Logs", { connectorConnectionIds: ["old-notes"] })]);
  scriptConnectors([]);
  await person.click(control("More for Logs"));
  await person.click(control("Edit…"));
  await until(() => seen(".schedule-apps [role=checkbox]").length > 0);
  assert.ok(control("A removed app") && control("Open Connectors"));
});

test("the Scheduler in the light theme", async () => {
  await openScheduler(EVERYTHING(), "light");
  await person.resize(1440, 900);
  await picture("scheduler-light");
  await person.click(seen(".scheduler-name")[3]!);
  await picture("scheduler-page-light");
});
