import { assert, test } from "../../../test/pages/harness.ts";
import { createCommands } from "./commands.ts";
import { type Connection, RequestFailed } from "./connection.ts";

test("a command that is checked twice at once tells its end once", async () => {
  const told: string[] = [];
  const note = (what: string) => () => void told.push(what);
  const answers = { refuses: true };
  const connection = {
    async post() {
      if (answers.refuses) throw new RequestFailed("This agent is still answering.", 409);
    },
    ask: async () => ({ state: "done", result: { ok: true } }),
  } as unknown as Connection;
  const commands = createCommands(connection, {
    taken: note("taken"),
    finished: note("finished"),
    refused: note("refused"),
    lost: note("lost"),
    unanswered: note("unanswered"),
  });
  for (const refuses of [true, false]) {
    answers.refuses = refuses;
    await Promise.all([commands.send({ action: "send", chatId: "a", text: "Go on" }), commands.checkAll()]);
  }
  assert.deepEqual(told, ["refused", "taken", "finished"]);
});
