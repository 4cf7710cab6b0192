/** The context note: where one ends, what its writer is asked, and what counts as one. */

import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { looksSignedOut } from "../../common/rules/clis/agent-signed-out.ts";
import { handoverTranscript, type ReadPaste, wordsWithPastes } from "../chats/index.ts";
import { CHEAP_MODEL } from "../clis/index.ts";
import { isQuotaError } from "../turns/index.ts";

/** The latest exchanges stay out of the note, and reach the fresh thread word for word. */
const KEEP_EXCHANGES = 2;
const VERBATIM_CHARS = 16_000;
/** The most that one run of a writer reads. */
export const READ_CHARS = 160_000;
export const MAX_NOTE_CHARS = 12_000;

const HEADINGS = [
  "Goal",
  "User's rules and preferences",
  "Decisions",
  "Changes made",
  "Key facts",
  "Tried and did not work",
  "Open and next",
];

const OPENING =
  "You keep the working notes for a long conversation between a user and a coding agent. A fresh session with no memory of the conversation will continue from these notes plus the last few messages, which it will see word for word.";

const RULES = `Rules:
- Under "User's rules and preferences", copy every instruction the user gave about how to work, word for word. Never reword one, and never drop one that still applies.
- Keep exact file paths, names, commands, numbers, ids and error messages.
- When a later decision replaced an earlier one, keep only the later one.
- Drop the story of how things were found, greetings, and finished work that no longer matters.
- Aim for 300 to 900 words.
- Apart from the copied instructions, use no em dashes or en dashes. Use a period, a comma, a colon or parentheses instead.
- Write from the text above alone. Do not run any tools.
- No preamble and no sign-off. Start with the first heading.`;

/** The conversation as a fresh thread is told it. */
export function transcriptOf({ agentName, messages }: ChatRecord, budget: number, from: number) {
  return handoverTranscript({ agentName, messages: messages.slice(from) }, budget);
}

/** The conversation as the note's writer reads it: with its pasted texts, since the writer opens no files. */
export function readTranscript(
  { agentName, messages }: ChatRecord,
  readPaste: ReadPaste,
  [from, to]: [from: number, to: number],
): string {
  const chat = { agentName, messages: messages.slice(from, to) };
  return handoverTranscript(chat, READ_CHARS, (row, maxChars) => wordsWithPastes(row, readPaste, maxChars))
    .text;
}

/** The index of the first message that a new note leaves out. */
export function cutPoint(chat: ChatRecord, from: number): number {
  const asked = chat.messages.flatMap(({ role }, at) => (role === "user" && at > from ? at : []));
  const kept = asked.slice(-KEEP_EXCHANGES).find((at) => transcriptOf(chat, VERBATIM_CHARS, at).complete);
  return kept ?? Math.max(from, chat.messages.length);
}

/** How far one run of a writer reads without leaving anything out. */
export function readableEnd(chat: ChatRecord, readPaste: ReadPaste, from: number, upTo: number): number {
  let room = READ_CHARS;
  for (let at = from; at < upTo; at++) {
    room -= readTranscript(chat, readPaste, [at, at + 1]).length + 2;
    if (room < 0) return Math.max(at, from + 1);
  }
  return upTo;
}

export function notePrompt(previous: string, transcript: string): string {
  const conversation = `<transcript>\n${transcript}\n</transcript>`;
  const material = previous
    ? [
        "Here are the notes so far:",
        `<notes>\n${previous}\n</notes>`,
        "Here is what happened since they were written:",
        conversation,
        "Write the complete, updated notes. Keep everything from the notes so far that still holds, and replace anything that has since changed.",
      ]
    : ["Here is the conversation:", conversation, "Write the notes."];
  return [
    OPENING,
    ...material,
    "Use these headings in this order, and leave out any that has nothing real under it:",
    HEADINGS.map((heading) => `## ${heading}`).join("\n"),
    RULES,
  ].join("\n\n");
}

/**
 * Empty for an answer that is no note. A CLI without a login or a quota says so in plain text. A note about such an
 * error has its headings, by which it is told apart.
 */
export function acceptNote(answer: string): string {
  const text = answer.trim();
  const hasHeading = HEADINGS.some((heading) => text.includes(`## ${heading}`));
  if (!hasHeading && (looksSignedOut(text) || isQuotaError(text))) return "";
  if (text.length <= MAX_NOTE_CHARS) return text;
  return `${text.slice(0, MAX_NOTE_CHARS)}\n\n[Cut here. The note ran past what a handover is for.]`;
}

/** `own` is the cheap model of the chat's CLI. */
export function writerChoices(own: string): string[] {
  const others = Object.entries(CHEAP_MODEL).map(([cli, model]) => `${cli}:${model}`);
  return [...new Set([own, ...others])].filter(Boolean);
}

export function editedNoteText(note: string): string {
  const opening =
    "The user edited your working notes for this conversation. They replace any earlier notes, and win over anything earlier in the conversation that disagrees with them. Here they are now:";
  return `${opening}\n\n${note}\n\n---\n\nNow:\n`;
}
