import { ScriptedBridge } from "../../../../../test/pages/agents/bridge.ts";
import { said, tool } from "../../../../../test/pages/agents/records.ts";
import { assert, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { createThreads } from "./threads.ts";

const bridge = new ScriptedBridge();
const MEETING = { id: "m1", title: "Weekly", started_at: new Date(2026, 11, 4, 15, 5).getTime() };

function openThreads() {
  bridge.reset();
  localStorage.clear();
  bridge.answer("ensureMeetingsProject", () => ({ ok: true, path: "/home/ada/Documents/Tamsel Meetings" }));
  return again();
}

/** The threads of a page that has loaded again. */
const again = () =>
  createThreads({
    home: { ensureSpace: () => null, lastModels: () => ({}) },
    pickChoice: async () => undefined,
    changed() {},
  });

/**
 * For each message that was sent: whether it says which meeting it is about, and what the chat shows of it.
 */
const sent = () =>
  bridge.calls("chatSend").map(([{ text, display }]) => [text.includes("Tamsel meeting id m1"), display]);
const turnOf = (chatId: string) =>
  until(() => bridge.turns.has(chatId)).then(() => bridge.turns.get(chatId)!);

test("the agent is told of the meeting until it has heard, and the chat comes back with only the questions", async () => {
  const threads = openThreads();
  const thread = threads.threadOf("m1");
  bridge.answer("chatCreate", () => ({ ok: false, error: "The disk is full." }));
  await threads.ask(MEETING, " who? ");
  assert.equal(thread.turns[0]!.error, "The disk is full.");

  bridge.reset();
  bridge.answer("ensureMeetingsProject", () => ({ ok: true, path: "/home/ada/Documents/Tamsel Meetings" }));
  for (const question of ["who?", "when?"]) {
    const asking = threads.ask(MEETING, question);
    await until(() => thread.chatId !== "");
    const turn = await turnOf(thread.chatId);
    void threads.ask(MEETING, "not while it answers");
    turn.end(`Answer to ${question}`);
    await asking;
  }
  assert.deepEqual(sent(), [
    [true, "who?"],
    [false, "when?"],
  ]);
  const { fullPermissions, approvalLevel } = bridge.calls("chatCreate")[0]![0];
  assert.deepEqual([fullPermissions, approvalLevel], [false, "ask"]);

  const later = again();
  await later.loadHistory("m1");
  assert.deepEqual(
    later.threadOf("m1").turns.map(({ question, answer }) => [question, answer]),
    [
      ["who?", "Answer to who?"],
      ["when?", "Answer to when?"],
    ],
  );
  bridge.chats.clear();
  const afterDeletion = again();
  await afterDeletion.loadHistory("m1");
  assert.deepEqual([afterDeletion.threadOf("m1").chatId, afterDeletion.threadOf("m1").turns], ["", []]);
});

test("words, steps and errors show as they come, and an error that was got past goes", async () => {
  const threads = openThreads();
  const thread = threads.threadOf("m1");
  const asking = threads.ask(MEETING, "who?");
  await until(() => thread.chatId !== "");
  const turn = await turnOf(thread.chatId);
  turn.stream("Let me look");
  turn.save(tool("Bash", "tamsel-meetings show m1 --full"));
  const error: ChatMessage = { ...said("Overloaded."), kind: "error" };
  turn.save(error);
  turn.stream("Dana.");
  const [shown] = thread.turns as [(typeof thread.turns)[0]];
  assert.deepEqual(
    [shown.steps, shown.error, thread.live],
    [["Read the full transcript"], "Overloaded.", "Let me look\n\nDana."],
  );
  bridge.tell(thread.chatId, { kind: "message-update", message: { ...error, resolved: true } });
  assert.equal(shown.error, "");
  turn.end("", { ok: false, stopped: true });
  await asking;
  assert.deepEqual([shown.answer, shown.error, thread.isRunning], ["Let me look\n\nDana.", "", false]);
});

test("a chat that is deleted in Agents after a question doesn't cost the next one", async () => {
  const threads = openThreads();
  const thread = threads.threadOf("m1");
  const ask = async (question: string) => {
    const asking = threads.ask(MEETING, question);
    await until(() => bridge.turns.size === 1);
    for (const turn of bridge.turns.values()) turn.end(`Answer to ${question}`);
    await asking;
  };
  await ask("who?");
  const first = thread.chatId;
  bridge.chats.delete(first);
  await ask("when?");
  assert.notEqual(thread.chatId, first);
  assert.deepEqual(
    thread.turns.map(({ answer, error }) => [answer, error]),
    [
      ["Answer to who?", ""],
      ["Answer to when?", ""],
    ],
  );
  assert.deepEqual(sent().at(-1), [true, "when?"]);
});
