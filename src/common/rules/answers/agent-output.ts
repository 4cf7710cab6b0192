/**
 * The clean-up of what agents write: no directives meant for another program's screen, no list markers left alone on
 * a line. Code stays as written. Saved answers and half-streamed words follow the same rules.
 */
import { fenceAfter } from "./code-fences.ts";
import { BEGINNING_OF_PREFIX, DIRECTIVE_PREFIX, withoutDirectives } from "./directive-reader.ts";

const LONE_MARKER = /(?:^|\n)[^\S\n]*(?:[-*+]|\d+[.)])[^\S\n]*(?:\n|$)/;

const NUMBERED = /^\s*(\d+)[.)](?:\s|$)/;

interface Spoken {
  role?: unknown;
  text?: unknown;
}

interface Conversation {
  messages?: readonly Spoken[];
  rewound?: readonly Conversation[];
}

/** `streaming` says that more of the text is on its way. */
export function sanitizeText(value: unknown, options?: { streaming?: boolean }): string {
  const text = String(value || "");
  const streaming = options?.streaming === true;
  if (!needsCleaning(text, streaming)) return text;

  let fence = "";
  const lines = text.split("\n").map((line, index, all) => {
    const wasOpen = fence;
    fence = fenceAfter(fence, line);
    if (wasOpen || fence) return line;
    // Only the last line can still grow. In a finished line, a colon that might begin a directive has to
    // show, or the words would move when they are saved.
    const isArriving = streaming && index === all.length - 1;
    const clean = outsideCodeSpans(line, isArriving);
    if (!LONE_MARKER.test(clean)) return clean;
    const isWords = clean === line && !isArriving && isNumberInText(all, index);
    return isWords ? clean : "";
  });
  const clean = lines.join("\n");
  // A sign or a number alone can be the whole answer.
  const isAnswer = !streaming && !/\S/.test(clean) && !DIRECTIVE_PREFIX.test(text);
  return isAnswer ? text : clean;
}

/** The very same record when there is nothing to clean. The user's own words are never touched. */
export function sanitizeMessage<Message extends Spoken>(message: Message): Message {
  if (message?.role !== "assistant" || typeof message.text !== "string") return message;
  const text = sanitizeText(message.text);
  return text === message.text ? message : { ...message, text };
}

/** The very same record when there is nothing to clean, in its messages or in those that were rewound. */
export function sanitizeChat<Chat extends Conversation | null | undefined>(chat: Chat): Chat {
  if (typeof chat !== "object" || chat === null) return chat;
  const messages = changedList(chat.messages, sanitizeMessage);
  const rewound = changedList(chat.rewound, sanitizeChat);
  if (!messages && !rewound) return chat;
  return { ...chat, ...(messages && { messages }), ...(rewound && { rewound }) };
}

function needsCleaning(text: string, streaming: boolean): boolean {
  if (DIRECTIVE_PREFIX.test(text) || (streaming && BEGINNING_OF_PREFIX.test(text))) return true;
  return LONE_MARKER.test(text);
}

/**
 * A line such as "1024." can be an answer. It is a list's marker only when the line before or after it has a
 * neighbouring number.
 */
function isNumberInText(lines: readonly string[], index: number): boolean {
  const numberOf = (line = "") => Number(NUMBERED.exec(line)?.[1] ?? Number.NaN);
  const neighbour = (step: 1 | -1) => {
    let at = index + step;
    while (lines[at]?.trim() === "") at += step;
    return lines[at];
  };
  const own = numberOf(lines[index]);
  return own >= 0 && [neighbour(-1), neighbour(1)].every((line) => Math.abs(numberOf(line) - own) !== 1);
}

function outsideCodeSpans(line: string, streaming: boolean): string {
  let clean = "";
  let at = 0;
  for (let start = line.indexOf("`"); start >= 0; start = line.indexOf("`", at)) {
    clean += withoutDirectives(line.slice(at, start), false);
    at = start;
    while (line[at] === "`") at++;
    const opener = line.slice(start, at);
    const closer = line.indexOf(opener, at);
    if (closer >= 0) at = closer + opener.length;
    clean += line.slice(start, at);
    if (closer < 0) break;
  }
  return clean + withoutDirectives(line.slice(at), streaming);
}

/** The cleaned list, or null when no entry changed. */
function changedList<Entry>(
  list: readonly Entry[] | undefined,
  clean: (entry: Entry) => Entry,
): Entry[] | null {
  if (!Array.isArray(list)) return null;
  const cleaned = list.map((entry) => clean(entry));
  return cleaned.some((entry, index) => entry !== list[index]) ? cleaned : null;
}
