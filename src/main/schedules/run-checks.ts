/**
 * Checks whether a run that the app sends by itself is still wanted: before its message is saved, and again
 * when its agent is about to begin, which may be minutes later. The check belongs to the very request object
 * that `guard` returns, and a copy of that is sent unchecked. In such a turn an agent can schedule nothing,
 * so that no run can set up another.
 */

import type { ChatSendRequest } from "../../common/contract/records/chat.ts";
import { sentenceOf } from "../../common/rules/plain-error.ts";
import type { Turn, TurnHooks } from "../turns/index.ts";

/** Throws or rejects once the run is no longer wanted. */
type RunCheck = () => unknown;

const NOT_CHECKED = "This run could not be checked.";

export function createRunChecks() {
  const checks = new WeakMap<ChatSendRequest, RunCheck>();

  return {
    /** The request with which the run is sent. */
    guard(request: ChatSendRequest, check: RunCheck): ChatSendRequest {
      checks.set(request, check);
      return request;
    },
    hooksFor({ request }: Turn): TurnHooks {
      const check = checks.get(request);
      if (!check) return {};
      const problem = async () => {
        try {
          await check();
          return "";
        } catch (error) {
          return sentenceOf(error, NOT_CHECKED);
        }
      };
      return {
        async intercept() {
          const error = await problem();
          return error ? { ok: false, refused: true, error } : undefined;
        },
        beforeSend: () => ({ objection: problem }),
      };
    },
  };
}

export type RunChecks = ReturnType<typeof createRunChecks>;
