/** Asks the app's browser for this chat. It is part of both commands, so keep its imports few. */
import { askAsChat, type CallResult } from "../../base/socket-client.ts";
import { fieldsOf, textOf } from "../../rules/loose-json.ts";
import { CALL_LIMIT_MS, MAX_REPLY_CHARS } from "./limits.ts";

export interface Reply {
  ok: boolean;
  text: string;
  /** A JPEG in base 64; empty without one. */
  image: string;
}

const NOT_HERE =
  "The Tamsel preview browser is not available here. It only works in a chat run by the Tamsel app.";

/** Every failure is a reply too, in words for the agent. */
export async function askBrowser(request: object): Promise<Reply> {
  const { TAMSEL_BROWSER_SOCK, TAMSEL_BROWSER_CHAT } = process.env;
  if (!TAMSEL_BROWSER_SOCK || !TAMSEL_BROWSER_CHAT) return { ok: false, text: NOT_HERE, image: "" };
  const asked = await askAsChat("TAMSEL_BROWSER", request, {
    timeoutMs: CALL_LIMIT_MS,
    maxAnswerChars: MAX_REPLY_CHARS,
  });
  if (!asked.ok) return { ok: false, text: sentenceFor(asked), image: "" };
  const { ok, text, image } = fieldsOf(asked.answer);
  return { ok: ok === true, text: textOf(text), image: textOf(image) };
}

function sentenceFor(failure: CallResult & { ok: false }): string {
  switch (failure.problem) {
    case "unreachable":
      return `The Tamsel app could not be reached (${failure.code}). Is it still running?`;
    case "timeout":
      return "The Tamsel app did not answer within 2 minutes.";
    case "too-large":
      return "The reply from the Tamsel app was too large.";
    case "not-json":
      return "The Tamsel app sent a reply that could not be read.";
    case "no-answer":
      return "The Tamsel app closed the connection without an answer.";
  }
}
