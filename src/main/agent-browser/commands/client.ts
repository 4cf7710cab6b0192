/** Sends this chat's requests to the app's browser. Both commands contain this file: keep its imports few. */

import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { askAsChat, sentenceFor } from "../../base/sockets/socket-client.ts";
import { CALL_LIMIT_MS, MAX_REPLY_CHARS } from "./limits.ts";

export interface Reply {
  ok: boolean;
  text: string;
  /** A JPEG in base 64; empty without one. */
  image: string;
  /** The path of the picture, for a request with `toFile`. Then `image` is empty. */
  file: string;
}

const NOT_HERE =
  "The Tamsel preview browser is not available here. It only works in a chat run by the Tamsel app.";

const TOO_SLOW = "The Tamsel app did not answer within 2 minutes.";

const failure = (text: string): Reply => ({ ok: false, text, image: "", file: "" });

/** Every failure is a reply too, in words for the agent. */
export async function askBrowser(request: object): Promise<Reply> {
  const { TAMSEL_BROWSER_SOCK, TAMSEL_BROWSER_CHAT } = process.env;
  if (!TAMSEL_BROWSER_SOCK || !TAMSEL_BROWSER_CHAT) return failure(NOT_HERE);
  const asked = await askAsChat("TAMSEL_BROWSER", request, {
    timeoutMs: CALL_LIMIT_MS,
    maxAnswerChars: MAX_REPLY_CHARS,
  });
  if (!asked.ok) return failure(sentenceFor(asked, TOO_SLOW));
  const { ok, text, image, file } = fieldsOf(asked.answer);
  return { ok: ok === true, text: textOf(text), image: textOf(image), file: textOf(file) };
}
