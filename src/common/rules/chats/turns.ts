import type { ChatMessage, ClosingMessage, UserMessage } from "../../contract/records/chat-message.ts";
import type { TokenUsage } from "../../contract/records/usage.ts";

/** What the user said, what the agent did about it, and the line that closes it. The messages are the chat's own. */
export interface Turn {
  /** Null when it begins without one, as a review does that lands after the turn it judged. */
  user: UserMessage | null;
  /** In saved order, with the messages the user added while the agent worked. */
  items: ChatMessage[];
  /** Null until the turn is finished. */
  meta: ClosingMessage | null;
  /** Only when reports of jobs or helpers carried the turn on: its stretches, each as it was cut. */
  segments?: Turn[];
}

/** A message the user added to a running turn belongs to that turn; every other one of theirs opens a new one. */
export function opensTurn(message: ChatMessage): boolean {
  return message.role === "user" && !message.joined;
}

/** A message that the app sent when a job or a helper ended, to have the agent carry on. */
export function isReport(message: ChatMessage | null): boolean {
  return message?.role === "user" && (message.origin === "job" || message.origin === "agents");
}

/** How often the user, or the clock in their place, has written. */
export function exchangesIn(messages: readonly ChatMessage[]): number {
  return messages.filter((message) => opensTurn(message) && !isReport(message)).length;
}

/** What the user said themselves, and neither the app nor the clock in their place. */
export function isOwnWords(message: ChatMessage | null): boolean {
  return message?.role === "user" && !isReport(message) && message.origin !== "schedule";
}

/** The index of the first turn whose questions the user has not answered yet by saying something after them. */
export function firstOpenTurn(turns: readonly Turn[]): number {
  return turns.findLastIndex(({ user, items }) => [user, ...items].some(isOwnWords));
}

/** The message that opened the turn of the message at `index`. An index past the end stands for the last message. */
export function turnOpener(messages: readonly ChatMessage[], index: number): UserMessage | null {
  for (let at = Math.min(index, messages.length - 1); at >= 0; at--) {
    const message = messages[at];
    if (message?.role === "user" && opensTurn(message)) return message;
  }
  return null;
}

export function turnsOf(messages: readonly ChatMessage[]): Turn[] {
  const chains: [Turn, ...Turn[]][] = [];
  for (const turn of cut(messages)) {
    const chain = isReport(turn.user) ? chains.at(-1) : undefined;
    if (chain) chain.push(turn);
    else chains.push([turn]);
  }
  return chains.map((chain) => (chain.length === 1 ? chain[0] : merged(chain)));
}

function cut(messages: readonly ChatMessage[]): Turn[] {
  const turns: Turn[] = [];
  let current: Turn | undefined;
  for (const message of messages) {
    if (message.kind === "compact" || (message.kind === "error" && message.resolved)) continue;
    // What the app notes behind a closing row begins no turn: the one before it is still the newest.
    if (!current || opensTurn(message) || (current.meta && message.kind !== "note")) {
      current = { user: message.role === "user" ? message : null, items: [], meta: null };
      turns.push(current);
      if (current.user) continue;
    }
    if (message.kind === "meta") current.meta = message;
    else current.items.push(message);
  }
  return turns;
}

function merged(segments: [Turn, ...Turn[]]): Turn {
  const { user } = segments[0];
  const items = segments.flatMap((segment, index) =>
    index && segment.user ? [segment.user, ...segment.items] : segment.items,
  );
  const last = segments.at(-1)?.meta;
  if (!last) return { user, items, meta: null, segments };

  const sum = (figure: (meta: ClosingMessage) => unknown) =>
    segments.reduce((total, { meta }) => total + (Number(meta && figure(meta)) || 0), 0);
  const used = (figure: keyof TokenUsage) => sum((meta) => meta.usage?.[figure]);
  const sinceAsked = user && user.at > 0 ? last.at - user.at : 0;
  const turn = {
    durationMs: sinceAsked > 0 ? sinceAsked : sum((meta) => meta.durationMs),
    usage: {
      input: used("input"),
      output: used("output"),
      cacheRead: used("cacheRead"),
      cacheWrite: used("cacheWrite"),
      costUsd: used("costUsd"),
    },
  };
  return { user, items, meta: { ...last, turn }, segments };
}
