/**
 * With every CLI, and whatever happens to a chat, its model reads all that the user gave, and reads it once.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { createAttachments } from "../../src/main/attachments/index.ts";
import { createContext } from "../../src/main/context/index.ts";
import { given, onDisk } from "../../src/main/turns/agents.fixture.ts";
import { until } from "../until.ts";
import type { RealCase, RealComputer } from "./computer.ts";
import { conversationOf, type Received } from "./model-server.ts";

const ANSWERS = {
  "Plan the garden": [[{ say: "Planned." }]],
  "Build it": [[{ say: "Built." }]],
  "Paint it": [[{ say: "Painted." }]],
  "Sand it": [[{ say: "Sanded." }]],
  "Wax it": [[{ say: "Waxed." }]],
  "Write the notes": [[{ say: "## Goal\nBuild it." }]],
};

/** Has the user pick an earlier chat, write notes, and send words with a file and a long paste. */
async function open(pc: RealComputer) {
  const { zp, host, registry } = pc.app();
  createAttachments(host, pc.app()).operations?.(registry);
  const earlier = await pc.app().newChat({ coderChoiceId: pc.saved().coderChoiceId });
  given(await zp.chatSend({ ...earlier, text: "Plan the garden" }));
  given(await zp.chatSetContext({ ...pc.chat, contextChatIds: [earlier.chatId] }));
  given(await zp.chatSetNotes({ ...pc.chat, notes: "Roses first" }));
  const file = join(pc.project, "sketch.pdf");
  const { path: paste } = given(await zp.savePastedText("The button is green.\n".repeat(12)));
  const request = {
    ...pc.chat,
    text: `${file}\n\nBuild it [Pasted text #1 +12 lines, file: ${paste}]`,
    display: "Build it [Pasted text #1 +12 lines]",
    attachments: [file, paste].map((path) => ({ path, name: "A file" })),
  };
  return {
    send: () => zp.chatSend(request),
    /** How often the model has read each thing that the user gave. */
    countsIn(request: Received | undefined): number[] {
      const read = conversationOf(request);
      const facts = [file, paste, "# Plan the garden", "Roses first", "Build it"];
      return facts.map((fact) => read.split(fact).length - 1);
    },
  };
}

const ALL_ONCE = [1, 1, 1, 1, 1];
const FILES = { "sketch.pdf": "PDF" };

export const KNOWLEDGE_PATHS: Record<string, RealCase> = {
  async "knowledge: another agent, the first one again, a correction and a restart each have all, and once"(
    run,
  ) {
    const pc = await run({ beside: "another", files: FILES, script: ANSWERS });
    const { coderChoiceId } = pc.saved();
    const { send, countsIn } = await open(pc);
    given(await send());
    assert.deepEqual(countsIn(pc.model.received("Build it")[0]), ALL_ONCE);
    // Where `/compact` is a command, it is sent alone. So the message after it brings everything.
    for (const text of ["/compact", "Paint it"])
      given(await pc.send(text, { coderChoiceId: pc.otherChoice! }));
    assert.deepEqual(countsIn(pc.otherModel?.received("Paint it")[0]), ALL_ONCE);

    given(await pc.send("Sand it", { coderChoiceId }));
    assert.deepEqual(countsIn(pc.model.received("Sand it")[0]), ALL_ONCE);
    assert.match(conversationOf(pc.model.received("Sand it")[0]), /Paint it.*Painted\..*Sand it/s);

    const { id } = onDisk(pc.chat).messages.findLast(({ role }) => role === "user")!;
    given(await pc.app().zp.chatRewind({ ...pc.chat, messageId: id }));
    given(await pc.send("Wax it"));
    assert.deepEqual(countsIn(pc.model.received("Wax it")[0]), ALL_ONCE);
    assert.doesNotMatch(conversationOf(pc.model.received("Wax it")[0]), /Sand it/);
    await pc.restart();
    given(await pc.send("Sand it"));
    assert.deepEqual(countsIn(pc.model.received("Sand it").at(-1)), ALL_ONCE);
  },

  async "knowledge: a compaction keeps what the user gave, and its writer reads the paste's own words"(run) {
    const pc = await run({ files: FILES, script: ANSWERS });
    const app = pc.app();
    const context = createContext(app.host, app);
    context.operations?.(app.registry);
    const { note, keeper } = context.participants;
    app.turns.setParticipants([...Object.values(app.turns.participants), note, keeper]);
    const { send, countsIn } = await open(pc);
    given(await send());
    for (const text of ["Paint it", "Sand it"]) given(await pc.send(text));
    await until(() => !app.turns.isWorking(pc.chat.chatId));
    assert.equal(given(await app.zp.chatCompactNow(pc.chat)).status, "swapped");
    assert.match(conversationOf(pc.model.received("Write the notes")[0]), /The button is green\./);
    given(await pc.send("Wax it"));
    assert.deepEqual(countsIn(pc.model.received("Wax it")[0]), ALL_ONCE);
  },

  async "knowledge: a message that was stopped while the CLI started is read with the next one"(run) {
    const pc = await run({ files: FILES, script: ANSWERS });
    const { send, countsIn } = await open(pc);
    const turn = send();
    await until(() =>
      pc.app().log.some((line) => line.startsWith("[agent-turn] start") && line.includes(pc.chat.chatId)),
    );
    await pc.app().zp.chatStop(pc.chat);
    assert.equal((await turn).stopped, true);
    given(await pc.send("Paint it"));
    // Claude may have taken the stopped message into its thread without a sign of it. Then the model reads it
    // twice.
    const counts = countsIn(pc.model.received("Paint it")[0]);
    assert.ok(Math.min(...counts) > 0, `${counts}`);
  },
};
