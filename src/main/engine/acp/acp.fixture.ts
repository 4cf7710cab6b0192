/** What the tests say in the name of a puppet that speaks the Agent Client Protocol. */
import { setImmediate } from "node:timers/promises";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Puppet } from "../engine.fixture.ts";

export const ACP_CHOICES = {
  grok: "grok:grok-4.7",
  kimi: "kimi:k3",
  opencode: "opencode:a/m",
  cursor: "cursor:auto",
};

const picker = (id: string, ...values: string[]) => ({ id, options: values.map((value) => ({ value })) });

/** A session that suits each of the four. */
export const SESSION = {
  sessionId: "s1",
  configOptions: [
    picker("model", "default", "kimi-code/k3"),
    picker("mode", "build", "plan"),
    picker("thinking"),
  ],
  modes: { availableModes: ["default", "plan", "yolo"].map((id) => ({ id })) },
};

export const acp = {
  update: (update: object, sessionId = "s1") => ({ method: "session/update", params: { sessionId, update } }),
  text: (text: string, sessionId?: string) =>
    acp.update({ sessionUpdate: "agent_message_chunk", content: { text } }, sessionId),
  /** News of the call that `asks` asks about. */
  runs: (command: string, workdir?: string) =>
    acp.update({ sessionUpdate: "tool_call_update", toolCallId: "c1", rawInput: { command, workdir } }),
  grok: (update: object) => ({ method: "_x.ai/session_notification", params: { sessionId: "s1", update } }),
  asks: (
    id: unknown,
    toolCall: object = { toolCallId: "c1", rawInput: { command: "rm -r build" } },
    more: string[] = [],
  ) => ({
    id,
    method: "session/request_permission",
    params: {
      toolCall,
      options: [...more, "allow_always", "allow_once", "reject_once"].map((kind) => ({
        kind,
        optionId: kind,
      })),
    },
  }),
};

/** The app's newest request. */
export function lastRequest(puppet: Puppet): Fields {
  return puppet.heard.findLast(({ id, method }) => id && method) ?? {};
}

/** The option that the app chose for a request, or else the outcome that it named. */
export function repliesTo(puppet: Puppet, id: unknown): unknown[] {
  return puppet.heard
    .filter((record) => record.id === id && !record.method)
    .map(({ result }) => fieldsOf(fieldsOf(result).outcome))
    .map(({ optionId, outcome }) => optionId ?? outcome);
}

/** Whether the app started it only for a short answer: Cursor's help, or OpenCode's settings. */
export function isQuestioned({ launch }: Puppet): boolean {
  return launch.args[0] === "--help" || launch.args[0] === "debug";
}

export function answerQuestion(puppet: Puppet): void {
  puppet.stdout.emit("data", "Start the Cursor Agent\n");
  puppet.close(0);
}

/** Agrees to all that comes before a request of this method, and returns the process that was sent it. */
export async function serveUntil(puppets: Puppet[], method = "session/prompt", session: object = SESSION) {
  for (let left = 20; left > 0; left--) {
    const puppet = puppets.at(-1)!;
    const request = lastRequest(puppet);
    if (request.method === method) return puppet;
    const opens = /^session\/(new|resume|load)$/.test(String(request.method));
    if (isQuestioned(puppet)) answerQuestion(puppet);
    else puppet.print({ id: request.id, result: opens ? session : {} });
    await setImmediate();
  }
  throw new Error(`It was never sent ${method}.`);
}

/** A text is a refusal in these words. */
export async function answerLast(puppet: Puppet, answer: object | string = { stopReason: "end_turn" }) {
  const outcome = typeof answer === "string" ? { error: { message: answer } } : { result: answer };
  puppet.print({ id: lastRequest(puppet).id, ...outcome });
  await setImmediate();
}
