/** A chat's file may be written by hand or come with a clone, so any field of any row may hold anything. */

import { chatRecord, exchange, said } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { turnsOf } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import { all, ask, atRest, openWith, texts } from "../conversation/conversation.fixture.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { EVERY_KIND } from "./every-kind.fixture.ts";
import { KeptRows } from "./kept-rows.ts";
import { renderTurn } from "./render-turn.ts";

const NOTICE = "This message is damaged and can't be shown.";
const shown = () => document.querySelector("#agentChatMessages")!.textContent;
const bare = (kind: string) => ({ ...said(""), kind }) as ChatMessage;

// The faults are reported, which would fill the test's output.
window.addEventListener("error", (event) => event.preventDefault());

test("a damaged row says so in its place, and the chat, the sidebar and the next turn go on", async () => {
  const [question, answer, closing] = exchange("First", "One") as [ChatMessage, ChatMessage, ChatMessage];
  const chatId = await openWith([question, bare("approval"), bare("plan"), answer, closing]);
  for (const toggle of all("summary")) toggle.click();
  assert.deepEqual(texts(".agent-row-damaged"), [NOTICE, NOTICE]);
  assert.match(shown(), /First.*damaged.*One/s);
  await picture("damaged-rows");

  const turn = await ask(chatId, "Second");
  turn.save(bare("approval"));
  turn.stream("Two");
  await until(() => /Second.*damaged.*Two/s.test(shown()));
  assert.match(document.querySelector("#agentNavList")!.textContent, /Checkout totals/);
  turn.end("Two");
  await atRest();

  focusComposer();
  await person.type("Third\n");
  await until(() => bridge.calls("chatSend").length === 1);
});

test("whatever one field holds, the other rows of its turn are drawn, finished or running", async () => {
  await openWith([]);
  for (const message of EVERY_KIND) {
    const others = ["Mend the total", "The total is mended."].filter((text) => text !== message.text);
    for (const [what, copy] of damagedCopies(message)) {
      const messages = EVERY_KIND.map((other) => (other === message ? (copy as ChatMessage) : other));
      for (const running of [false, true]) {
        const drawn = drawOpened(messages, running);
        assert.ok(
          others.every((text) => drawn.includes(text)),
          `${message.kind}${what}: ${drawn}`,
        );
      }
    }
  }
});

function drawOpened(messages: ChatMessage[], running: boolean): string {
  const chat = chatRecord({ messages });
  try {
    const rows = turnsOf(messages).flatMap((turn) =>
      renderTurn(turn, { chat, rows: new KeptRows(), running }),
    );
    const host = h("div", {}, ...rows);
    for (const summary of host.querySelectorAll("summary")) summary.click();
    return host.textContent;
  } catch (error) {
    return String(error);
  }
}

/**
 * The value with one field damaged, in every way. Not `text` and `attachments`, which the main process mends.
 */
function* damagedCopies(value: unknown, path = ""): Generator<[what: string, copy: unknown]> {
  if (path)
    for (const odd of [undefined, null, 7, "odd", {}, [null]])
      yield [`${path} = ${JSON.stringify(odd)}`, odd];
  if (typeof value !== "object" || value === null) return;
  for (const [name, inner] of Object.entries(value)) {
    if (!path && ["text", "attachments"].includes(name)) continue;
    for (const [what, odd] of damagedCopies(inner, `${path}.${name}`))
      yield [what, Object.assign(structuredClone(value), { [name]: odd })];
  }
}
