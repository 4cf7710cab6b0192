import { said } from "../../../../../test/pages/agents/records.ts";
import { assert, test, until } from "../../../../../test/pages/harness.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { focusedPane } from "../model/panes.ts";
import { approval } from "../turns/approval/approval.fixture.ts";
import { ask, openWith } from "./conversation.fixture.ts";

const line = () => document.querySelector("#agentNews > p");
const says = (words: string) => until(() => line()?.textContent === words, words);

test("a screen reader hears that an agent asks, has answered or failed: each time, but never while its user writes", async () => {
  const chatId = await openWith([]);
  let turn = await ask(chatId);
  turn.save(approval());
  await says("Claude asks: Run a command");
  turn.end("Done.");
  await says("Claude has answered");

  const first = line();
  (await ask(chatId)).end("Done.");
  await until(() => line() !== first, "the same words again");

  turn = await ask(chatId);
  messageBox(focusedPane()).dispatchEvent(new Event("input", { bubbles: true }));
  turn.save({ ...said("The model is gone."), kind: "error" });
  turn.end("", { ok: false, error: "The model is gone." });
  assert.equal(line()?.textContent, "Claude has answered");
  await says("Claude failed: The model is gone.");

  const issues = [{ title: "The total is too high" }];
  const review = { action: "REVISE_ACTOR" as const, summary: "", issues };
  turn.save({ ...said(""), kind: "review", review });
  await says("Review: 1 thing to fix. The total is too high");
});
