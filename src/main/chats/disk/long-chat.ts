/** Reads a chat of megabytes without holding up the main process. */
import { setImmediate } from "node:timers/promises";
import { fieldsOf, listOf, parseJson, withinDepth } from "../../../common/rules/loose-json.ts";

/** Read in a few milliseconds. */
const PIECE_BYTES = 256 * 1024;

const LIST = '"messages":[';
/** Within a text the quotes would be escaped, so only a message begins like this. */
const NEXT_MESSAGE = ',{"id":"m-';

/** What a chat's file holds. Others go on between its pieces, and it is never one long text, whose memory takes time. */
export async function parseLongChat(file: Buffer): Promise<unknown> {
  const read = (before: string, from: number, to: number, after = "") =>
    withinDepth(parseJson(before + file.toString("utf8", from, to) + after));
  if (file.length < 2 * PIECE_BYTES) return read("", 0, file.length);

  const start = file.indexOf(LIST) + LIST.length;
  const messages: unknown[] = [];
  let from = start;
  for (;;) {
    const end = file.indexOf(NEXT_MESSAGE, from + PIECE_BYTES);
    const piece = end < 0 ? undefined : read("[", from, end, "]");
    // Messages that were taken out of a chat are kept behind the others, and a piece can't reach into those.
    if (!piece) break;
    for (const message of listOf(piece)) messages.push(message);
    from = end + 1;
    await setImmediate();
  }
  const chat = read("", 0, start, "]}");
  const rest = fieldsOf(read(`{${LIST}`, from, file.length));
  if (!chat || !Array.isArray(rest.messages)) return read("", 0, file.length);
  return { ...fieldsOf(chat), ...rest, messages: [...messages, ...rest.messages] };
}
