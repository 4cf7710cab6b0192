/**
 * The face beside every chat. Its colour and eyes say how the chat is doing; the kind of work is only told in words,
 * so that a list looks even. Kinds and states come from stored chats, so an unknown one falls back to the first.
 */
import type { ChatKind } from "../../common/rules/chats/agent-chat-category.ts";
import { classNames, escapeMarkup, parseElement } from "./markup-text.ts";

export type AgentIconState = keyof typeof STATE_WORDS;

export interface AgentIconOptions {
  state?: string | undefined;
  /** 16, 20 or 28. */
  size?: number;
  /** The chat's id, which sets the beat of the blink. */
  id?: string | undefined;
  /** Makes the face an image of that name. Leave it out where the row says the same. */
  label?: string | undefined;
  className?: string | undefined;
}

type Kind = string | null | undefined;

const KINDS: Record<ChatKind, { type: string; label: string }> = {
  build: { type: "builder", label: "Builder" },
  design: { type: "designer", label: "Designer" },
  fix: { type: "fixer", label: "Bug fixer" },
  plan: { type: "other", label: "Planner" },
};
const STATE_WORDS = {
  idle: "idle",
  working: "working",
  waiting: "needs you",
  unread: "new reply",
  error: "failed",
};
const BLINK_PERIOD_MS = 5200;

const FACE =
  '<rect class="t-agent-icon__head" x="2.75" y="2.75" width="14.5" height="14.5" rx="5"/>' +
  '<g class="t-agent-icon__face">' +
  '<path class="t-agent-icon__eyes-x" d="m6.5 8.25 2 2m0-2-2 2m5-2 2 2m0-2-2 2"/>' +
  '<path class="t-agent-icon__eyes-closed" d="M6.25 9.25q1.25 1.5 2.5 0m2.5 0q1.25 1.5 2.5 0"/></g>' +
  '<circle class="t-agent-icon__dot" cx="16.25" cy="3.75" r="2.75" fill="currentColor"/>';
const OPEN_EYES =
  '<g class="t-agent-icon__eyes">' +
  '<path class="t-agent-icon__eye" d="M7.5 8v2.5"/><path class="t-agent-icon__eye" d="M12.5 8v2.5"/></g>';

export const agentIconElement = (kind: Kind, options?: AgentIconOptions): HTMLElement =>
  parseElement(markup(kind, options));

export function setAgentIconState(element: Element | null | undefined, state: string | undefined): void {
  element?.setAttribute("data-state", knownState(state));
}

/** What a screen reader hears of a row: "Crash on save, bug fixer, needs you". */
export function agentRowLabel(title: string | null | undefined, kind: Kind, state?: string): string {
  const words = [title?.trim() || "Untitled", kindOf(kind).label.toLowerCase()];
  const known = knownState(state);
  if (known !== "idle") words.push(STATE_WORDS[known]);
  return words.join(", ");
}

export const TamselAgentIcon = {
  markup,
  setState: setAgentIconState,
  rowLabel: agentRowLabel,
  blinkDelay,
  label: (kind: Kind): string => kindOf(kind).label,
  type: (kind: Kind): string => kindOf(kind).type,
  kinds: Object.keys(KINDS) as ChatKind[],
  states: Object.keys(STATE_WORDS) as AgentIconState[],
};

function markup(kind: Kind, options?: AgentIconOptions): string {
  const { state, size: wanted, id, label, className } = options ?? {};
  const size = wanted === 16 || wanted === 28 ? wanted : 20;
  const attributes = [
    `class="${classNames("t-agent-icon", size !== 20 && `t-agent-icon--${size}`, className)}"`,
    `data-type="${kindOf(kind).type}"`,
    `data-state="${knownState(state)}"`,
    id && `style="--blink-delay:${blinkDelay(id)}"`,
    label ? `role="img" aria-label="${escapeMarkup(label)}"` : 'aria-hidden="true"',
  ];
  const blinkLayer = `<span class="t-agent-icon__blink" aria-hidden="true">${drawing(OPEN_EYES, size)}</span>`;
  return `<span ${attributes.filter(Boolean).join(" ")}>${drawing(FACE, size)}${blinkLayer}</span>`;
}

function drawing(shapes: string, size: number): string {
  const pen =
    'fill="none" stroke="currentColor" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round"';
  return `<svg class="t-agent-icon__svg" viewBox="0 0 20 20" width="${size}" height="${size}" ${pen} aria-hidden="true" focusable="false">${shapes}</svg>`;
}

/** From a hash (FNV-1a) of the id, so that a chat keeps its beat across redraws and a list never blinks together. */
function blinkDelay(id?: string | null): string {
  if (!id) return "0s";
  let hash = 2166136261;
  for (let at = 0; at < id.length; at++) hash = Math.imul(hash ^ id.charCodeAt(at), 16777619);
  return `${(((hash >>> 0) % BLINK_PERIOD_MS) / 1000).toFixed(2)}s`;
}

function kindOf(kind: Kind) {
  return kind && Object.hasOwn(KINDS, kind) ? KINDS[kind as ChatKind] : KINDS.build;
}

function knownState(state: string | undefined): AgentIconState {
  return state && Object.hasOwn(STATE_WORDS, state) ? (state as AgentIconState) : "idle";
}
