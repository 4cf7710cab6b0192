/**
 * Whatever goes wrong, a message is in the box, the queue or the chat: never lost, and never in two of them.
 */
import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { tool, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge, reloadAgentsView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { STALE_GRACE_MS } from "../../../../../common/rules/chats/turn-liveness.ts";
import { dialog } from "../../../../design/dialog.ts";
import {
  becomes,
  box,
  drawn,
  openComposer,
  openWelcome,
  queue,
  queueButton,
  runningTurn,
  saved,
  send,
  sent,
  startTurn,
} from "../../composer/composer.fixture.ts";
import { workOf } from "../work/chat-work.ts";
import { isAnswering, streamingFor } from "../work/send-state.ts";
import { processPoll, refreshChatProcesses } from "./process-poll.ts";

const never = () => new Promise<never>(() => {});

/** Every place the words can be. */
const places = () => ({ box: box().value, queue: queue(), chat: saved() });

/** The app ends without warning, its turns with it, and starts again. */
async function restart(begin = () => {}): Promise<void> {
  bridge.turns.clear();
  bridge.reset();
  Object.assign(window.zpDash, { appRun: crypto.randomUUID() });
  begin();
  await reloadAgentsView();
  await poll();
}

async function poll(): Promise<void> {
  await until(() => !processPoll.pending);
  await refreshChatProcesses();
}

test("a refused message goes back to the front of the queue", async () => {
  await openComposer();
  bridge.answer("chatSend", () => ({ ok: false, refused: true, error: "Nothing to send." }));
  await send("words");
  await becomes(toastText, "Nothing to send. Your message is back in the queue.");
  assert.deepEqual(places(), { box: "", queue: ["words: Not sent yet"], chat: [] });
});

test("a message waits unsent for what the user says to a folder's settings, and goes once there is an answer", async () => {
  await openComposer();
  const brings = {
    folder: "/work/shop",
    files: [".claude/settings.json", ".codex/config.toml"],
    areUsed: false,
  };
  let isAnswered = false;
  bridge.answer("chatSend", (request) =>
    isAnswered
      ? new Promise((resolve) => bridge.begin("a", request, resolve))
      : { ok: false, refused: true, error: "First a question.", brings },
  );
  bridge.answer("useSettings", () => {
    isAnswered = true;
    return { ok: true };
  });
  await send("words");
  await until(() => document.querySelector(".t-dialog .t-btn--primary:focus"));
  assert.deepEqual(places(), { box: "", queue: ["words: Not sent yet"], chat: [] });
  assert.equal(isAnswering("a"), false);
  await picture("folder-settings");
  await assertAccessible("folder-settings");
  await person.press("Escape");
  await until(() => !dialog.isOpen());
  assert.deepEqual([queue(), bridge.calls("useSettings")], [["words: Not sent yet"], []]);

  await person.click(queueButton(0, "send"));
  await until(() => document.querySelector(".t-dialog .t-btn--primary:focus"));
  await person.press("Enter");
  await becomes(places, { box: "", queue: [], chat: ["words"] });
  assert.deepEqual(bridge.calls("useSettings"), [[{ folder: "/work/shop", areUsed: false }]]);
});

test("a message for a chat that is gone comes back into the box", async () => {
  await openComposer();
  bridge.chats.delete("a");
  await send("words");
  await until(() => box().value === "words");
});

test("with no other chat in its project, it waits in the next one's box", async () => {
  await openComposer();
  bridge.chats.clear();
  await send("words");
  await becomes(toastText, "That chat is gone. Your message is still in the box.");
  await person.press("Control+T");
  await until(() => box().value === "words");
  assert.equal(drawn("#agentComposer").hidden, false);
});

test("a send refused as busy leaves the running turn working, and goes when that has ended", async () => {
  await openComposer();
  const letThrough = bridge.hold("chatSend");
  await send("words");
  const other = bridge.begin("a");
  other.stream("A schedule's answer");
  letThrough();
  await becomes(queue, ["words: Waits until the agent finishes"]);
  assert.deepEqual([drawn("#agentStopBtn").hidden, streamingFor("a")?.text], [false, "A schedule's answer"]);

  other.end("Done.");
  await runningTurn("words");
  assert.deepEqual(places(), { box: "", queue: [], chat: ["words"] });
});

test("so does one that a turn refused of which nothing was ever heard", async () => {
  await openComposer();
  bridge.answer("chatSend", () => ({ ok: false, refused: true, busy: true, error: "Still answering." }));
  await send("words");
  await becomes(toastText, "Still answering. Your message is back in the queue.");
  bridge.reset();
  streamingFor("a")!.startedAt -= STALE_GRACE_MS;
  await poll();
  await runningTurn("words");
  assert.deepEqual(sent(), ["words"]);
});

test("a message that its turn ended before is sent next, however late that answer comes", async () => {
  await openComposer();
  const turn = await startTurn();
  const letThrough = bridge.hold("chatJoin");
  await send("with a large picture");
  turn.end("Done.");
  await runningTurn("with a large picture");
  letThrough();
  await poll();
  assert.deepEqual(places(), { box: "", queue: [], chat: ["go", "with a large picture"] });
});

test("the late answer of one send doesn't end the turn of the next", async () => {
  await openComposer();
  const answer = Promise.withResolvers<{ ok: true }>();
  bridge.answer("chatSend", (request) => {
    bridge.begin("a", request);
    return request.text === "one" ? answer.promise : never();
  });
  (await startTurn("one")).end("Done.");
  await startTurn("two");
  answer.resolve({ ok: true });
  await until(() => workOf("a").senders === 1);
  assert.deepEqual([drawn("#agentStopBtn").hidden, isAnswering("a")], [false, true]);
});

test("a send that breaks before the message is saved leaves it in the queue", async () => {
  await openComposer();
  bridge.answer("chatSend", () => Promise.reject(new Error("broken")));
  await send("words");
  await becomes(places, { box: "", queue: ["words: Not sent yet"], chat: [] });
  assert.match(toastText(), /^Tamsel lost track of this turn/);
  assert.equal(drawn("#agentStopBtn").hidden, true);
});

test("a first message that was not taken can be seen and sent in its still empty chat", async () => {
  await openWelcome();
  bridge.answer("chatSend", () => Promise.reject(new Error("broken")));
  await send("words");
  await becomes(queue, ["words: Not sent yet"]);
  bridge.reset();
  await person.click(queueButton(0, "send"));
  await becomes(sent, ["words"]);
});

test("a send that breaks after the message is saved leaves it in the chat only", async () => {
  await openComposer();
  bridge.answer("chatSend", ({ id }) => {
    bridge.chats.get("a")!.messages.push(user("words", { sendId: id }));
    throw new Error("broken");
  });
  await send("words");
  await until(() => sent().length === 1 && workOf("a").handedOver.length === 0);
  assert.deepEqual(places(), { box: "", queue: [], chat: ["words"] });
});

test("when the chat can't be read either, the message may be in it, and goes again only if the user says so", async () => {
  await openComposer();
  for (const name of ["chatSend", "chatOpen"] as const)
    bridge.answer(name, () => Promise.reject(new Error("broken")));
  await send("words");
  await becomes(queue, ["words: Not sent yet"]);

  bridge.reset();
  (await startTurn("later")).end("Done.");
  await until(() => workOf("a").senders === 0);
  assert.deepEqual([sent(), queue()], [["later"], ["words: Not sent yet"]]);
});

test("after a restart the queue is there and goes nowhere by itself, not even behind a later turn", async () => {
  await openComposer();
  await startTurn();
  await send("one");
  await send("two");
  await person.type("draft");
  await restart();
  const waiting = ["one: Not sent yet", "two: Not sent yet"];
  assert.deepEqual(places(), { box: "draft", queue: waiting, chat: ["go"] });

  const turn = bridge.begin("a");
  await reloadAgentsView();
  turn.end("From a schedule.");
  await poll();
  await person.press("Enter");
  (await runningTurn("draft")).end("Done.");
  await until(() => workOf("a").senders === 0);
  await poll();
  assert.deepEqual(places(), { box: "", queue: waiting, chat: ["go", "draft"] });

  await person.click(queueButton(0, "send"));
  (await runningTurn("one")).end("Done.");
  await runningTurn("two");
  await restart();
  assert.deepEqual(places(), { box: "", queue: [], chat: ["go", "draft", "one", "two"] });
});

test("nor behind a turn that begins while the app starts, such as a schedule's or a job's report", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  await startTurn();
  await send("one");
  await restart(() => bridge.begin("a"));
  bridge.turns.get("a")!.end("The job is done.");
  await poll();
  assert.deepEqual([queue(), sent()], [["one: Not sent yet"], []]);
});

test("after a reload the queue goes on behind the turn that is still running", async () => {
  await openComposer();
  const turn = bridge.begin("a");
  await send("one");
  await reloadAgentsView();
  await becomes(queue, ["one: Waits until the agent finishes"]);
  turn.end("Done.");
  await runningTurn("one");
  assert.deepEqual(sent(), ["one"]);
});

test("it goes nowhere behind a turn whose end the page didn't hear, as when it hung", async () => {
  await openComposer();
  bridge.begin("a");
  await send("one");
  bridge.turns.clear();
  await reloadAgentsView();
  await poll();
  assert.deepEqual([queue(), sent()], [["one: Not sent yet"], []]);
});

test("it goes on past a job that the agent waits for by now, and behind an answer that ends during the load", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = bridge.begin("a");
  await send("one");
  bridge.answer("chatCatchUp", () => {
    bridge.tell("a", { kind: "activity", startedAt: Date.now() });
    bridge.tell("a", { kind: "job-wait", waiting: true });
    return { ok: true };
  });
  bridge.answer("chatRelease", () => {
    turn.end("Building.");
    return { ok: true, released: true };
  });
  await reloadAgentsView();
  (await runningTurn("one")).end("Done.");
  await until(() => workOf("a").senders === 0);

  const last = bridge.begin("a");
  await send("two");
  bridge.answer("chatCatchUp", () => {
    last.end("Done while the page loaded.");
    return { ok: true };
  });
  await reloadAgentsView();
  await runningTurn("two");
  assert.deepEqual(sent(), ["one", "two"]);
});

test("a message on its way when the app dies is in the queue or in the chat, by what the disk says", async () => {
  for (const arrived of [false, true]) {
    await openComposer();
    bridge.answer("chatSend", never);
    await send("words");
    const [{ id }] = bridge.calls("chatSend")[0]!;
    if (arrived) bridge.chats.get("a")!.messages.push(user("w•••s", { sendId: id }));
    await restart();
    assert.deepEqual([queue(), saved()], arrived ? [[], ["w•••s"]] : [["words: Not sent yet"], []]);
  }
});

test("so is a correction, though the message that it replaces has left the chat already", async () => {
  await openComposer();
  (await startTurn()).end("Done.");
  await until(() => workOf("a").senders === 0);
  bridge.answer("chatRewind", ({ chatId }) => {
    const chat = bridge.chats.get(chatId)!;
    chat.messages.length = 0;
    bridge.hold("chatOpen");
    return { ok: true, chat, dropped: 1 } as never;
  });
  drawn('[aria-label="Edit and send again"]').click();
  await person.press("Control+A");
  await person.type("go on");
  await person.press("Enter");
  await until(() => document.querySelector(".t-dialog"));
  document.querySelector<HTMLElement>(".t-dialog__foot button")!.click();
  await until(() => saved().length === 0);
  await restart();
  assert.deepEqual(places(), { box: "", queue: ["go on: Not sent yet"], chat: [] });
});

test("so is a message that had joined the running turn", async () => {
  await openComposer();
  bridge.answer("chatJoin", () => ({ ok: true }));
  await startTurn();
  await send("read");
  await send("unread");
  const [{ id }] = bridge.calls("chatJoin")[0]!;
  bridge.chats.get("a")!.messages.push(user("read", { joined: true, sendId: id }));
  await restart();
  assert.deepEqual(places(), { box: "", queue: ["unread: Not sent yet"], chat: ["go", "read"] });
});

test("a joined message that was read while the page loaded doesn't wait as well", async () => {
  await openComposer();
  bridge.answer("chatJoin", () => ({ ok: true }));
  bridge.begin("a");
  await send("read");
  await send("unread");
  const [{ id }] = bridge.calls("chatJoin")[0]!;
  // The message lies behind many steps that the agent has taken since.
  const steps = Array.from({ length: 500 }, () => tool("Read", "notes.txt"));
  bridge.chats.get("a")!.messages.push(user("read", { joined: true, sendId: id }), ...steps);
  await reloadAgentsView();
  await poll();
  assert.deepEqual(places(), { box: "", queue: ["unread: Sent"], chat: ["read"] });
});

test("words written before there is any chat outlast a restart too", async () => {
  await openWelcome();
  await person.type("my first");
  await restart();
  assert.equal(box().value, "my first");
});

test("a damaged store costs only its damaged entries", async () => {
  await openComposer();
  await startTurn();
  await send("one");
  const key = "tamsel_agent_unsent_messages";
  const { queued } = JSON.parse(localStorage.getItem(key)!);
  localStorage.setItem(
    key,
    JSON.stringify({ queued: [null, { chatId: "a", message: {} }, ...queued], handedOver: 7 }),
  );
  await restart();
  assert.deepEqual(queue(), ["one: Not sent yet"]);
});
