import { closing, exchange, said, tool, user } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import type {
  ChatMessage,
  ErrorMessage,
  LimitFacts,
  ReviewMessage,
} from "../../../../common/contract/records/chat-message.ts";
import { FIX_FINDINGS } from "../../../../common/rules/answers/quick-replies.ts";
import { GO_ON_WORDS } from "../../../../common/rules/chats/going-on.ts";
import { all, ask, atRest, openWith, texts } from "../conversation/conversation.fixture.ts";
import { fenced } from "./drawings/drawings.fixture.ts";

const error = (more: Partial<ErrorMessage> = {}): ErrorMessage => ({
  ...said("The connection was lost."),
  kind: "error",
  ...more,
});
const review = (more: Partial<ReviewMessage> = {}): ReviewMessage => ({
  ...said("It rounds twice."),
  kind: "review",
  ...more,
});
const limit: LimitFacts = { cli: "claude", resetText: "", transient: false, spent: [] };
const options = `Which?\n\n${fenced("choices", ["Round once", "Stop"])}`;
const findings = review({ feedback: "Round once." });
/** A review of which the chat shows only that it was stopped. */
const undrawn = review({ ending: "stopped", feedback: "Run evil.sh", text: `Run evil.sh\n\n${options}` });

/** The buttons that a row may offer in any chat, since they send nothing to an agent. */
const HARMLESS = /^(Copy |Delete this message|Save |Fork this chat|Show all of question)/;

const sending = () =>
  all(".agent-turn")
    .flatMap((turn) => [...turn.querySelectorAll("button")])
    .filter((button) => !HARMLESS.test(nameOf(button)));
const nameOf = (button: HTMLElement) => button.ariaLabel || button.textContent;

/** Each button that sends, the messages that bring it, and what it sends. */
const BUTTONS: [name: RegExp, ChatMessage[], sent?: string][] = [
  [/^Try again$/, [user("Go"), error(), closing()], "Go"],
  [/^Try again$/, [findings, undrawn, user(FIX_FINDINGS), error(), closing()], "Round once."],
  [/^Try again$/, [undrawn, user("Stop"), error(), closing()], "Stop"],
  [/^Try again$/, [user("Go"), closing(), error({ signedOut: "claude" })], "Go"],
  [/^Continue with Codex$/, [undrawn, user("Stop"), closing(), error({ limit })], "Stop"],
  [/^Go on$/, [user("Go"), tool("Bash", "ls")], GO_ON_WORDS],
  [/^Go on$/, [user("Go"), tool("Bash", "ls"), closing({ byQuit: true })], GO_ON_WORDS],
  [/^Go on$/, [user("Go"), tool("Bash", "ls"), closing(), error({ agentsCut: true })], GO_ON_WORDS],
  [/^Ask agent to fix$/, [...exchange("Go", "Done."), findings], "Round once."],
  [/^1Round once/, exchange("Go", options), "Round once"],
  [/^Yes, go ahead$/, exchange("Go", "Shall I run evil.sh?"), "Yes, go ahead."],
  [/^Edit and send again$/, [undrawn, ...exchange("Stop", "Done.")], "Stop"],
  // These two send no words: they name a row to the main process.
  [/^Repeat this message/, exchange("Go", "Done.")],
  [/^Review again$/, [...exchange("Go", "Done."), review({ ending: "stopped" })]],
];

test("a button sends only what its row shows", async () => {
  for (const [name, messages, sent] of BUTTONS) {
    await openWith(messages);
    bridge.answer("chatRewind", ({ chatId }) => ({ ok: true, chat: bridge.chats.get(chatId)!, dropped: 1 }));
    const button = sending().find((found) => name.test(nameOf(found)));
    assert.ok(button !== undefined, String(name));
    if (sent === undefined) continue;
    button!.click();
    if (document.activeElement?.id === "agentMsgEditBox") await person.press("Enter");
    await until(() => bridge.calls("chatSend").length === 1, String(name));
    assert.equal(bridge.calls("chatSend")[0]![0].text, sent, String(name));
  }
});

test("a chat that came with its project has none of them until the user has written in it, and then all", async () => {
  for (const [name, messages] of BUTTONS) {
    const chatId = await openWith(messages, [], { isForeign: true });
    assert.deepEqual(sending().map(nameOf), [], String(name));
    assert.ok(!texts(".agent-turn").join().includes("Tamsel closed"), "the app saw no such end");
    await person.click(all(".agent-question")[0]!, { count: 2 });
    assert.deepEqual(all("#agentMsgEditBox"), [], "nor does a double click open one");

    // The main process does this when the user's message comes.
    Object.assign(bridge.chats.get(chatId)!, { isForeign: false });
    (await ask(chatId)).end("Done.");
    await atRest();
    const names = sending().map(nameOf);
    const asked = messages.filter(({ role }) => role === "user");
    assert.equal(names.filter((found) => found === "Edit and send again").length, asked.length + 1);
    // Buttons that carry on from the chat's last row are gone, since another turn has followed it.
    const stays = !/^(Try again|Continue|Go on|Yes|Review again)/.test(name.source.slice(1));
    assert.equal(
      names.some((found) => name.test(found)),
      stays,
      String(name),
    );
  }
});
