import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import { agentNameForChat } from "./chat-notices.ts";
import { openNotifications } from "./notifications.fixture.ts";

const SCHEDULE = { target_id: "tamsel:schedule:s" };

test("a card says what happened, and the log gets none of the user's words", async (t) => {
  const cases: [Partial<AgentNudge>, string][] = [
    [{ app_name: "Secret plan" }, "Reply ready / Secret plan / done"],
    [{ reason: "question", app_name: "/tmp/x" }, "Reply needed / Agent / attention"],
    [{ reason: "tool_permission" }, "Approval needed / Background window / attention"],
    [
      { ...SCHEDULE, reason: "question", title: " Secret failed " },
      "Secret failed / Background window / attention",
    ],
    [
      { ...SCHEDULE, reason: "yes_no", app_name: "Secret", reminder: true },
      "Secret still needs approval / Secret / attention",
    ],
  ];
  for (const [fields, words] of cases) {
    const { nudge, windows, lines } = await openNotifications(t);
    await nudge(fields);
    const { title, body, tone } = windows[0]!.state!;
    assert.equal(`${title} / ${body} / ${tone}`, words);
    assert.doesNotMatch(lines.join(), /Secret/);
  }
});

test("the scope and the switches decide between the bell, the card and the tone", async (t) => {
  const cases: [switches: object, Partial<AgentNudge>, follows: string][] = [
    [{}, {}, "bell card tone"],
    [{}, { source: "watcher" }, ""],
    [{}, { target_id: "tamsel:session-1" }, ""],
    [{}, { target_id: "tamsel:chat:../a" }, ""],
    [{ enabled: false }, { popup: true }, ""],
    [{ popup: false }, {}, "bell tone"],
    [{ sound: false }, {}, "bell card"],
    [{ popup: false, sound: false }, {}, "bell"],
    [{ popup: false }, { popup: true, sound: false }, "bell card"],
  ];
  for (const [switches, fields, follows] of cases) {
    const { world, becomeReady, nudge, bell, shown, did } = await openNotifications(t);
    Object.assign(world.switches, switches);
    await becomeReady();
    await nudge(fields);
    const seen = [...(await bell()).map(() => "bell"), ...shown().map(() => "card"), ...did];
    assert.equal(seen.join(" "), follows, JSON.stringify([switches, fields]));
  }
});

test("a choice that the backend missed is sent when it is ready, in a later run too, and only once", async (t) => {
  const first = await openNotifications(t, { isBackendUp: false });
  await first.notifications.chooseNotifications(false);
  const { world, becomeReady, nudge, bell } = await openNotifications(t, { folder: first.folder });
  await nudge();
  assert.deepEqual([world.switches.enabled, await bell()], [false, []]);

  world.switches.enabled = true;
  await becomeReady();
  assert.equal(world.switches.enabled, true);
});

test("switches that a busy backend didn't tell in time are read again, so that agents still call the user back", async (t) => {
  const { world, becomeReady, clock, nudge, shown } = await openNotifications(t, { isBackendUp: false });
  await becomeReady();
  await nudge();
  assert.equal(shown().length, 0);
  world.isBackendUp = true;
  await clock.turn(5000);
  await nudge();
  assert.equal(shown().length, 1);
});

test("a choice that a busy backend didn't take in time is sent again", async (t) => {
  const { notifications, world, becomeReady, clock } = await openNotifications(t);
  await becomeReady();
  world.isBackendUp = false;
  await notifications.chooseNotifications(false);
  world.isBackendUp = true;
  await clock.turn(5000);
  assert.equal(world.switches.enabled, false);
});

test("the bell keeps one unseen entry for each alert, and its fifty newest", async (t) => {
  const { nudge, bell, ask, folder } = await openNotifications(t);
  const entries = async () =>
    (await bell()).map(({ title, state, seen }) => `${title} ${state}${seen ? " seen" : ""}`);
  await nudge({ reason: "question" });
  await nudge();
  await nudge({ reason: "question" });
  assert.deepEqual(await entries(), ["Reply needed waiting", "Reply ready unread"]);
  await ask("markNotificationsSeen");
  await nudge();
  await nudge({ ...SCHEDULE, outcome: "missed" });
  assert.deepEqual(await entries(), [
    "Run failed error",
    "Reply ready unread",
    "Reply needed waiting seen",
    "Reply ready unread seen",
  ]);

  for (let chat = 0; chat < 50; chat++) await nudge({ target_id: `tamsel:chat:${chat}`, popup: false });
  const restarted = await openNotifications(t, { folder });
  const kept = await restarted.bell();
  assert.deepEqual([kept.length, kept.at(-1)!.chatId], [50, "0"]);
  restarted.notifications.participant.chatDeleted?.({ repoPath: "", chatId: "0" }, null);
  assert.deepEqual((await restarted.bell()).at(-1)!.chatId, "1");
  await ask("clearNotifications");
  assert.deepEqual(await (await openNotifications(t, { folder })).bell(), []);
});

test("on a Mac, a click that left the app inactive hides and shows it before the chat opens", async (t) => {
  const cases = [
    ["darwin", true, "focus, open agents"],
    ["darwin", false, "focus, hide, show, open undefined, open agents"],
    ["linux", false, "open agents"],
  ] as const;
  for (const [os, activates, steps] of cases) {
    const { nudge, windows, say, signals, clock, did } = await openNotifications(t, { os });
    await nudge({ sound: false });
    say(windows[0]!, "press");
    if (activates) signals.active.emit();
    say(windows[0]!, "click");
    await clock.turn(500);
    assert.equal(did.join(", "), steps);
  }
});

test("on a Mac without cards, a click on the system's notification only opens the chat", async (t) => {
  const { nudge, world, systemNotifications, clock, did } = await openNotifications(t, { os: "darwin" });
  world.hasPanels = false;
  await nudge({ sound: false });
  systemNotifications[0]!.click();
  await clock.turn(500);
  assert.deepEqual(did, ["open agents"]);
});

test("a changed microphone level is told only on request, with a way back", async (t) => {
  const event = { type: "mic_level_adjusted", reason: "restored", from: 20, to: 75 } as const;
  const quiet = await openNotifications(t);
  quiet.signals.event.emit(event);
  quiet.signals.event.emit({ type: "mic_level_paused", detail: "Left alone." });
  assert.deepEqual(
    quiet.systemNotifications.map(({ body, button }) => [body, button]),
    [["Left alone.", undefined]],
  );

  const { signals, systemNotifications, did } = await openNotifications(t, {
    env: { ZP_MIC_LEVEL_NOTICE: "1" },
  });
  signals.event.emit(event);
  systemNotifications[0]!.button!.click();
  assert.deepEqual(did, ["/api/mic-level/undo"]);
});

test("a chat without a name that is fit to show goes by its CLI", () => {
  for (const [agentName, coderChoiceId, name, title = ""] of [
    [" Crash on save ", "claude:opus", "Crash on save"],
    ["Untitled", "claude:opus", "cart lose items", "Why does the cart lose items?"],
    [" UNTITLED ", "claude:opus", "Claude"],
    ["a/var/folders/b", "opencode:x", "OpenCode"],
    ["", "foo:bar", "Foo"],
    ["", "", "Agent"],
  ] as const)
    assert.equal(agentNameForChat({ agentName, coderChoiceId, title }), name);
});
