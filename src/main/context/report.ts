/** What fills a chat's window. The total is the CLI's own figure; the split is worked out from each turn's sizes. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage, ContextPart, ContextReport } from "../../common/contract/records/chat-message.ts";
import { formatTokens } from "../../common/rules/chats/format-tokens.ts";
import { noteOf } from "../../common/rules/chats/handover-note.ts";
import { numberOf } from "../../common/rules/loose-json.ts";

const CHARS_PER_TOKEN = 4;
const ATTACHMENT_TOKENS = 1500;

const LABELS: Record<ContextPart, string> = {
  baseline: "Agent baseline: system prompt, tools, memory",
  yours: "Your messages",
  answers: "Agent answers and thinking",
  tools: "Tool calls and their results",
  rest: "Everything else: system prompt, tools, tool results",
};

interface TurnSize {
  userChars: number;
  attachments: number;
  answerChars: number;
  thinkingChars: number;
  tools: number;
  /** The size of the turn's first request. 0 when the CLI did not say. */
  first: number;
  last: number;
}

type Row = { key: ContextPart; tokens: number; exact: boolean };

/** The next message begins a thread, so none of the turns is in its window. */
export function startsFromNote(chat: ChatRecord): boolean {
  return !chat.sessionId && noteOf(chat) !== null;
}

export function buildContextReport(
  chat: ChatRecord,
  facts: Pick<ContextReport, "at" | "cli" | "model" | "native" | "nativeError">,
): ContextReport {
  const { contextTokens: used } = chat;
  // As long as the thread isn't measured, as after "/compact", nobody knows how much of its window is free.
  const window = used > 0 ? chat.contextWindow : 0;
  const shareOf = (tokens: number) => (window > 0 ? tokens / window : 0);
  const turns = liveTurns(chat);
  const free = Math.max(0, window - used);
  return {
    ...facts,
    window,
    used,
    share: Math.min(1, shareOf(used)),
    measuredWindow: chat.contextWindowMeasured === true,
    turns: turns.length,
    measuredTurns: turns.filter(({ last }) => last > 0).length,
    rows: split(turns, used).map((row) => ({ ...row, label: LABELS[row.key], share: shareOf(row.tokens) })),
    free: { tokens: free, share: shareOf(free) },
  };
}

export function contextReportText({ model, window, used, share, rows, free, native }: ContextReport): string {
  const part = (figures: { used: number; window: number }) =>
    `${formatTokens(figures.used)} of ${formatTokens(figures.window)} tokens`;
  const unsized =
    used > 0 ? `${formatTokens(used)} tokens` : "Nothing measured yet. The first answer measures it.";
  const own = [
    "Context",
    model,
    window > 0 ? `${part({ used, window })} (${Math.round(share * 100)}%)` : unsized,
    ...rows.map(
      ({ label, tokens, exact }) => `${label}: ${formatTokens(tokens)}${exact ? "" : " (estimated)"}`,
    ),
    window > 0 && `Free space: ${formatTokens(free.tokens)}`,
  ];
  const claudes = native && [
    "\nClaude's own breakdown",
    native.model,
    native.window > 0 && part(native),
    ...native.rows.map(({ label, tokens }) => `${label}: ${formatTokens(tokens)}`),
  ];
  return [...own, ...(claudes ?? [])].filter(Boolean).join("\n");
}

/** The turns of the present thread. Where the size drops, a thread was replaced or compacted. */
function liveTurns(chat: ChatRecord): TurnSize[] {
  if (startsFromNote(chat)) return [];
  const turns = turnSizes(chat.messages);
  // They were measured before the thread was summed up, or on another agent's thread.
  if (chat.contextTokens === 0 && turns.some(({ last }) => last > 0)) return [];
  let start = 0;
  let size = 0;
  for (const [at, { last }] of turns.entries()) {
    if (last > 0 && last < size) start = at;
    size = last || size;
  }
  return turns.slice(start);
}

function turnSizes(messages: readonly ChatMessage[]): TurnSize[] {
  const turns: TurnSize[] = [];
  let turn: TurnSize | undefined;
  for (const message of messages) {
    if (message.kind === "compact" || message.kind === "context") continue;
    if (!turn || (message.role === "user" && !message.joined)) {
      turn = { userChars: 0, attachments: 0, answerChars: 0, thinkingChars: 0, tools: 0, first: 0, last: 0 };
      turns.push(turn);
    }
    if (message.role === "user") {
      turn.userChars += message.text.length;
      turn.attachments += message.attachments?.length ?? 0;
    } else if (message.kind === "meta") {
      turn.first = numberOf(message.contextFirst);
      turn.last = numberOf(message.contextTokens);
      turn = undefined;
    } else if (message.kind === "tool" || message.kind === "agent") turn.tools++;
    else if (message.kind === "thinking") turn.thinkingChars += message.text.length;
    else if (message.kind === "text" || message.kind === "review") turn.answerChars += message.text.length;
  }
  return turns;
}

/** The rows add up to `used` whenever that is known. */
function split(turns: TurnSize[], used: number): Row[] {
  const { exact, ...sums } = sumsOf(turns);
  const sum = sums.baseline + sums.yours + sums.answers + sums.tools;
  const total = used || sum;
  const scaled = (tokens: number) => (sum > total ? Math.round((tokens * total) / sum) : tokens);
  const yours = scaled(sums.yours);
  const estimate = (key: ContextPart, tokens: number) => ({ key, tokens: Math.max(0, tokens), exact: false });

  if (turns.every(({ last }) => last === 0)) {
    const answers = sum > total ? total - yours : sums.answers;
    return [
      estimate("yours", yours),
      estimate("answers", answers),
      estimate("rest", total - yours - answers),
    ];
  }
  const answers = scaled(sums.answers);
  // The app never has the text of the system prompt and the tools, so what is unaccounted for is theirs.
  const baseline = scaled(sums.baseline) + Math.max(0, total - sum);
  return [
    estimate("baseline", baseline),
    { key: "yours", tokens: yours, exact: exact.yours },
    estimate("answers", answers),
    { key: "tools", tokens: Math.max(0, total - baseline - yours - answers), exact: exact.tools },
  ];
}

function sumsOf(turns: TurnSize[]) {
  const sums = { baseline: 0, yours: 0, answers: 0, tools: 0, exact: { yours: true, tools: true } };
  const tokensFor = (chars: number) => Math.ceil(chars / CHARS_PER_TOKEN);
  let previous = 0;
  for (const [at, turn] of turns.entries()) {
    const { first, last } = turn;
    let yours = tokensFor(turn.userChars) + turn.attachments * ATTACHMENT_TOKENS;
    let answers = tokensFor(turn.answerChars) + tokensFor(turn.thinkingChars);
    const growth = Math.max(0, last - previous);

    if (first > 0 && first <= last) {
      const added = Math.max(0, first - previous);
      yours = at === 0 ? Math.min(added, yours) : added;
      answers = Math.min(last - first, answers);
      sums.baseline += added - yours;
      sums.tools += last - first - answers;
    } else if (last > 0 && at > 0) {
      const fit = Math.min(1, growth / (yours + answers || 1));
      [yours, answers] = [Math.round(yours * fit), Math.round(answers * fit)];
      sums.tools += Math.max(0, growth - yours - answers);
      sums.exact.yours = false;
    } else {
      const rest = Math.max(0, growth - yours - answers);
      const baseline = turn.tools > 0 ? Math.round(rest / 2) : rest;
      sums.baseline += baseline;
      sums.tools += rest - baseline;
      sums.exact = { yours: false, tools: false };
    }
    sums.yours += yours;
    sums.answers += answers;
    previous = last || previous;
  }
  return sums;
}
