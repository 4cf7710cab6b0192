/** How each CLI shows that its main agent passes something on to a helper. */
import type { AgentCli } from "../../../common/contract/records/clis.ts";
import { type Fields, fieldsOf, listOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";

export interface MessageResult {
  callId: string;
  failed: boolean;
  output: unknown;
}

/** What a reader tells of one chat's main agent. */
export interface RelayEvents {
  call(callId: string, tool: string, input: Fields): void;
  result(result: MessageResult): void;
  /** Codex says only that its main agent has reached a helper, and not with which words. */
  reached(taskId: string, callId: string): void;
  /** Codex: a helper that had finished works again. */
  roused(taskId: string, turnId: string): void;
}

const CODEX_MESSAGES: readonly unknown[] = ["sendInput", "sendMessage", "followupTask"];

type RelayReader = (record: Fields, events: RelayEvents, sessionId: string) => void;

export const RELAY_READERS: Partial<Record<AgentCli, RelayReader>> = {
  claude(record, events) {
    // A record with a parent is a helper's own, and only the main agent's count here.
    if (record.parent_tool_use_id) return;
    for (const block of recordsOf(fieldsOf(record.message).content)) {
      if (record.type === "assistant" && block.type === "tool_use")
        events.call(textOf(block.id), textOf(block.name), fieldsOf(block.input));
      if (record.type !== "user" || block.type !== "tool_result") continue;
      const { success, ok } = fieldsOf(record.tool_use_result);
      const failed = block.is_error === true || success === false || ok === false;
      events.result({ callId: textOf(block.tool_use_id), failed, output: block.content });
    }
  },

  codex({ method, params: given }, events) {
    const { threadId, turn, item } = fieldsOf(given);
    const { type, kind, agentThreadId, id, tool, prompt, receiverThreadIds, status } = fieldsOf(item);
    if (method === "turn/started") events.roused(textOf(threadId), textOf(fieldsOf(turn).id));
    if (method === "item/completed" && type === "collabAgentToolCall" && CODEX_MESSAGES.includes(tool)) {
      const callId = textOf(id);
      events.call(callId, "send_message", { to: listOf(receiverThreadIds)[0], message: prompt });
      events.result({ callId, failed: status !== "completed", output: status });
    }
    const isReached = type === "subAgentActivity" && kind === "interacted" && agentThreadId !== threadId;
    if (method === "item/completed" && isReached) events.reached(textOf(agentThreadId), textOf(id));
  },

  grok({ method, params: given }, events, ownSession) {
    const { sessionId, update: about } = fieldsOf(given);
    const update = fieldsOf(about);
    const callId = textOf(update.toolCallId);
    if (method !== "session/update" || sessionId !== ownSession || !callId) return;
    if (update.sessionUpdate === "tool_call")
      events.call(callId, textOf(update.toolName || update.title), fieldsOf(update.rawInput));
    if (update.status !== "completed" && update.status !== "failed") return;
    const failed = update.status === "failed" || fieldsOf(update.rawOutput).success === false;
    events.result({ callId, failed, output: update.rawOutput ?? update.content });
  },

  agy({ event, step_update }, events, ownConversation) {
    const step = fieldsOf(step_update);
    const conversation = textOf(step.conversation_id);
    const info = fieldsOf(step.tool_info);
    const tool = textOf(step.tool_name || info.name);
    if (event !== "step_update" || tool !== "send_message") return;
    if (conversation && ownConversation && conversation !== ownConversation) return;
    const callId = `${conversation}-${textOf(step.step_index)}`;
    if (step.state === "ACTIVE") events.call(callId, tool, fieldsOf(info.parameters));
    if (!/^(DONE|ERROR|CANCELL?ED)$/.test(textOf(step.state))) return;
    const output = textOf(info.output);
    const failed = step.state !== "DONE" || !/^message sent/i.test(output);
    events.result({ callId, failed, output });
  },
};
