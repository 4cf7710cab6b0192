import { user } from "../../../../../../test/pages/agents/records.ts";
import { bridge, reloadAgentsView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import type { RunningJob } from "../../../../../common/contract/records/chat-work.ts";
import { changedJustBefore } from "../../../../design/late-change.ts";
import { justBeforePress, restingBox, timedTest } from "../../../../design/page.fixture.ts";
import {
  becomes,
  box,
  drawn,
  openComposer,
  queue,
  queueButton,
  queueRows,
  runningTurn,
  saved,
  send,
  sent,
  startTurn,
} from "../../composer/composer.fixture.ts";
import { closeTab } from "../chats/close-tabs.ts";
import { draftOf } from "../chats/message-box.ts";
import { openChat } from "../chats/open-chat.ts";
import { listedChoices } from "../settings/model-choices.ts";
import { pickModel, setEffort } from "../settings/settings-changes.ts";
import { workOf } from "../work/chat-work.ts";
import { queueFor, streamingFor } from "../work/send-state.ts";
import { processPoll, refreshChatProcesses } from "./process-poll.ts";

const WAITS = "Waits until the agent finishes";
const STOPPED = { ok: false, stopped: true } as const;

/** Starts a turn of an agent that takes no messages during it, and queues these. */
async function turnWith(...waiting: string[]) {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = await startTurn();
  for (const words of waiting) await send(words);
  return turn;
}

const questions = () => [...document.querySelectorAll(".agent-question")].map((words) => words.textContent);

/** The stop is taken, but the turn ends only when the test says so. */
const stopSlowly = () => bridge.answer("chatStop", () => ({ ok: true, stopped: true }));

// These come first, while no real timer of another test is running.
timedTest("a stop that ends nothing gives the square back after ten seconds", async (pass) => {
  await turnWith();
  stopSlowly();
  await person.click(drawn("#agentStopBtn"));
  await pass(9999);
  assert.equal(drawn("#agentStopBtn").disabled, true);
  await pass(1);
  assert.equal(drawn("#agentStopBtn").disabled, false);
});

timedTest("a process read that never answers holds up no queue for good", async (pass) => {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = bridge.begin("a");
  await send("one");
  bridge.hold("chatProcesses");
  turn.end("Done.");
  await pass(0);
  bridge.reset();
  await pass(8000);
  await refreshChatProcesses();
  await runningTurn("one");
});

timedTest(
  "a queue behind another's turn goes on once the chat is let go, not at the next poll",
  async (pass) => {
    await openComposer({ coderChoiceId: "kimi:one" });
    bridge.begin("a");
    await send("one");
    await until(() => !processPoll.pending);
    const busy = { busy: true, jobs: [] };
    bridge.answer("chatProcesses", () => ({ ok: true, ...busy }));
    const letThrough = bridge.hold("chatProcesses");
    void refreshChatProcesses();
    await pass(0);
    bridge.tell("a", { kind: "turn-end", ok: true });
    bridge.reset();
    bridge.turns.delete("a");
    bridge.tell("a", { kind: "activity", startedAt: 0 });
    letThrough();
    await pass(0);
    assert.deepEqual(sent(), ["one"]);
  },
);

test("a review holds up no message that waits behind another's turn", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = bridge.begin("a");
  await send("one");
  const scope = { files: [], moreFiles: 0, outside: [] };
  const log = { entries: [], dropped: 0, tools: 0 };
  const review = { anchorId: "m", reviewer: "Codex", startedAt: 1, lastAt: 1, ...scope, ...log };
  bridge.tell("a", { kind: "review-progress", ...review });
  turn.end("Done.");
  await runningTurn("one");
});

test("waiting messages go one by one, each with the settings it was written under", async () => {
  const turn = await turnWith("one");
  setEffort("agent", "max");
  await send("two");
  assert.deepEqual(queue(), [`one: ${WAITS}`, `two: ${WAITS}`]);

  turn.end("Done.");
  const first = await runningTurn("one");
  assert.deepEqual([first.request?.settings?.effort, queue()], ["high", [`two: ${WAITS}`]]);
  first.end("Done.");
  assert.equal((await runningTurn("two")).request?.settings?.effort, "max");
  await until(() => drawn(".agent-during-work").hidden);
});

test("a waiting message that is sent stands in the conversation before the chat has it", async () => {
  const turn = await turnWith("one");
  const letThrough = bridge.hold("chatSend");
  turn.end("Done.");
  await becomes(questions, ["Why is the cart slow?", "go", "one"]);
  await becomes(queue, []);
  letThrough();
  await runningTurn("one");
  await frame();
  assert.deepEqual(questions(), ["Why is the cart slow?", "go", "one"]);
});

test("a message written between two turns takes its place behind those that wait", async () => {
  const turn = await turnWith("one");
  const letThrough = bridge.hold("chatOpen");
  turn.end("Done.");
  await send("two");
  assert.deepEqual(queue(), [`one: ${WAITS}`, `two: ${WAITS}`]);
  letThrough();
  (await runningTurn("one")).end("Done.");
  await runningTurn("two");
});

test("so does one written before the queue behind a schedule's turn has been handed on", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = bridge.begin("a");
  await send("one");
  const letThrough = bridge.hold("chatProcesses");
  turn.end("Done.");
  await send("two");
  assert.deepEqual(sent(), []);
  letThrough();
  (await runningTurn("one")).end("Done.");
  await runningTurn("two");
});

test("after a stop the messages wait for the user, whatever else the agent does, and Send now sends none that was passed over", async () => {
  // The window is so low that the messages stand right over the message box.
  await person.resize(1000, 460);
  await turnWith("one", "two");
  await person.click(drawn("#agentStopBtn"));
  await becomes(toastText, "2 messages are still waiting in the chat. Press Send now on one to send it.");
  // On a busy computer, the toast may have gone before it is measured.
  drawn("#toast").classList.add("is-on");
  const [note, first] = [drawn("#toast"), ...queueRows()].map(restingBox);
  assert.ok(note!.bottom <= first!.top, "the note leaves them free");
  await person.resize(1000, 700);
  assert.deepEqual([queue(), sent()], [["one: Not sent yet", "two: Not sent yet"], ["go"]]);
  const rowSays = () => drawn(".agent-item-when").textContent;
  await becomes(rowSays, "Needs you");
  const sendNowSays = () => queueButton(0, "send").dataset.tip;
  assert.equal(sendNowSays(), "Send this to the agent now");
  const report = bridge.begin("a");
  assert.equal(sendNowSays(), "Stop the agent's current work and send this now");
  report.end("The job beside it is done.");
  await until(() => !processPoll.pending);
  await refreshChatProcesses();
  assert.deepEqual([queue(), sent()], [["one: Not sent yet", "two: Not sent yet"], ["go"]]);

  await person.click(queueButton(1, "send"));
  await until(() => rowSays() !== "Needs you");
  (await runningTurn("two")).end("Done.");
  await becomes(queue, ["one: Not sent yet"]);
  await person.click(queueButton(0, "send"));
  await runningTurn("one");
});

test("a message written after Stop goes by itself once the turn has ended, and those that waited don't", async () => {
  for (const coderChoiceId of ["kimi:one", "claude:opus"]) {
    for (const begin of [startTurn, async () => bridge.begin("a")]) {
      await openComposer({ coderChoiceId });
      const turn = await begin();
      if (coderChoiceId === "kimi:one") await send("waited");
      const before = queue().length;
      stopSlowly();
      await person.click(drawn("#agentStopBtn"));
      await send("instead");
      assert.deepEqual(
        [queue().at(-1), queue().length],
        ["instead: Stopping the agent to send this", before + 1],
      );
      turn.end("", STOPPED);
      await runningTurn("instead");
      assert.equal(queue().length, before);
      assert.deepEqual(bridge.calls("chatJoin"), []);
    }
  }
});

test("after a failure or a question of an agent whose job runs on, the messages wait until the user has gone on", async () => {
  const ends = [
    ["", { ok: false, error: "The agent crashed." }],
    ["Shall I delete them?", { ok: true, waitingForUser: true }],
  ] as const;
  for (const [answer, outcome] of ends) {
    (await turnWith("one")).end(answer, outcome);
    await becomes(queue, ["one: Not sent yet"]);
    bridge.begin("a").end("The job is done.");
    await until(() => !streamingFor("a"));
    await refreshChatProcesses();
    // The window may have been closed meanwhile.
    await reloadAgentsView();
    assert.deepEqual([queue(), sent()], [["one: Not sent yet"], ["go"]]);
    await send("yes");
    (await runningTurn("yes")).end("Done.");
    await runningTurn("one");
    bridge.reset();
  }
});

test("after a failure, too, Send now leaves those that were passed over", async () => {
  (await turnWith("one", "two", "three")).end("", { ok: false, error: "The agent crashed." });
  await becomes(queue, ["one: Not sent yet", "two: Not sent yet", "three: Not sent yet"]);
  await person.click(queueButton(1, "send"));
  (await runningTurn("two")).end("Done.");
  (await runningTurn("three")).end("Done.");
  await until(() => workOf("a").senders === 0);
  assert.deepEqual(queue(), ["one: Not sent yet"]);
});

test("what a failure has paused stays with the user once they have pressed Stop", async () => {
  (await turnWith("one")).end("", { ok: false, error: "The agent crashed." });
  await becomes(queue, ["one: Not sent yet"]);
  bridge.begin("a");
  await person.click(drawn("#agentStopBtn"));
  await until(() => !streamingFor("a"));
  (await startTurn("two")).end("Done.");
  await until(() => workOf("a").senders === 0);
  assert.deepEqual([queue(), sent()], [["one: Not sent yet"], ["go", "two"]]);
});

test("Escape for a message that waits doesn't let go of one that Stop has held", async () => {
  await turnWith("one");
  await person.click(drawn("#agentStopBtn"));
  await becomes(queue, ["one: Not sent yet"]);
  await startTurn("two");
  await send("three");
  await person.press("Escape");
  (await runningTurn("three")).end("Done.");
  await until(() => workOf("a").senders === 0);
  assert.deepEqual([queue(), sent()], [["one: Not sent yet"], ["go", "two", "three"]]);
});

test("Stop also keeps back a message that is just on its way to the agent", async () => {
  for (const [step, turnIsOver] of [
    ["chatJoin", false],
    ["chatRelease", true],
  ] as const) {
    await openComposer({}, { switches: { agentSendNow: true } });
    const turn = await startTurn();
    bridge.tell("a", { kind: "job-wait", waiting: turnIsOver });
    stopSlowly();
    const letThrough = bridge.hold(step);
    await send("one");
    await person.click(drawn("#agentStopBtn"));
    if (turnIsOver) turn.end("", STOPPED);
    letThrough();
    await frame();
    if (!turnIsOver) turn.end("", STOPPED);
    await becomes(queue, ["one: Not sent yet"]);
    assert.deepEqual(sent(), ["go"]);
  }
});

test("behind a closed tab no message goes past a job", async () => {
  await turnWith("one");
  stopSlowly();
  await closeTab("a");
  bridge.tell("a", { kind: "job-wait", waiting: true });
  await openChat("a");
  assert.deepEqual([queue(), bridge.calls("chatRelease")], [["one: Not sent yet"], []]);
});

test("Send now stops the turn once and sends that message next; the others keep their order", async () => {
  const turn = await turnWith("one", "two", "three");
  stopSlowly();
  await person.click(queueButton(2, "send"));
  assert.deepEqual(queue(), ["three: Stopping the agent to send this", `one: ${WAITS}`, `two: ${WAITS}`]);
  await person.click(queueButton(2, "send"));
  assert.deepEqual([bridge.calls("chatStop").length, queueButton(0, "send").textContent], [1, "Sending"]);

  turn.end("", STOPPED);
  await runningTurn("three");
  assert.deepEqual(queue(), [`one: ${WAITS}`, `two: ${WAITS}`]);
});

test("removing the message that is being steered to leaves the rest waiting", async () => {
  const turn = await turnWith("one", "two");
  stopSlowly();
  await person.click(queueButton(0, "send"));
  await person.click(queueButton(0, "remove"));
  turn.end("", STOPPED);
  await becomes(toastText, "1 message is still waiting in the chat. Press Send now on one to send it.");
  assert.deepEqual([queue(), sent()], [["two: Not sent yet"], ["go"]]);
});

test("a stop that fails is told, and both Send now and the square can be pressed again", async () => {
  await turnWith("one");
  bridge.answer("chatStop", () => Promise.reject(new Error("broken")));
  await person.click(queueButton(0, "send"));
  await becomes(toastText, "Could not stop this chat's processes.");
  assert.deepEqual([queue(), drawn("#agentStopBtn").disabled], [[`one: ${WAITS}`], false]);
});

test("the square is busy from the stop until the turn has ended, and live again in the next turn", async () => {
  const turn = await turnWith();
  stopSlowly();
  await person.click(drawn("#agentStopBtn"));
  await until(() => drawn("#agentStopBtn").ariaLabel === "Stopping...");
  assert.deepEqual([drawn("#agentStopBtn").ariaLabel, document.activeElement], ["Stopping...", box()]);
  turn.end("", STOPPED);
  assert.equal(drawn("#agentStopBtn").hidden, true);
  await startTurn("again");
  assert.equal(drawn("#agentStopBtn").ariaLabel, "Stop answering");
});

test("a double click removes one message, and not the next one too", async () => {
  await turnWith("one", "two");
  await person.click(queueButton(0, "remove"));
  await becomes(queue, [`two: ${WAITS}`]);
  queueButton(0, "remove").dispatchEvent(new MouseEvent("click", { detail: 2 }));
  assert.deepEqual(queue(), [`two: ${WAITS}`]);
});

test("Edit puts the message after what the box holds", async () => {
  await turnWith("queued");
  await person.type("begun ");
  await person.click(queueButton(0, "edit"));
  await person.type("!");
  assert.deepEqual([box().value, queue()], ["begun\n\nqueued!", []]);
});

test("a row stays the same element while the answer streams", async () => {
  const turn = await turnWith("one");
  const [row] = queueRows();
  queueButton(0, "edit").focus();
  turn.stream("Looking at the cart.");
  await frame();
  turn.save({ ...user("and this"), joined: true });
  await frame();
  assert.deepEqual([queueRows()[0] === row, document.activeElement?.textContent], [true, "Edit"]);
});

test("Escape steers to a waiting message, or else stops; with Shift it does neither", async () => {
  await turnWith("one");
  await person.press("Shift+Escape");
  assert.equal(bridge.calls("chatStop").length, 0);
  await person.press("Escape");
  await runningTurn("one");
  await person.press("Escape");
  await until(() => drawn("#agentStopBtn").hidden);
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ ends }]) => ends),
    ["answer", "answer"],
  );
});

test("Escape that closes a menu doesn't stop the answer", async () => {
  await turnWith();
  for (const chip of ["#agentModelBtn", "#agentModeBtn"]) {
    await person.click(drawn(chip));
    await person.press("Escape");
  }
  assert.equal(bridge.calls("chatStop").length, 0);
});

test("with Send right away, a message that can't join the turn steers it", async () => {
  for (const coderChoiceId of ["kimi:one", "claude:opus"]) {
    await openComposer({ coderChoiceId }, { switches: { agentSendNow: true } });
    await startTurn();
    await startTurn("instead");
  }
});

async function joinedTurn() {
  await openComposer();
  bridge.answer("chatJoin", () => ({ ok: true }));
  const turn = await startTurn();
  await send("also");
  assert.deepEqual(queue(), ["also: Sent"]);
  return { turn, id: bridge.calls("chatJoin")[0]![0].id };
}

test("a joined message leaves the queue when the agent reads it, and is not sent again", async () => {
  const { turn, id } = await joinedTurn();
  bridge.tell("a", { kind: "message", message: user("also", { joined: true, sendId: id }), joinId: id });
  assert.deepEqual(queue(), []);
  turn.end("Done.");
  await until(() => workOf("a").senders === 0);
  await refreshChatProcesses();
  assert.deepEqual([sent(), queue()], [["go"], []]);
});

test("what is added while the agent still starts reaches it as soon as it works", async () => {
  await openComposer();
  bridge.answer("chatJoin", () => ({ ok: false, reason: "no-turn" }));
  const turn = await startTurn();
  await send("in green");
  await becomes(queue, [`in green: ${WAITS}`]);
  bridge.answer("chatJoin", () => ({ ok: true }));
  turn.stream("Looking.");
  await becomes(queue, ["in green: Sent"]);
  turn.stream("Done soon.");
  assert.equal(bridge.calls("chatJoin").length, 2);
});

test("a joined message that the turn never read goes as the next turn", async () => {
  const { turn, id } = await joinedTurn();
  bridge.tell("a", { kind: "join-returned", id, reason: "ended" });
  turn.end("Done.");
  await runningTurn("also");
});

test("a message that has joined the next turn is not taken for one that missed the last", async () => {
  await openComposer();
  bridge.answer("chatJoin", () => ({ ok: true }));
  const turn = await startTurn();
  const letThrough = bridge.hold("chatOpen");
  turn.end("Done.");
  await until(() => streamingFor("a") === undefined);
  await send("two");
  const second = await runningTurn("two");
  await send("three");
  assert.deepEqual(queue(), ["three: Sent"]);
  letThrough();
  await until(() => workOf("a").senders === 1);
  assert.deepEqual(queue(), ["three: Sent"]);
  second.end("Done.");
});

test("a joined message can be edited only when the agent gives it back", async () => {
  await joinedTurn();
  bridge.answer("chatJoinCancel", () => ({ ok: false, reason: "read" }));
  await person.click(queueButton(0, "edit"));
  await becomes(toastText, "The agent has already read this message.");
  assert.deepEqual([box().value, queue()], ["", ["also: Sent"]]);

  bridge.answer("chatJoinCancel", () => ({ ok: true }));
  await person.click(queueButton(0, "edit"));
  await until(() => box().value === "also");
  assert.deepEqual(queue(), []);
});

test("a joined message that is taken back is not sent, though the user has left its chat meanwhile", async () => {
  for (const [button, draft] of [
    ["remove", ""],
    ["edit", "also"],
  ] as const) {
    await joinedTurn();
    bridge.answer("chatJoinCancel", () => ({ ok: true }));
    const letThrough = bridge.hold("chatJoinCancel");
    await person.click(queueButton(0, button));
    await openChat("b");
    letThrough();
    await until(() => workOf("a").handedOver.length === 0);
    assert.deepEqual([queueFor("a").length, box().value, draftOf("a").text], [0, "", draft]);
  }
});

test("the queue behind a turn that began elsewhere goes on, also off screen, but not after a failure", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  let turn = bridge.begin("a");
  await send("one");
  turn.end("", { ok: false, error: "No." });
  await refreshChatProcesses();
  assert.deepEqual([sent(), queue()], [[], ["one: Not sent yet"]]);

  await openComposer({ coderChoiceId: "kimi:one" });
  turn = bridge.begin("a");
  await send("one");
  await openChat("b");
  turn.end("Done.");
  await runningTurn("one");
  assert.deepEqual(saved(), ["one"]);
});

test("a job keeps the square up, a failed read leaves it there, and Escape stops only a server, from the composer", async () => {
  await openComposer();
  const job = { key: "dev", status: "running", startedAt: 1, lastOutputAt: 1, deadlineAt: 0 } as const;
  const finds = async (found: RunningJob) => {
    bridge.answer("chatProcesses", () => ({ ok: true, busy: false, jobs: [found] }));
    await until(() => !processPoll.pending);
    await refreshChatProcesses();
  };
  await finds(job);
  bridge.answer("chatProcesses", () => Promise.reject(new Error("broken")));
  await refreshChatProcesses();
  assert.deepEqual(
    [drawn("#agentStopBtn").hidden, drawn("#agentStopBtn").ariaLabel],
    [false, "Stop process"],
  );

  box().focus();
  await person.press("Escape");
  await finds({ ...job, ready: true });
  box().blur();
  await person.press("Escape");
  assert.equal(bridge.calls("chatStop").length, 0);
  box().focus();
  await person.press("Escape");
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ ends }]) => ends),
    ["servers"],
  );
});

test("the square ends the answer that is being written, and only then the job that runs beside it", async () => {
  const turn = await turnWith();
  const job = { key: "build", status: "running", startedAt: 1, lastOutputAt: 1, deadlineAt: 0 } as const;
  bridge.answer("chatProcesses", () => ({ ok: true, busy: false, jobs: [job] }));
  await refreshChatProcesses();
  assert.equal(drawn("#agentStopBtn").ariaLabel, "Stop answering");
  const release = bridge.hold("chatStop");
  await person.click(drawn("#agentStopBtn"));
  turn.end("", STOPPED);
  release();
  await justBeforePress(() => until(() => drawn("#agentStopBtn").ariaLabel === "Stop process"));
  const { x, y, width, height } = drawn("#agentStopBtn").getBoundingClientRect();
  const nextPressAt = performance.now() + 3000;
  await justBeforePress(() => person.click({ x: x + width / 2, y: y + height / 2 }));
  assert.ok(changedJustBefore(nextPressAt, drawn("#agentStopBtn")), "impatient presses are dropped");
  stopSlowly();
  await until(() => !changedJustBefore(performance.now(), drawn("#agentStopBtn")));
  await person.click(drawn("#agentStopBtn"));
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ ends }]) => ends),
    ["answer", "all"],
  );
});

test("once an answer has ended by itself, pressing Send again and again doesn't hold it up, nor stop the next", async () => {
  const turn = await turnWith();
  await person.type("Next");
  await justBeforePress(() => {
    turn.end("Done.");
    return until(() => drawn("#agentStopBtn").hidden);
  });
  const isDroppedUntil = performance.now() + 3000;
  await justBeforePress(() => person.click(drawn("#agentSendBtn")));
  assert.deepEqual(sent(), ["go"]);
  assert.ok(!changedJustBefore(isDroppedUntil, drawn("#agentSendBtn")));
  await until(() => !changedJustBefore(performance.now(), drawn("#agentSendBtn")));
  const nextPressAt = performance.now() + 400;
  await person.click(drawn("#agentSendBtn"));
  await until(() => !drawn("#agentStopBtn").hidden);
  assert.deepEqual(sent(), ["go", "Next"]);
  assert.ok(changedJustBefore(nextPressAt, drawn("#agentStopBtn")), "it was meant for the arrow");
});

test("whoever has stopped one agent stops the next as soon as its chat is open", async () => {
  const turn = await turnWith();
  bridge.begin("b");
  const { x, y, width, height } = drawn("#agentStopBtn").getBoundingClientRect();
  await person.click(drawn("#agentStopBtn"));
  turn.end("", STOPPED);
  await until(() => drawn("#agentStopBtn").hidden);
  await justBeforePress(async () => {
    await openChat("b");
    await until(() => !drawn("#agentStopBtn").hidden);
  });
  await person.click({ x: x + width / 2, y: y + height / 2 });
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ chatId }]) => chatId),
    ["a", "b"],
  );
});

test("a press on Send doesn't stop an answer that begins by itself at that moment", async () => {
  await openComposer();
  await person.type("Next");
  const { x, y, width, height } = drawn("#agentSendBtn").getBoundingClientRect();
  await justBeforePress(() => {
    bridge.begin("a");
    return until(() => !drawn("#agentStopBtn").hidden);
  });
  await person.click({ x: x + width / 2, y: y + height / 2 });
  assert.deepEqual([bridge.calls("chatStop").length, box().value], [0, "Next"]);
});

test("a press on the square that the end of the answer overtakes leaves the job beside it alone", async () => {
  const turn = await turnWith();
  const job = { key: "build", status: "running", startedAt: 1, lastOutputAt: 1, deadlineAt: 0 } as const;
  bridge.answer("chatProcesses", () => ({ ok: true, busy: false, jobs: [job] }));
  await refreshChatProcesses();
  addEventListener("pointerdown", () => turn.end("Done."), { capture: true, once: true });
  await person.click(drawn("#agentStopBtn"));
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ ends }]) => ends),
    ["answer"],
  );
});

test("a turn whose end was missed is ended by the poll, once it has been quiet for a while", async () => {
  await openComposer();
  bridge.begin("a");
  bridge.turns.clear();
  await refreshChatProcesses();
  assert.equal(drawn("#agentStopBtn").hidden, false);
  Object.assign(streamingFor("a")!, { startedAt: 1, lastEventAt: 1 });
  await refreshChatProcesses();
  await until(() => drawn("#agentStopBtn").hidden);
});

test("a waiting message goes to the agent it was written for, and the composer keeps what was chosen since", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  const turn = await startTurn();
  const pick = (id: string) => pickModel("agent", listedChoices().find((choice) => choice.id === id)!);
  pick("codex:big");
  await send("for Codex");
  pick("claude:haiku");
  turn.end("Done.");

  const second = await runningTurn("for Codex");
  assert.equal(second.request?.settings?.coderChoiceId, "codex:big");
  second.end("Done.");
  await until(() => workOf("a").senders === 0);
  await startTurn("for Claude");
  assert.equal(bridge.turns.get("a")?.request?.settings?.coderChoiceId, "claude:haiku");
  assert.match(drawn("#agentModelBtn").textContent, /Haiku/);
});
