/** Reads a chat of megabytes without holding up the main process. */
import { setImmediate } from "node:timers/promises";
import { fieldsOf, isFields, listOf, parseJson, withinDepth } from "../../../common/rules/loose-json.ts";

/** How much is parsed at once. Longer texts take more time, because each gets memory of its own. */
const PIECE_BYTES = 64 * 1024;
/** How much is parsed, in a few milliseconds, before other work gets its turn. */
const STRETCH_BYTES = 256 * 1024;

const LIST = '"messages":[';
/** Within a text the quotes would be escaped, so only a message begins like this. */
const NEXT_MESSAGE = ',{"id":"m-';
const [OPENING, CLOSING] = Buffer.from("[]");

/** Parses a chat's file piece by piece, and lets other work go on in between. */
export async function parseLongChat(file: Buffer): Promise<unknown> {
  const start = file.indexOf(LIST) + LIST.length - 1;
  const messages: unknown[] = [];
  let from = start;
  let rested = start;
  for (;;) {
    const end = file.indexOf(NEXT_MESSAGE, from + PIECE_BYTES);
    const piece = end < 0 ? undefined : listBetween(file, from, end);
    // There is no next message, or it lies behind the list, among those that were taken out of the chat. A
    // piece that ends there can't be parsed.
    if (!piece) break;
    for (const message of listOf(piece)) messages.push(message);
    from = end;
    if (from - rested < STRETCH_BYTES) continue;
    await setImmediate();
    rested = from;
  }
  if (messages.length === 0) return read(file.toString());

  const chat = read(`${file.toString("utf8", 0, start)}[]}`);
  const rest = fieldsOf(read(`{${LIST}${file.toString("utf8", from + 1)}`));
  if (!isFields(chat) || !Array.isArray(rest.messages)) return read(file.toString());
  return { ...chat, ...rest, messages: [...messages, ...rest.messages] };
}

/**
 * Parses the messages between two commas. For a moment, brackets take the place of these commas in the file's
 * own text, which saves a copy of it.
 */
function listBetween(file: Buffer, from: number, end: number): unknown {
  const commas = [file[from]!, file[end]!] as const;
  [file[from], file[end]] = [OPENING!, CLOSING!];
  const list = read(file.toString("utf8", from, end + 1));
  [file[from], file[end]] = commas;
  return list;
}

const read = (text: string) => withinDepth(parseJson(text));
