import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { meeting, openMeetings, openWindow } from "./meetings.fixture.ts";
import { createMeetingsModel } from "./model.ts";
import { createMeetings } from "./screen.ts";

const find = <Kind extends HTMLElement = HTMLElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;
const seen = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)]
    .filter((one) => one.checkVisibility())
    .map((one) => one.textContent!.trim());
const button = (label: string) =>
  [...document.querySelectorAll<HTMLButtonElement>("button")].find(
    (one) => one.checkVisibility() && (one.ariaLabel ?? one.textContent!).trim() === label,
  )!;
const choose = (id: string) => person.click(find(`[data-meeting-id="${id}"]`));
const title = () => find<HTMLInputElement>(".meeting-title");
const shows = (id: string) =>
  until(() => title()?.value === id && title().checkVisibility(), `${id} is shown`);
const notesSent = (sent: [string, unknown][]) =>
  sent
    .filter(([route]) => route.endsWith("user-notes"))
    .map(([route, body]) => [route, (body as { text: string }).text]);

test("notes that can't be saved stay with their meeting, are tried again, and come back with it", async () => {
  const { hold, refuse, sent, hear, meetings, model } = await openMeetings(meeting("a"), meeting("b"));
  await shows("a");
  await person.click(find("[data-value=notes]"));
  await person.click(button("Edit notes"));
  refuse("POST a/user-notes", "The disk is full.");
  const letAnswer = hold("POST a/user-notes");
  await person.type("call Bo");
  meetings.set("c", meeting("c", { status: "recording", user_notes: "new" }));
  hear({ type: "meeting_started", meeting_id: "c" });
  await shows("c");
  letAnswer();
  await until(() => find("#toast").textContent!.includes("The disk is full."));
  assert.deepEqual(seen(".meeting-notes-face"), ["new"]);
  assert.deepEqual([...new Set(notesSent(sent).map(([route]) => route))], ["POST a/user-notes"]);

  await choose("a");
  await shows("a");
  assert.deepEqual(seen(".meeting-notes-face"), ["call Bo"]);
  assert.match(seen(".meeting-notes-state")[0]!, /Not saved yet/);
  refuse("POST a/user-notes", "");
  await model.notes.flush("a");
  assert.deepEqual(
    [meetings.get("a")!.meeting.user_notes, meetings.get("c")!.meeting.user_notes],
    ["call Bo", "new"],
  );
  assert.equal(localStorage.getItem("tamsel_meeting_notes_unsaved"), null);
});

test("notes that a page could not hand over any more are sent by the next one", async () => {
  const { refuse, meetings, model, sent } = await openMeetings(meeting("a"));
  await shows("a");
  refuse("POST a/user-notes", "No backend.");
  model.notes.hold("a", "late");
  model.notes.hold("of another account", "kept");
  await model.writeSummary("a");
  assert.deepEqual(
    sent.map(([route]) => route),
    ["POST a/user-notes"],
    "a summary would miss them",
  );

  refuse("POST a/user-notes", "");
  await createMeetingsModel().load();
  await until(() => meetings.get("a")!.meeting.user_notes === "late");
  // The first model is no longer needed, and must not send its notes.
  model.notes.forget("a");
  await until(() => localStorage.getItem("tamsel_meeting_notes_unsaved") === '{"of another account":"kept"}');
});

test("a slow save of old notes never wins over newer ones, nor does a reading from before it", async () => {
  const { hold, hear, meetings, model } = await openMeetings(meeting("a"));
  await shows("a");
  const letSave = hold("POST a/user-notes");
  const letRead = hold("GET a");
  model.notes.hold("a", "one");
  const saving = model.notes.flush("a");
  hear({ type: "meeting_capture_finalized" });
  model.notes.hold("a", "one two");
  letSave();
  await saving;
  meetings.get("a")!.meeting.user_notes = "one";
  letRead();
  await until(() => find(".meeting-notes-face").textContent === "one two");
});

test("a title goes to the meeting whose name was changed, though another one is on its way", async () => {
  const { hold, sent } = await openMeetings(meeting("a"), meeting("b"));
  await shows("a");
  const letRead = hold("GET b");
  await person.click(title());
  await person.press("Control+a");
  await person.type("Budget");
  await choose("b");
  await until(() => sent.length > 0);
  assert.deepEqual(sent, [["PATCH a", { title: "Budget" }]]);
  letRead();
  await shows("b");
});

test("a summary that is being edited waits for its own meeting when a recording takes the screen", async () => {
  const a = { ...meeting("a"), insights: { summary: "Old.", next_steps: ["Call Bo"], done: ["Call Bo"] } };
  const { hear, meetings, sent } = await openMeetings(a, meeting("b"));
  await shows("a");
  await person.click(button("Edit"));
  const box = find<HTMLTextAreaElement>(".meeting-summary-box");
  assert.equal(box.value, "Old.\n\n## Action items\n- [x] Call Bo");
  await person.type("New. ");
  meetings.set("c", meeting("c"));
  hear({ type: "meeting_started", meeting_id: "c" });
  await shows("c");
  assert.equal(box.checkVisibility(), false);
  assert.deepEqual(seen(".t-empty__title"), ["No summary yet"]);

  await choose("a");
  await shows("a");
  assert.match(box.value, /^New\. Old\./);
  await choose("b");
  await until(() => seen("[role=alertdialog], [role=dialog]").length > 0);
  await person.press("Escape");
  await until(() => seen("[role=alertdialog], [role=dialog]").length === 0);
  assert.equal(title().value, "a");
  await person.click(button("Save"));
  await until(() => seen(".meeting-lead")[0] === "New. Old.");
  assert.equal(document.activeElement, button("Edit"));
  assert.equal(sent[0]![0], "PUT a/insights");
  assert.ok(seen(".meeting-byline")[0]!.includes("Edited by you."));
});

test("a summary that is being edited is still there when the window opens again, until it is saved", async () => {
  await openMeetings({ ...meeting("a"), insights: { summary: "Old." } });
  await shows("a");
  await person.click(button("Edit"));
  await person.type("New. ");
  await until(() => find<HTMLTextAreaElement>(".meeting-summary-box").value === "New. Old.");
  await openWindow();
  await until(() => find(".meeting-summary-box").checkVisibility());
  assert.equal(find<HTMLTextAreaElement>(".meeting-summary-box").value, "New. Old.");
  await person.click(button("Save"));
  await until(() => seen(".meeting-lead")[0] === "New. Old.");
  await openWindow();
  await until(() => seen(".meeting-lead")[0] === "New. Old.");
});

test("a deleted meeting takes along the link to its chat, and the summary that was being edited", async () => {
  const { model } = await openMeetings(meeting("a"), meeting("b"));
  await shows("a");
  localStorage.setItem("tamsel_meeting_ask_chats", '{"a":{"chatId":"1"},"b":{"chatId":"2"}}');
  localStorage.setItem("tamsel_meeting_summaries_unsaved", '{"a":{"opening":"","text":"Secret."}}');
  await person.click(button("More"));
  await person.click(document.querySelector(".t-menu [role=menuitem]:last-of-type")!);
  await until(() => seen("[role=alertdialog] button").includes("Delete"));
  await person.click(button("Delete"));
  await shows("b");
  await until(() => localStorage.getItem("tamsel_meeting_ask_chats") === '{"b":{"chatId":"2"}}');
  assert.equal(localStorage.getItem("tamsel_meeting_summaries_unsaved"), null);
  assert.equal(model.state.rows.length, 1);
});

test("a guessed name is confirmed by Return, and Escape leaves a name alone", async () => {
  const guessed = meeting("a");
  guessed.participants = [{ label: "S1", display_name: "Dana", source: "inferred", evidence: "It's Dana." }];
  guessed.speakers = { S1: "Dana" };
  const { sent } = await openMeetings(guessed);
  await shows("a");
  await person.click(find("[data-value=transcript]"));
  await assertAccessible("the transcript");
  await person.click(find(".meeting-speaker.is-guess"));
  await person.press("Escape");
  await person.click(find(".meeting-speaker.is-guess"));
  await person.press("Enter");
  await until(() => sent.length > 0);
  assert.deepEqual(sent, [["POST a/speakers", { label: "S1", display_name: "Dana" }]]);
});

test("a name that is being typed goes to its own meeting when a recording takes the screen", async () => {
  const { hear, meetings, sent } = await openMeetings(meeting("a"));
  await shows("a");
  await person.click(find("[data-value=transcript]"));
  await person.click(find("button.meeting-speaker"));
  await person.type("Dana");
  meetings.set("c", meeting("c"));
  hear({ type: "meeting_started", meeting_id: "c" });
  await shows("c");
  await until(() => seen(".meeting-turn-words")[0] === "Hello from c.");
  assert.deepEqual(sent, [["POST a/speakers", { label: "S1", display_name: "Dana" }]]);
});

test("meetings that could not be read say so, and are there once the backend is", async () => {
  const { refuse, restartBackend } = await openMeetings(meeting("a"));
  refuse("GET /api/meetings", "Starting.");
  const place = document.createElement("div");
  document.body.replaceChildren(place);
  const dashboard = { appFeatures: null, railFoot: place, showView: async () => {}, setBadge() {} };
  createMeetings(place, dashboard, createMeetingsModel()).show!({ tab: undefined, entered: true });
  await until(() => seen(".t-empty__title")[0] === "Your meetings could not be read");
  await picture("meetings-unread");
  await assertAccessible("meetings that could not be read");
  refuse("GET /api/meetings", "");
  restartBackend();
  await shows("a");
  assert.ok(!seen(".t-empty__title").includes("Your meetings could not be read"));
});

test("a summary that the backend's end cut off is said to be missing, and can be asked for again", async () => {
  const { model, restartBackend } = await openMeetings(meeting("a"));
  await shows("a");
  await model.writeSummary("a");
  assert.deepEqual(seen(".t-empty__title"), ["Writing the summary…"]);
  restartBackend();
  await until(() => find("#toast").textContent!.includes("Insights could not be generated"));
  await until(() => seen(".t-empty__title")[0] === "No summary yet");
});

test("the newest words of a call stay in sight until the reader scrolls away from them", async () => {
  const long = meeting("rec", { status: "recording" });
  long.transcript = Array.from({ length: 60 }, (_, at) => ({
    t_start_ms: at * 20_000,
    track: "sys",
    speaker: "S1",
    text: `Line ${at}.`,
  }));
  const stage = await openMeetings(long);
  stage.recording = { meeting_id: "rec", started_at: Date.now() };
  await stage.model.load();
  const column = find(".meeting-scroll");
  const isInSight = () =>
    find(".meeting-live").getBoundingClientRect().bottom < column.getBoundingClientRect().bottom;
  stage.hear({ type: "meeting_partial", track: "sys", text: "and then" });
  await until(isInSight, "the newest words are in sight");
  column.scrollTop = 100;
  await new Promise(requestAnimationFrame);
  stage.hear({ type: "meeting_partial", track: "sys", text: "and then we" });
  assert.equal(column.scrollTop, 100);
});

test("set-up asks for what is missing and ends by itself", async () => {
  const stage = await openMeetings();
  stage.permissions = { microphone: "denied", screen: "denied" };
  stage.settings = { setup_complete: false };
  await stage.model.loadSettings();
  assert.deepEqual(seen(".meetings-setup h2"), ["Let Tamsel hear you"]);
  await assertAccessible("the set-up");
  stage.permissions = { microphone: "granted", screen: "denied" };
  await stage.model.readPermissions();
  assert.deepEqual(seen(".meetings-setup h2"), ["Let Tamsel hear the whole call"]);
  await picture("meetings-setup");
  stage.permissions = { microphone: "granted", screen: "granted" };
  await until(() => seen(".meetings-first h2")[0] === "No meetings yet");
  assert.deepEqual(stage.sent, [["POST settings", { setup_complete: true }]]);
  await assertAccessible("the first page");
});

test("each state of a meeting shows what can be done with it", async () => {
  const whole = {
    ...meeting("whole"),
    insights: {
      summary: "Ships.",
      decisions: ["Friday"],
      next_steps: [{ task: "Call", owner: "Bo" }],
      done: [],
    },
  };
  const failed = meeting("failed", { status: "failed", error: "Screen access was denied" });
  const stage = await openMeetings(whole, failed, meeting("rec", { status: "recording" }));
  await shows("whole");
  assert.deepEqual(seen(".meeting-summary h3"), ["Action items1 open", "Decisions"]);
  await person.click(find(".meeting-summary [role=checkbox]"));
  await until(() => seen(".meeting-summary h3 small")[0] === "All done");
  await assertAccessible("a summary");
  await picture("meeting-dark");

  await choose("failed");
  await until(() => seen(".meeting-failure .t-empty__text").length > 0);
  // Only on a Mac would there be a permission to give.
  assert.deepEqual(seen(".meeting-failure .t-empty__text, .meeting-failure button"), [
    "Screen access was denied.",
    "Delete meeting…",
  ]);
  assert.equal(seen(".meetings-tools, .meeting-tabs").length, 0);

  stage.recording = { meeting_id: "rec", started_at: Date.now() - 65_000 };
  await stage.model.load();
  await choose("rec");
  await shows("rec");
  assert.equal(find(".rail-button[data-view=meetings]").ariaDescription, "Recording a meeting");
  stage.hear({ type: "meeting_partial", track: "sys", text: "and then" });
  assert.deepEqual(seen(".meeting-live .meeting-turn-words"), ["and then"]);
  assert.match(seen(".meeting-dock b")[0]!, /^Recording 1:\d\d$/);
  await assertAccessible("a recording");
  stage.dictate("recording");
  assert.deepEqual(seen(".meeting-dock b"), [], "where the pill stands now");
  stage.dictate("idle");
  assert.equal(seen(".meeting-dock b").length, 1);
  stage.recording = null;
  stage.restartBackend();
  await until(() => !find(".rail-button[data-view=meetings]").ariaDescription);
});

test("a search without a match leaves everything else in the list where it is", async () => {
  await openMeetings(meeting("a"));
  await shows("a");
  const field = find("[aria-label='Search meetings']");
  const place = () => field.getBoundingClientRect().toJSON();
  const before = place();
  await person.click(field);
  await person.type("zebra");
  assert.deepEqual(seen(".meetings-none"), ["No meetings match."]);
  assert.deepEqual(place(), before);
});
