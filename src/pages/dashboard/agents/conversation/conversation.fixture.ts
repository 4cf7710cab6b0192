/** What the conversation's page tests and its bench have in common. */

import type { ScriptedTurn } from "../../../../../test/pages/agents/bridge.ts";
import { chatRecord, exchange, project, user } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, paneView } from "../../../../../test/pages/agents/view.ts";
import { frame, until } from "../../../../../test/pages/harness.ts";
import type { ChatRecord, OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { focusedPane } from "../model/panes.ts";
import { state } from "../model/state.ts";
import { liveTail } from "../model/work/live-turn.ts";
import { streamingFor } from "../model/work/send-state.ts";
import { drawTurnsNearby } from "./chat-drawing.ts";
import { olderHistory } from "./older-history.ts";

export const SHOP = project("shop");

export const RICH_ANSWER = `The checkout total is wrong because **tax is rounded per line** and then summed. With three items at €9.99 that loses a cent against the invoice, which rounds once.

## What I changed

- \`cartTotal\` now sums in cents and rounds once, at the end.
- The invoice and the cart share one function, so they can't drift apart again.
- Discounts are applied *before* tax, as the receipt already assumed.

\`\`\`ts
export function cartTotal(lines: Line[], taxRate: number): number {
  // Cents, so that nothing is rounded until the very end.
  const net = lines.reduce((sum, line) => sum + line.cents * line.count, 0);

  return Math.round(net * (1 + taxRate));
}
\`\`\`

| Cart | Before | After |
| --- | ---: | ---: |
| 3 × €9.99 | €35.67 | €35.66 |
| 12 × €0.35 | €5.04 | €5.00 |

> Orders that were already paid keep their stored total.

Two things are left for you:

1. Run the migration on staging.

2. Tell accounting that totals may differ by a cent.

All 48 tests pass.`;

export function prose(paragraphs: number, name = "Paragraph"): string {
  const words =
    "tells at some length what was found in the code, and why that matters for the change at hand.";
  return Array.from({ length: paragraphs }, (_, index) => `${name} ${index} ${words} It ${words}`).join(
    "\n\n",
  );
}

export function exchanges(count: number, paragraphs = 4): ChatMessage[] {
  const all = Array.from({ length: count }, (_, index) =>
    exchange(`Question ${index}`, prose(paragraphs, `Answer ${index}`)),
  );
  // In the past, so that no turn of a test can begin in the millisecond in which one of these ended.
  return all.flat().map((message) => ({ ...message, at: message.at - 60_000 }));
}

/** Opens a chat of these messages, in a project that holds `others` too. */
export async function openWith(
  messages: ChatMessage[],
  others: ChatRecord[] = [],
  more: Partial<OpenedChat> = {},
): Promise<string> {
  const chat = { ...chatRecord({ messages, agentName: "Checkout totals" }), ...more };
  await openAgentsView({ projects: [SHOP], chats: [chat, ...others], open: chat.id });
  await document.fonts.ready;
  await atRest();
  return chat.id;
}

/** Begins a turn that the page did not send, and waits until its question stands still. */
export async function ask(chatId: string, question = "And now?"): Promise<ScriptedTurn> {
  const turn = bridge.begin(chatId);
  turn.save(user(question));
  await atRest();
  return turn;
}

/** Until no read is under way, no word waits, and nothing glides, folds or fades. */
export async function atRest(): Promise<void> {
  const view = paneView();
  const moves = (animation: Animation) =>
    animation.playState === "running" && animation.effect?.getTiming().iterations === 1;
  await frame();
  await until(() => {
    const live = streamingFor(state.activeChatId ?? "");
    const wordsWait = live && live.revealed < liveTail(live).trim().length;
    const reading = olderHistory.loading.size > 0 || drawTurnsNearby(focusedPane());
    return !(wordsWait || reading || view.glide || view.turnFold || document.getAnimations().some(moves));
  }, "the conversation is at rest");
  await frame();
}

/** What `look` finds in each of the frames drawn until the conversation is at rest, after all that a frame does. */
export async function inEveryFrame<Seen>(look: () => Seen, during: () => unknown): Promise<Seen[]> {
  const seen: Seen[] = [];
  const probe = document.body.appendChild(document.createElement("div"));
  probe.style.position = "fixed";
  // Size observers are the last to run before a frame is painted, in the order they were made.
  const observer = new ResizeObserver(() => seen.push(look()));
  observer.observe(probe);
  let next = requestAnimationFrame(function poke() {
    probe.style.width = `${seen.length + 1}px`;
    next = requestAnimationFrame(poke);
  });
  await frame();
  await frame();
  await during();
  await atRest();
  cancelAnimationFrame(next);
  observer.disconnect();
  probe.remove();
  return seen;
}

export async function scrollTo(top: number): Promise<void> {
  paneView().scroller.scrollTop = top;
  await frame();
  await frame();
}

export function all(selector: string): HTMLElement[] {
  return [...paneView().column.querySelectorAll<HTMLElement>(selector)];
}

export function texts(selector: string): string[] {
  return all(selector).map((found) => found.textContent);
}

/** The top on screen of the paragraph or question that begins with these words. */
export function topOf(words: string): number {
  const found = all("p, .agent-question").findLast((block) => block.textContent.startsWith(words));
  return found?.getBoundingClientRect().top ?? Number.NaN;
}

/** How far apart the lowest and the highest are. */
export function spread(values: number[]): number {
  return Math.max(...values) - Math.min(...values);
}
