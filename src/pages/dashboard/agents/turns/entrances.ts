/**
 * A row's entrance animation plays once. When the row is redrawn meanwhile, the animation goes on from where it was.
 */
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { motionScale, reducedMotion } from "../../../design/motion.ts";
import { ownState } from "../model/own-state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { type Entrance, REPLY_ARRIVAL, REVIEW_ARRIVAL } from "../model/work/live-turn.ts";
import { rowKeyOf } from "./kept-rows.ts";

/** Longer than any entrance, so one under way is never forgotten. */
const RISE_KEEP_MS = 1500;

/**
 * Further rows appear at once. Nobody follows each row of a flood, and moving one costs more than drawing it.
 */
const MOST_UNDER_WAY = 20;

export const EASE_OUT = "cubic-bezier(0, 0, 0.2, 1)";

const RISE_MS = 150;
const REPLY_RISE_MS = 300;
const FADE_MS = 200;

/**
 * A message that is first drawn later than this came while its chat was out of sight. It gets no entrance.
 */
const NEWS_MS = 500;

const entrances = ownState(() => ({
  /** By the key of its row, when each message came whose entrance has not begun yet. */
  arriving: new Map<string, number>(),
  /** When each entrance under way began. */
  risingSince: new Map<string, number>(),
}));

export const rowEntrances: ViewPart = {
  hears: {
    "message-placed": ({ asked }) => asked && arrives(asked),
    "message-added"({ message, stoodAlready }) {
      if (stoodAlready) return;
      if (message.role === "user" || message.kind === "tool") arrives(message);
      else if (message.kind === "text") message[REPLY_ARRIVAL] ??= { cameAt: performance.now() };
      else if (message.kind === "review") message[REVIEW_ARRIVAL] = performance.now();
    },
  },
};

function arrives(message: ChatMessage): void {
  const { arriving } = entrances;
  const now = performance.now();
  // Nobody draws the rows of a chat that is out of sight, so most of these would stay for ever.
  for (const [key, cameAt] of arriving) {
    if (now - cameAt < NEWS_MS) break;
    arriving.delete(key);
  }
  arriving.set(rowKeyOf(message), now);
}

/**
 * Animates a row whose message has just come. A message that was read from the chat's file is drawn without.
 */
export function riseIn(row: HTMLElement, key: string): HTMLElement {
  const { arriving, risingSince } = entrances;
  const now = performance.now();
  const cameAt = arriving.get(key);
  arriving.delete(key);
  for (const [id, at] of risingSince) if (now - at > RISE_KEEP_MS) risingSince.delete(id);
  const isNews = cameAt !== undefined && now - cameAt < NEWS_MS;
  if (isNews && risingSince.size < MOST_UNDER_WAY) risingSince.set(key, now);
  const at = risingSince.get(key);
  if (at !== undefined) enter(row, now - at, RISE_MS);
  return row;
}

/** One entrance runs across a reply's streamed words, every redraw, and the saved text that replaces them. */
export function replyRiseIn(row: HTMLElement, arrival: Entrance | undefined): void {
  if (!arrival) return;
  const now = performance.now();
  arrival.at ??= now - (arrival.cameAt ?? now) < NEWS_MS ? now : 0;
  enter(row, now - arrival.at, REPLY_RISE_MS);
}

function enter(row: HTMLElement, elapsed: number, length: number): void {
  const still = reducedMotion();
  const duration = (still ? FADE_MS : length) * motionScale();
  if (elapsed >= duration) return;
  const from = { opacity: 0, translate: still ? "none" : "0 8px", offset: 0 };
  row.animate([from], { duration, delay: -elapsed, easing: EASE_OUT });
}
