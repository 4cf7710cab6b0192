import type { Refusal } from "../../common/contract/answers.ts";

/** A call to the main process that fails outright reads as one that was refused. */
export function answerOf<Reply>(call: Promise<Reply>): Promise<Reply | Refusal> {
  return call.catch((error: unknown) => ({ ok: false, error: error instanceof Error ? error.message : "" }));
}
