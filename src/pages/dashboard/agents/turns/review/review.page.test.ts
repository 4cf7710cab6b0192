import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { exchange } from "../../../../../../test/pages/agents/records.ts";
import { bridge, setTheme } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { LiveReview } from "../../../../../common/contract/records/chat-event.ts";
import type { ReviewMessage, ReviewWork } from "../../../../../common/contract/records/chat-message.ts";
import { all, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { isAnswering, queueFor } from "../../model/work/send-state.ts";

const FENCE = '```choices\n[{"title":"Fix it","detail":"And add a test"},{"title":"Leave it"}]\n```';
const WORK: ReviewWork = {
  entries: [
    { k: "think", t: "The total is rounded twice." },
    { k: "say", t: '{"status":"CHANGES_REQUESTED","summary":"One fault' },
  ],
  dropped: 0,
  tools: 0,
  ms: 72_000,
  files: ["src/cart.ts"],
  moreFiles: 0,
  outside: [],
};

function review(more: Partial<ReviewMessage> = {}): ReviewMessage {
  return {
    id: `review-${Math.random()}`,
    at: Date.now(),
    role: "assistant",
    kind: "review",
    name: "Codex GPT",
    text: `**Review by Codex GPT** · changes requested\n\n**1. Critical** in \`src/cart.ts:12\`\nIt rounds twice.\n\n${FENCE}`,
    review: {
      action: "REVISE_ACTOR",
      summary: "The total can be a cent off.",
      issues: [
        {
          severity: "CRITICAL",
          file: "src/cart.ts",
          line: 12,
          title: "The total is rounded twice",
          impact: "A customer may pay a cent too much.",
        },
        { severity: "NIT", issue: "The name `x` says nothing. It could." },
      ],
    },
    feedback: "Please fix the rounding.",
    work: WORK,
    ...more,
  };
}

const button = (words: string) =>
  all(".agent-review-head button, .agent-review button").find((each) => each.textContent.startsWith(words))!;

test("a verdict says what to fix, and sends it to the agent once, as the agent is to read it", async () => {
  const chatId = await openWith([...exchange("Add the tax", "Added."), review()]);
  assert.deepEqual(texts(".agent-review h3"), ["2 things to fix"]);
  assert.deepEqual(texts(".agent-review-place"), ["Important · src/cart.ts:12", "Small detail"]);
  await until(() => all(".agent-choice-group.is-live button").length === 2);
  await picture("review-card");
  setTheme("light");
  await picture("review-card-light");
  await assertAccessible("a verdict");
  setTheme("tamsel");

  await person.click(all(".agent-review summary")[0]!);
  assert.match(all(".agent-review .agent-msg-text")[0]!.textContent, /It rounds twice\.$/);
  assert.deepEqual(texts(".agent-review-sent > p"), ["Please fix the rounding."]);
  await picture("review-full");

  await person.click(button("Ask agent to fix"));
  await until(() => button("Sending review"));
  const [sent] = bridge.calls("chatSend").at(-1)!;
  assert.deepEqual([sent.text, sent.display], ["Please fix the rounding.", "Fix the review findings"]);
  bridge.turns.get(chatId)!.end("Fixed.");
  await until(() => button("Ask agent to fix"));
  assert.equal((button("Ask agent to fix") as HTMLButtonElement).disabled, false);
});

test("a double click behind a running turn asks for the fixes once", async () => {
  const chatId = await openWith([...exchange("Add the tax", "Added."), review()]);
  const turn = bridge.begin(chatId);
  await until(() => isAnswering(chatId));
  await atRest();
  button("Ask agent to fix").scrollIntoView({ block: "center" });
  await person.click(button("Ask agent to fix"), { count: 2 });
  await until(() => queueFor(chatId).length > 0);
  assert.deepEqual(
    queueFor(chatId).map(({ text }) => text),
    ["Fix the review findings"],
  );
  turn.end("Done.");
});

test("a review is watched while it runs, and only it is stopped by its square", async () => {
  const messages = exchange("Add the tax", "Added.");
  const chatId = await openWith(messages);
  const live: LiveReview = {
    reviewer: "Codex GPT",
    startedAt: Date.now() - 42_000,
    lastAt: Date.now(),
    files: ["src/cart.ts", "src/tax.ts"],
    moreFiles: 3,
    outside: [],
    entries: [],
    dropped: 0,
    tools: 0,
  };
  const tell = (more: Partial<LiveReview> = {}) =>
    bridge.tell(chatId, { kind: "review-progress", anchorId: messages[2]!.id, ...live, ...more });
  tell();
  await until(() =>
    texts(".agent-review.is-live .agent-review-lines")[0]?.endsWith("Reading src/cart.ts and 4 more"),
  );
  const row = all(".agent-review.is-live")[0]!;
  tell({
    entries: [{ k: "think", t: "First I look at the cart. It is rounded twice there, which loses a cent." }],
  });
  await until(() => row.textContent.includes("It is rounded twice there"));
  await picture("review-live");
  await person.click(all(".agent-review-toggle")[0]!);
  await until(() => row.textContent.includes("First I look at the cart."));
  await picture("review-live-open");
  await assertAccessible("a live review");

  const long = Array.from({ length: 60 }, (_, at) => `Line ${at}`).join("\n");
  const scroller = all(".agent-review-scroll")[0]!;
  const toEnd = () => scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
  tell({ entries: [{ k: "think", t: long }] });
  await until(() => scroller.scrollHeight > 500 && toEnd() < 2);
  await atRest();
  scroller.scrollTop = 100;
  await until(() => !all(".agent-review-jump")[0]!.hidden);
  tell({ entries: [{ k: "think", t: `${long}\nMore` }] });
  await until(() => scroller.textContent.includes("More"));
  assert.equal(scroller.scrollTop, 100);
  await person.click(all(".agent-review-jump")[0]!);
  assert.ok(toEnd() < 2);

  bridge.answer("reviewStop", () => ({ ok: true }));
  await person.click(all('[aria-label="Stop the review"]')[0]!);
  assert.deepEqual(bridge.calls("reviewStop"), [[{ chatId }]]);
  assert.equal(bridge.calls("chatStop").length, 0);
  bridge.tell(chatId, { kind: "review-progress", anchorId: messages[2]!.id, done: true });
  await until(() => !row.isConnected);
});

test("a review without a verdict says so, and only the newest can be run again", async () => {
  const ended = (ending: "stopped" | "failed", more: Partial<ReviewMessage> = {}) =>
    review({
      ending,
      review: undefined,
      feedback: undefined,
      text: "**Review** · could not run\n\nNo login.",
      ...more,
    });
  const last = ended("failed", { signedOut: "codex" });
  const chatId = await openWith([
    ...exchange("One", "1"),
    ended("stopped", { retried: true }),
    ended("stopped", { changeFrom: "11:55 AM" }),
    ...exchange("Two", "2"),
    last,
  ]);
  assert.deepEqual(texts(".agent-review-ended:not([hidden]) strong"), [
    "Review stopped",
    "Review could not run",
  ]);
  assert.match(texts(".agent-review-ended")[0]!, /The change from 11:55 AM was not reviewed\./);
  assert.match(
    all(".agent-review-ended").at(-1)!.textContent,
    /No login\..*What Codex GPT got through · 1m 12s · 1 file read/,
  );
  await picture("review-ended");
  await assertAccessible("ended reviews");
  const buttons = () => texts(".agent-review-ended button");
  assert.deepEqual(buttons(), ["Sign in", "Review again"]);

  bridge.answer("reviewAgain", () => ({ ok: false, error: "A review is already running." }));
  await person.click(all(".agent-review-ended button")[1]!);
  await until(() => texts(".agent-review-result [role=status]")[0] === "A review is already running.");
  const turn = bridge.begin(chatId);
  await until(() => buttons().length === 0);
  turn.end("Done.");
});
