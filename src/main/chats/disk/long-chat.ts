/** Reads a chat of megabytes without holding up the main process. */
import { setImmediate } from "node:timers/promises";
import { fieldsOf, isFields, listOf, parseJson, withinDepth } from "../../../common/rules/loose-json.ts";

/** A longer text gets memory of its own, which takes more time than to parse it. */
const PIECE_BYTES = 64 * 1024;
/** Read in a few milliseconds. */
const STRETCH_BYTES = 256 * 1024;

const LIST = '"messages":[';
/** Within a text the quotes would be escaped, so only a message begins like this. */
const NEXT_MESSAGE = ',{"id":"m-';
const [OPENING, CLOSING] = Buffer.from("[]");

/** What a chat's file holds. Others go on between its pieces. */
export async function parseLongChat(file: Buffer): Promise<unknown> {
  const start = file.indexOf(LIST) + LIST.length - 1;
  const messages: unknown[] = [];
  let from = start;
  let rested = start;
  for (;;) {
    const end = file.indexOf(NEXT_MESSAGE, from + PIECE_BYTES);
    const piece = end < 0 ? undefined : listBetween(file, from, end);
    // Messages that were taken out of a chat are kept behind the others, and a piece can't reach into those.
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

/** The commas around the messages are their brackets for a moment, which saves a copy of the text. */
function listBetween(file: Buffer, from: number, end: number): unknown {
  const commas = [file[from]!, file[end]!] as const;
  [file[from], file[end]] = [OPENING!, CLOSING!];
  const list = read(file.toString("utf8", from, end + 1));
  [file[from], file[end]] = commas;
  return list;
}

const read = (text: string) => withinDepth(parseJson(text));
