import type { Refusal } from "../../common/contract/answers.ts";

/**
 * A call to the main process that throws is answered as a refusal, so callers handle only one kind of
 * failure.
 */
export function answerOf<Reply>(call: Promise<Reply>): Promise<Reply | Refusal> {
  return call.catch((error: unknown) => ({ ok: false, error: error instanceof Error ? error.message : "" }));
}
