/*
 * Checks error rows in an opened conversation: the words that each kind of failure shows, and when
 * a Try again button comes with them. Two small builders make the error messages, and the cases
 * read the drawn text and count the buttons.
 */
import { closing, said, user } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, test } from "../../../../../test/pages/harness.ts";
import type { ErrorMessage, LimitFacts } from "../../../../contract/records/chat-message.ts";
import { all, openWith, texts } from "../../conversation/conversation.fixture.ts";

/**
 * `more` is spread last, so a case can replace the text; the bare `error({})` shows "As saved"
 * unchanged.
 */
const error = (more: Partial<ErrorMessage>): ErrorMessage => ({
  ...said("As saved"),
  kind: "error",
  ...more,
});
/**
 * The defaults stand for a used-up limit with no reset time; `transient: true` turns it into the
 * busy case.
 */
const limit = (more: Partial<LimitFacts>) =>
  error({ limit: { cli: "claude", resetText: "", transient: false, spent: [], ...more } });

test("an agent that can't go on says why, and what the user can do", async () => {
  for (const [message, words, retries] of [
    [limit({ transient: true }), /^Claude Code is busy right now/, 1],
    [limit({ resetText: "3am" }), /^Claude Code is out of usage.*resets 3am\. Send a message/, 0],
    [error({ signedOut: "cursor" }), /^Cursor is signed out\.Run cursor-agent in a terminal/, 1],
    [error({ text: "Not logged in · Please run /login" }), /^Claude Code is signed out/, 1],
    [
      error({ crash: { cli: "claude", lastWords: "at main" } }),
      /^Claude Code stopped unexpectedly.*carry on\.at main$/,
      0,
    ],
    [error({}), /^As saved$/, 0],
  ] as const) {
    await openWith([user("Go"), closing(), message]);
    assert.match(texts(".agent-msg-error")[0]!, words);
    assert.equal(all(".agent-msg-error button").length, retries, String(words));
  }
});

test("Try again is offered only for the user's own last message", async () => {
  // A job's report opened this turn, so there is no message of the user's own to send again.
  await openWith([user("The job ended", { origin: "job" }), closing(), limit({ transient: true })]);
  assert.deepEqual(texts(".agent-msg-error button"), []);

  const chatId = await openWith([user("Go"), closing(), limit({ transient: true })]);
  const turn = bridge.begin(chatId);
  // Once this row follows the error, the error is no longer the last message and must lose its
  // button.
  turn.save(user("Something else"));
  turn.end("Done.");
  await frame();
  assert.deepEqual(texts(".agent-msg-error button"), []);
});
