import { chatRecord, user } from "../../../../../test/pages/agents/records.ts";
import { bridge, paneView } from "../../../../../test/pages/agents/view.ts";
import { assert, test } from "../../../../../test/pages/harness.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { all, atRest, exchanges, openWith } from "./conversation.fixture.ts";
import { showTurn } from "./show-turn.ts";

const UNREAD = 20;

test("what came from an earlier turn leads to it, however much has to be read and drawn on the way", async () => {
  const messages = exchanges(72, 6);
  const asked = messages.filter(({ role }) => role === "user")[UNREAD]!.id;
  function isThere(when: string): void {
    const question = all(".agent-question").find(({ textContent }) => textContent === `Question ${UNREAD}`);
    const row = question?.closest(".agent-msg-user-row");
    const top = row && row.getBoundingClientRect().top - paneView().scroller.getBoundingClientRect().top;
    assert.ok(top && Math.abs(top - 16) < 2, `${when} it is at ${top} px`);
  }

  const other = chatRecord({ messages: exchanges(1) });
  const chatId = await openWith(messages, [other]);
  await showTurn(chatId, asked);
  await atRest();
  isThere("when it had to be read");

  await openChat(other.id);
  await atRest();
  await openChat(chatId);
  await showTurn(chatId, asked);
  await atRest();
  isThere("after a look into another chat");

  paneView().scroller.scrollTop = paneView().scroller.scrollHeight;
  await atRest();
  bridge.begin(chatId).save(user("And now?"));
  await showTurn(chatId, asked);
  await atRest();
  isThere("when a turn has just begun");
});
