/** The page that shows the user what the agent remembers. It is written anew whenever it is opened. */
import { rmSync } from "node:fs";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import { roundTokens } from "../../common/rules/chats/format-tokens.ts";
import { BY_USER, noteOf } from "../../common/rules/chats/handover-note.ts";
import { isReport } from "../../common/rules/chats/turns.ts";
import type { Redactor } from "../../common/rules/redactor.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { regionTime } from "../base/region-time.ts";
import { sanitizeId } from "../chats/index.ts";
import { unlinkedStateFolder } from "../projects/index.ts";
import { compactAtTokens, contextWindowOf, type Keeper } from "./keeper.ts";

type Facts = Pick<Keeper, "agentLabel" | "isWriting">;

/** Answers its path. Throws what the disk says. */
export function writeContextFile(
  repoPath: string,
  chat: ChatRecord,
  keeper: Facts,
  redact: Redactor,
): string {
  const file = contextFile(repoPath, chat.id);
  writeWhole(file, redact(contextPage(chat, keeper)), { within: repoPath });
  return file;
}

/** A deleted chat leaves no summary of itself behind. */
export function removeContextFile({ repoPath, chatId }: ChatAddress): void {
  rmSync(contextFile(repoPath, chatId), { force: true });
}

const contextFile = (repoPath: string, chatId: string) =>
  unlinkedStateFolder(repoPath, "context", `${sanitizeId(chatId)}.md`);

function contextPage(chat: ChatRecord, { agentLabel, isWriting }: Facts): string {
  const note = noteOf(chat);
  const title = chat.title.trim();
  const by = note && chat.contextNoteBy;
  const facts = [
    `Context used: ${fill(chat)}`,
    `Agent: ${agentLabel(chat.coderChoiceId)}`,
    note && `Summary: ${savedWhen(chat)}${coverage(chat, note.through)}`,
    by && `Written by: ${by === BY_USER ? "you" : agentLabel(by)}`,
    isWriting(chat.id) && "A new summary is being written now, in the background.",
  ].flatMap((line) => (line ? `- ${line}` : []));
  const body = note ? [whatFollows(chat, note.through), "---", note.text] : withoutNote(chat);
  return `${["# What the agent remembers", title && `**${title}**`, facts.join("\n"), ...body].filter(Boolean).join("\n\n")}\n`;
}

function fill(chat: ChatRecord): string {
  const [used, window] = [chat.contextTokens, contextWindowOf(chat)];
  if (window > 0 && used > 0)
    return `${Math.min(100, Math.round((used / window) * 100))}% (${roundTokens(used)} of ${roundTokens(window)} tokens)`;
  if (window > 0 && noteOf(chat))
    return `a fresh session starts from the note below (window ${roundTokens(window)} tokens)`;
  return "not measured yet";
}

function savedWhen({ contextNoteAt }: ChatRecord): string {
  const at = new Date(contextNoteAt).getTime();
  if (!(at > 0)) return "";
  return `updated ${regionTime(at, { month: "short", day: "numeric", hour: "numeric", minute: "2-digit" })}, `;
}

function coverage({ messages }: ChatRecord, through: number): string {
  const covered = userTurns(messages.slice(0, through));
  return covered > 0 ? `covers your first ${covered} of ${userTurns(messages)} messages` : "your own notes";
}

function whatFollows({ messages }: ChatRecord, through: number): string {
  const after = userTurns(messages.slice(through));
  if (after === 0) return "The agent reads this summary first, then your next message.";
  return `The agent reads this summary first, then your last ${after} ${after === 1 ? "message" : "messages"} and the answers to them, word for word.`;
}

function withoutNote(chat: ChatRecord): string[] {
  const percent = Math.round((compactAtTokens(chat) / contextWindowOf(chat)) * 100);
  if (!percent)
    return ["The agent's context is small. Its own program sums the conversation up whenever that is full."];
  return [
    "No summary yet. The agent still has the whole conversation.",
    `When the context is ${percent}% full, Tamsel writes a summary here in the background,
and the agent continues from it. You can keep working while it does, or press
Compact now in the Context popover to do it sooner.`,
  ];
}

/** Counts the user's own messages, without the reports that the app sends in the user's role. */
function userTurns(messages: ChatRecord["messages"]): number {
  return messages.filter((message) => message.role === "user" && !isReport(message)).length;
}
