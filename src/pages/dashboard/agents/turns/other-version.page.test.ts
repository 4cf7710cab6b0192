import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { exchange } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { openWith } from "../conversation/conversation.fixture.ts";
import { loadChat } from "../model/chats/chat-loading.ts";

const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);
const button = (name: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name);

test("what a change made elsewhere took out is shown on one press, and put back on another", async () => {
  const chatId = await openWith(exchange("Which tax?", "The German one."));
  const chat = bridge.chats.get(chatId)!;
  const takenOut = { messages: exchange("And the key?", "It is `hunter2`."), notes: "Ask Ada" };
  Object.assign(chat, { takenOut, broughtHome: 2 });
  bridge.answer("chatTakenOut", () => {
    chat.messages.push(...takenOut.messages);
    Object.assign(chat, { takenOut: undefined, broughtHome: undefined });
    return { ok: true };
  });
  await loadChat(chatId, { live: true });
  await until(() => button("Show"));
  assert.deepEqual(texts("#agentNotices > div > span"), [
    "Tamsel has added what the file of this chat lacked: 2 messages.",
    "A change made elsewhere took 2 messages out of this chat.",
  ]);

  await person.click(button("Show")!);
  await until(() => button("Put back"));
  assert.match(texts(".agent-taken-out")[0]!, /And the key\?.*hunter2.*Ask Ada/);
  await assertAccessible("what a change made elsewhere took out");
  await picture("taken-out");
  await person.click(button("Put back")!);
  await until(() => texts(".agent-question").includes("And the key?"));
  assert.equal(bridge.calls("chatTakenOut")[0]?.[0].putBack, true);
});
