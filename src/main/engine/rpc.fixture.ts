/** What the tests say in the name of a puppet that plays Codex, Muse or agy. */
import { setImmediate } from "node:timers/promises";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import type { Puppet } from "./engine.fixture.ts";

/** What each request is answered with when all is well. Any other gets an empty result. */
export const RESULTS: Record<string, object> = {
  "thread/start": { thread: { id: "s1" } },
  "thread/resume": { thread: { id: "s1" } },
  "session/start": { session: { sessionId: "s1", modelId: "m" } },
  "session/resume": { session: { sessionId: "s1", modelId: "m", approvalMode: { mode: "allowAll" } } },
  "turn/start": { turn: { id: "t1" }, turnId: "t1" },
};

const inTurn = (method: string, params: object) => ({
  method,
  params: { threadId: "s1", turnId: "t1", ...params },
});

export const codex = {
  inTurn,
  started: inTurn("turn/started", { turnId: undefined, turn: { id: "t1" } }),
  item: (item: object, more: object = {}) => inTurn("item/completed", { item, ...more }),
  completed: (status = "completed", more: object = {}) =>
    inTurn("turn/completed", { turnId: undefined, turn: { id: "t1", status, ...more } }),
  asks: (id: unknown) => ({
    id,
    ...inTurn("item/commandExecution/requestApproval", { command: "rm -r build" }),
  }),
};

export const muse = {
  tells: (method: string, params: object) => ({ method, params: { sessionId: "s1", ...params } }),
  completed: (terminal = "completed", more: object = {}) =>
    muse.tells("turn/completed", { turnId: "t1", terminal, ...more }),
  /** Muse sends every approval as a request and as a notification. */
  asks(approvalId: string, more: object = {}) {
    const availableChoices = [
      { choiceId: "yes", decision: "approved" },
      { choiceId: "no", decision: "denied" },
    ];
    const params = { approvalId, currentRequirementId: "r", toolName: "bash", availableChoices, ...more };
    return [
      { id: approvalId, ...muse.tells("approval/request", params) },
      muse.tells("approval/requested", params),
    ];
  },
};

export const agy = {
  init: { event: "init", conversation_id: "s1" },
  step: (step_update: object) => ({ event: "step_update", step_update }),
  result: (more: object = {}) => ({ event: "result", result: { status: "SUCCESS", ...more } }),
};

/** The parameters of all that the app sent by this method. */
export function sentAs(puppet: Puppet, method: string): Fields[] {
  return puppet.heard.filter((record) => record.method === method).map(({ params }) => fieldsOf(params));
}

/** Answers the app's newest request of this method. A text is a refusal in these words. */
export async function reply(puppet: Puppet, method: string, answer: object | string = RESULTS[method] ?? {}) {
  const { id } = puppet.heard.findLast((record) => record.method === method) ?? {};
  if (id === undefined) throw new Error(`It was never sent ${method}.`);
  puppet.print({ id, ...(typeof answer === "string" ? { error: { message: answer } } : { result: answer }) });
  await setImmediate();
}

/** Agrees to all that comes before a request of this method. */
export async function agreeUntil(puppet: Puppet, method = "turn/start"): Promise<void> {
  for (let left = 10; left > 0; left--) {
    const newest = String(puppet.heard.findLast(({ id, method }) => id && method)?.method);
    if (newest === method) return;
    await reply(puppet, newest);
  }
  throw new Error(`It was never sent ${method}.`);
}
