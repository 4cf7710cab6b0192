import { chatRecord, said } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { stripChatIds } from "../model/chats/close-tabs.ts";
import { focusComposer, messageBox } from "../model/chats/message-box.ts";
import { focusedPane } from "../model/panes.ts";
import { approval } from "../turns/approval/approval.fixture.ts";
import { ask, openWith, SHOP } from "./conversation.fixture.ts";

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
  assert.notEqual(line()?.textContent, "Claude failed: The model is gone.");
  await says("Claude failed: The model is gone.");

  const issues = [{ title: "The total is too high" }];
  const review = { action: "REVISE_ACTOR" as const, summary: "", issues };
  turn.save({ ...said(""), kind: "review", review });
  await says("Review: 1 thing to fix. The total is too high");
  await until(() => !line(), "what was said long ago is gone, or a dialog's end would tell it again");
});

test("what a key changes is said: the chat that comes on screen, the effort, a stop and an answer to a card", async () => {
  const other = { ...chatRecord({ agentName: "Fix discount" }), repoPath: SHOP.path };
  const chatId = await openWith([], [other]);
  const tabs = stripChatIds();
  const place = (id: string) => `chat ${tabs.indexOf(id) + 1} of 2`;
  await person.press(`Control+${tabs.indexOf(other.id) + 1}`);
  await says(`Fix discount, ${place(other.id)}`);
  await person.press(`Control+${tabs.indexOf(chatId) + 1}`);
  await says(`Checkout totals, ${place(chatId)}`);

  focusComposer();
  await person.press("Shift+Tab");
  await until(() => /^Effort: \w+/.test(line()?.textContent ?? ""), "the effort");

  const turn = await ask(chatId);
  const request = approval();
  turn.save(request);
  await says("Claude asks: Run a command");
  bridge.tell(chatId, {
    kind: "message-update",
    message: { ...request, approval: { ...request.approval, state: "deny" } },
  });
  await says("Denied");
  turn.end("", { ok: false, stopped: true });
  await says("Claude has stopped");
});
