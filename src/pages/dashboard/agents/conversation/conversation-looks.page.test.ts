import { chatRecord, closing, said, tool, user } from "../../../../../test/pages/agents/records.ts";
import { openAgentsView, paneView, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import type { AppTheme } from "../../../../common/rules/looks/agent-appearance.ts";
import { saveSize } from "../../../shared/text-sizes.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { approval } from "../turns/approval/approval.fixture.ts";
import { all, ask, atRest, openWith, RICH_ANSWER, SHOP, scrollTo } from "./conversation.fixture.ts";

const QUESTION =
  "The checkout total is sometimes a cent off from the invoice. Can you find out why and fix it?";

const assistant = (kind: string, text: string, more = {}) =>
  ({ ...said(text), kind, ...more }) as ChatMessage;

const work = () => [
  assistant(
    "thinking",
    "A cent's difference usually means rounding in two places. I should compare both paths.",
  ),
  said("I'll start with the two places that compute a total.", { phase: "commentary" }),
  tool("Grep", "cartTotal|invoiceTotal in src/"),
  tool("Read", "src/checkout/cart-total.ts"),
  tool("mcp__team_tracker__search", "rounding checkout"),
  assistant("agent", "Only the cart rounds per line.", { name: "Explore", done: true, durationMs: 31_000 }),
  said("The cart rounds each line, the invoice only the sum. I'll make them share one function.", {
    phase: "commentary",
  }),
  tool("Edit", "src/checkout/cart-total.ts"),
  tool(
    "Bash",
    "npm test -- checkout --reporter=dot && npm run typecheck -- --pretty false --incremental · Run the checkout tests",
  ),
];

const closed = () =>
  closing({
    durationMs: 72_000,
    usage: { input: 48_200, output: 2100, cacheRead: 41_000, costUsd: 0.2 },
    model: { choiceId: "claude:opus", label: "Opus", cli: "Claude", effort: "high" },
  });

/** Light and dark, wide and narrow. In none of them may anything stick out sideways. */
async function look(
  name: string,
  { fromTop = false, themes = ["tamsel", "light"] as AppTheme[] } = {},
): Promise<void> {
  const { scroller, empty } = paneView();
  for (const [size, width] of [
    ["wide", 1280],
    ["narrow", 640],
  ] as const) {
    await person.resize(width, 860);
    for (const theme of themes) {
      setTheme(theme);
      await atRest();
      if (fromTop) await scrollTo(0);
      await picture(`${name}-${size}-${theme}`);
    }
    for (const part of [scroller, empty])
      assert.equal(part.scrollWidth, part.clientWidth, `${name}, ${size}:`);
  }
}

test("the welcome and an empty project fit any pane", async () => {
  await openAgentsView({ projects: [SHOP] });
  await look("welcome");
  await openAgentsView({ projects: [SHOP], stored: { tamsel_agents_welcome_done: "1" } });
  await look("empty");
});

test("a running turn fits any pane", async () => {
  const turn = await ask(await openWith([]), QUESTION);
  for (const message of work()) turn.save(message);
  turn.stream("The tests pass. Now the last check is whether **paid orders** keep their stored");
  await look("running");
});

test("a finished turn fits any pane, shut and open", async () => {
  await openWith([user(QUESTION), ...work(), said(RICH_ANSWER, { phase: "final_answer" }), closed()]);
  await look("finished", { fromTop: true, themes: ["tamsel", "light", "ubuntu", "green"] });
  await person.click(all(".agent-turn-work > summary")[0]!);
  await person.click(all(".agent-tool-head").at(-1)!);
  await look("finished-open", { fromTop: true });
});

test("what a chat's file tells its agent fits any pane", async () => {
  const chat = chatRecord({
    notes: "Totals are in cents.\nNever touch paid orders.",
    compactSummary: RICH_ANSWER,
  });
  await openAgentsView({ projects: [SHOP], chats: [chat], open: chat.id });
  await look("also-told", { fromTop: true });
  assert.ok(paneView().empty.hidden, "no welcome covers it");
});

test("a failed, a stopped and a joined turn fit any pane", async () => {
  const attachments = [{ path: "/work/shop/invoice-2291.pdf", name: "invoice-2291.pdf" }];
  const messages = [
    user("Why does this invoice differ?", { attachments }),
    tool("Read", "invoice-2291.pdf"),
    user("Only look at the tax line.", { joined: true }),
    said("Let me check the tax line."),
    tool("Bash", "pdftotext invoice-2291.pdf -"),
    closed(),
    user("Go on."),
    assistant("error", "The service is overloaded and did not answer. Try again in a moment."),
    closing(),
  ];
  const chat = chatRecord({ messages });
  await openAgentsView({ projects: [SHOP], chats: [chat], open: chat.id });
  await look("error");
});

test("Arabic sentences read from the right wherever they stand", async () => {
  const sentence = "شغّل npm test أولاً";
  const steps = [{ id: "s1", title: sentence, status: "active", startedAt: 1, note: "", isNew: false }];
  const plan = { planId: "p", rev: 1, state: "live", total: 1, done: 0, skipped: 0, current: 1, steps };
  const sideAnswers = [
    { id: "s", turnId: "q", question: sentence, answer: "Yes.", model: "", at: 1, answeredAt: 1 },
  ];
  const messages = [
    { ...user("Go"), id: "q" },
    assistant("plan", "Plan", { plan }),
    approval({ state: "deny", reason: sentence }),
    said(`\`\`\`choices\n${JSON.stringify([{ title: sentence, detail: sentence }])}\n\`\`\``),
    closed(),
  ];
  await ask(await openWith(messages, [], { sideAnswers }), "Go on");
  focusComposer();
  await person.type(`${sentence}\n`);
  const places =
    "q, .agent-plan-title, .agent-choice strong, .agent-choice-detail, .agent-side .agent-question";
  await until(() => all(".agent-queued__text").length === 1);
  const texts = all(`${places}, .agent-queued__text`);
  assert.equal(texts.length, 6);
  for (const { firstChild, className } of texts) {
    const leftOf = (letter: number) => {
      const range = new Range();
      range.setStart(firstChild!, letter);
      range.setEnd(firstChild!, letter + 1);
      return range.getBoundingClientRect().left;
    };
    assert.ok(leftOf(0) > leftOf(sentence.length - 1), className);
  }
  await picture("arabic");
});

test("lines keep apart when the chat's text is large", async () => {
  await openWith([user(QUESTION), said(RICH_ANSWER), closing()]);
  saveSize("chat", 32);
  for (const line of all(".agent-question, .agent-msg-text :is(p, li, td, pre)")) {
    const { fontSize, lineHeight } = getComputedStyle(line);
    assert.ok(parseFloat(lineHeight) >= parseFloat(fontSize) * 1.3, line.textContent);
  }
});
