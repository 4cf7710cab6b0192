import type { Answer } from "../../common/contract/answers.ts";
import type { ConnectorAction, ConnectorActions } from "../../common/contract/connectors.ts";
import { answerOf } from "./main-answers.ts";

/** Asks for an operation on connectors. A call that throws is answered as a refusal. */
export function askConnectors<Action extends ConnectorAction>(
  ...call: [action: Action, ...payload: Parameters<ConnectorActions[Action]>]
): Promise<Answer<ReturnType<ConnectorActions[Action]>>> {
  const request = window.zpConnectors.request as (...sent: unknown[]) => Promise<never>;
  return answerOf(request(...call));
}
