/** A chat as plain text: for an agent that takes it over, for one that reads it as context, and for people. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type {
  ChatMessage,
  HelperMessage,
  PlanView,
  ToolMessage,
} from "../../common/contract/records/chat-message.ts";
import { rewriteChoices } from "../../common/rules/answers/agent-choices.ts";
import { sanitizeMessage } from "../../common/rules/answers/agent-output.ts";
import { isAgentText } from "../../common/rules/chats/turn-answer.ts";
import { opensTurn } from "../../common/rules/chats/turns.ts";
import { recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { paragraphs } from "../../common/rules/paragraphs.ts";
import { endingOf } from "../../common/rules/review/review-log.ts";
import { clipped, wordsWithPaths } from "./told-words.ts";

const MAX_HANDOVER_MESSAGE_CHARS = 2000;
/** Only kinds whose text the conversation draws: a chat that came with a clone could hide orders in any other. */
const HANDOVER_KINDS: readonly ChatMessage["kind"][] = ["text", "tool", "agent", "review", "context"];
/** The most that a rename gives a chat. The window cuts a name off, so the end of a longer one is never seen. */
const MAX_NAME_CHARS = 80;
const GAP = "[Some of the middle of this conversation is not shown.]";

type Conversation = Pick<ChatRecord, "agentName" | "messages">;

/**
 * The conversation for another agent. A long one loses its middle, and keeps the first request and the end.
 */
export function handoverTranscript(
  chat: Conversation,
  maxChars: number,
  /** How the user's messages are told. */
  wordsOf: (message: ChatMessage, maxChars: number) => string = wordsWithPaths,
): { text: string; complete: boolean } {
  const { messages } = chat;
  const plan = messages.findLast((message) => message.kind === "plan" && message.plan?.steps);

  /** A message as the other agent reads it. Empty for one that isn't handed over. */
  function tell(stored: ChatMessage): string {
    const message = handedOver(stored, plan);
    if (!message) return "";
    const body = bodyOf(message);
    return message.kind === "tool" ? toolLine(message, body) : `${heading(chat, message)}\n\n${body}`;
  }

  function bodyOf(message: ChatMessage): string {
    if (message.kind === "agent") return helperText(message, MAX_HANDOVER_MESSAGE_CHARS);
    return (message.role === "user" ? wordsOf : clippedText)(message, MAX_HANDOVER_MESSAGE_CHARS);
  }

  /** The newest messages that fit. Older ones aren't looked at, since a long chat has many. */
  function latest(from: number, maxChars: number): { text: string; complete: boolean } {
    const rows: string[] = [];
    let room = maxChars;
    for (const message of messages.slice(from).reverse()) {
      const row = tell(message);
      if (!row) continue;
      room -= row.length + 2;
      if (room < 0) return { text: rows.reverse().join("\n\n"), complete: false };
      rows.push(row);
    }
    return { text: rows.reverse().join("\n\n"), complete: true };
  }

  const whole = latest(0, maxChars + 2);
  if (whole.complete) return whole;
  const request = messages.findIndex((message) => message.role === "user" && tell(message));
  const first = request < 0 ? messages.findIndex(tell) : request;
  const head = `${tell(messages[first]!)}\n\n${GAP}\n\n`;
  return { text: (head + latest(first + 1, maxChars - head.length).text).trim(), complete: false };
}

/** The whole conversation but for the agent's thinking, for the user's export and for passes. */
export function exportChat(
  chat: ChatRecord,
  /** How the user's messages are told. */
  wordsOf: (message: ChatMessage) => string = wordsOrFiles,
): string {
  const { title, agentName, totals } = chat;
  const head = [
    `Agent: ${agentName || "agent"}`,
    `Started: ${new Date(chat.createdAt).toJSON()}`,
    `Turns: ${totals.turns}  Tokens in ${totals.input}, out ${totals.output}`,
  ];
  const blocks = spoken(chat).flatMap((message) => {
    if (message.kind === "thinking") return [];
    if (message.kind === "tool") return toolLine(message, message.text).trimEnd();
    const words = message.role === "user" ? wordsOf(message) : message.text;
    return words.trim() ? [heading(chat, message), rewriteChoices(words)] : [];
  });
  return `${[`# ${title}`, head.join("\n"), ...blocks].join("\n\n")}\n`;
}

function wordsOrFiles(message: ChatMessage): string {
  const files = (message.role === "user" && message.attachments) || [];
  return message.text.trim() ? message.text : files.map(({ name }) => `[Attached file: ${name}]`).join("\n");
}

/** The chat in brief: of each turn the request, how many tools it took, and the last answer. */
export function briefChat(chat: ChatRecord): string {
  const blocks = [`# ${shownName(chat.title)}`];
  const tools = new Map<string, number>();
  let answer: ChatMessage | undefined;

  function endTurn({ isOpen = false } = {}): void {
    const used = [...tools].map(([name, count]) => `${name} x${count}`);
    if (used.length > 0) blocks.push(`(Tools used: ${used.join(", ")})`);
    if (used.length > 0 && isOpen)
      blocks.push("(This work is not completed: its last steps may not have finished.)");
    if (answer) blocks.push(heading(chat, answer), rewriteChoices(answer.text.trim()));
    tools.clear();
    answer = undefined;
  }

  for (const message of spoken(chat)) {
    if (message.kind === "tool") tools.set(toolName(message), (tools.get(toolName(message)) ?? 0) + 1);
    if (message.kind !== "text") continue;
    if (message.role === "user") {
      endTurn();
      const words = wordsWithPaths(message);
      if (words) blocks.push(heading(chat, message), words);
    } else if (message.text.trim() && (!answer || isNote(answer) || !isNote(message))) answer = message;
  }
  // A turn that still runs has no closing row, nor has one that a crash cut off.
  const closing = chat.messages.findLast((row) => row.kind === "meta" || opensTurn(row));
  endTurn({ isOpen: closing?.kind !== "meta" || closing.byQuit === true });
  return blocks.join("\n\n");
}

/** A message as it is handed over, if at all. Of the plans only the newest is, as a list of steps. */
function handedOver(message: ChatMessage, newestPlan: ChatMessage | undefined): ChatMessage | undefined {
  if (message === newestPlan && message.kind === "plan") return { ...message, text: planText(message.plan) };
  const clean = sanitizeMessage(message);
  return isHandedOver(clean) ? clean : undefined;
}

function planText({ steps }: PlanView): string {
  const lines = recordsOf(steps).map(
    ({ title, status }) => `- [${status === "done" ? "x" : " "}] ${textOf(title)}`,
  );
  return ["Plan:", ...lines].join("\n");
}

/** What a helper did and answered. Without its steps, the next agent would have its work done again. */
function helperText(message: HelperMessage, maxChars: number): string {
  const { name, askedTo, done, failed, stranded, text } = message;
  const steps = recordsOf(message.steps).map(
    ({ tool, detail }) => `- [tool] ${textOf(tool)}: ${textOf(detail)}`,
  );
  const asked = clipped(textOf(askedTo).trim(), maxChars);
  const isIncomplete = !done || failed || stranded;
  return paragraphs(
    `[Subagent] ${shownName(name)}`.trim(),
    asked && `It was asked to: ${asked}`,
    steps.length > 0 && `Its steps:\n${newestLines(steps, maxChars)}`,
    isIncomplete && "It has not completed: its last steps may not have finished.",
    text.trim() && `Its answer:\n${clippedText(message, maxChars)}`,
  );
}

function newestLines(lines: readonly string[], maxChars: number): string {
  const text = lines.join("\n");
  if (text.length <= maxChars) return text;
  const end = text.slice(-maxChars);
  return `[Earlier ones are not shown.]${end.slice(end.indexOf("\n"))}`;
}

function isHandedOver(message: ChatMessage): boolean {
  const isPlanUpkeep = message.kind === "tool" && message.planCall;
  const isFigures = message.kind === "context" && message.report;
  // Neither a card of figures nor a review that ended without a verdict draws its text.
  if (isPlanUpkeep || isFigures || endingOf(message)) return false;
  const holdsMore = message.role === "user" ? Boolean(message.attachments?.length) : message.kind === "agent";
  return HANDOVER_KINDS.includes(message.kind) && (message.text.trim() !== "" || holdsMore);
}

/** The message's words up to a limit, with an answer's options as the conversation draws them. */
function clippedText({ text }: ChatMessage, maxChars: number): string {
  return clipped(rewriteChoices(text.trim()), maxChars);
}

function spoken({ messages }: Conversation): ChatMessage[] {
  return messages.map(sanitizeMessage);
}

function heading({ agentName }: Conversation, { role }: ChatMessage): string {
  return `## ${role === "user" ? "You" : shownName(agentName) || "Agent"}`;
}

function toolLine(message: ToolMessage, detail: string): string {
  const ending =
    (message.refused && " (not allowed)") || (message.running && " (may not have finished)") || "";
  return `- [tool] ${toolName(message)}${ending}: ${detail}`;
}

const isNote = (message: ChatMessage) => isAgentText(message) && message.phase === "commentary";

function toolName({ name }: ToolMessage): string {
  return shownName(name) || "tool";
}

function shownName(name: unknown): string {
  return textOf(name).slice(0, MAX_NAME_CHARS).split("\n")[0]!.trim();
}
