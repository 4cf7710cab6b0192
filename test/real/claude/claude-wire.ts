/** The model service that Claude Code talks to. */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { recordsOf, textOf } from "../../../src/common/rules/loose-json.ts";
import type { Refusal } from "../../../stand-ins/agent-cli/script.ts";
import type { Exchange, Part, Wire } from "../model-server.ts";

/** Every request has the same usage, so that equal turns must cost the same. */
const USAGE = {
  input_tokens: 100,
  cache_creation_input_tokens: 400,
  cache_read_input_tokens: 2000,
  output_tokens: 50,
};

const REFUSALS: Record<Refusal, [status: number, type: string, message: string]> = {
  overloaded: [529, "overloaded_error", "Overloaded"],
  "too-many-requests": [429, "rate_limit_error", "This request would exceed your organization's rate limit."],
  "bad-key": [401, "authentication_error", "invalid x-api-key"],
  "usage-limit": [429, "rate_limit_error", "This request would exceed your account's rate limit."],
};

export const CLAUDE_WIRE: Wire = {
  read: (body) => ({
    body,
    model: textOf(body.model),
    system: wordsIn(body.system),
    tools: recordsOf(body.tools).map((tool) => textOf(tool.name)),
    messages: recordsOf(body.messages).map(({ role, content }) => ({
      byModel: role === "assistant",
      text: wordsIn(content),
    })),
  }),

  answer,

  refuse(refusal, response) {
    const [status, type, message] = REFUSALS[refusal];
    const limit = refusal === "usage-limit" && {
      "anthropic-ratelimit-unified-status": "rejected",
      "anthropic-ratelimit-unified-reset": Math.round(Date.now() / 1000) + 3600,
      "anthropic-ratelimit-unified-representative-claim": "five_hour",
    };
    response.writeHead(status, { "content-type": "application/json", ...limit });
    response.end(JSON.stringify({ type: "error", error: { type, message } }));
  },
};

async function answer(parts: Part[], { request, response, folder, released }: Exchange): Promise<void> {
  const send = (type: string, fields = {}) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
  const calls: string[] = [];
  const message = { id: `msg_${randomUUID()}`, type: "message", role: "assistant", model: request.model };
  response.writeHead(200, { "content-type": "text/event-stream" });
  send("message_start", { message: { ...message, content: [], usage: { ...USAGE, output_tokens: 1 } } });

  for (const [index, part] of parts.entries()) {
    const begin = (content_block: object) => send("content_block_start", { index, content_block });
    const add = (delta: object) => send("content_block_delta", { index, delta });
    if ("say" in part) {
      begin({ type: "text", text: "" });
      for (const text of part.say.match(/\s*\S+/g) ?? []) add({ type: "text_delta", text });
      if (part.until) await released(part.until);
    } else if ("think" in part) {
      begin({ type: "thinking", thinking: "" });
      add({ type: "thinking_delta", thinking: part.think });
      add({ type: "signature_delta", signature: "made-up" });
    } else {
      const [name, input] = toolCall(part, folder);
      const id = `toolu_${randomUUID()}`;
      calls.push(id);
      begin({ type: "tool_use", id, name, input: {} });
      add({ type: "input_json_delta", partial_json: JSON.stringify(input) });
    }
    send("content_block_stop", { index });
  }

  const stop_reason = calls.length > 0 ? "tool_use" : "end_turn";
  const verdicts = request.body.safeguards ? { safeguard_results: harmless(calls) } : {};
  send("message_delta", { delta: { stop_reason, ...verdicts }, usage: USAGE });
  send("message_stop");
  response.end();
}

function toolCall(
  part: Exclude<Part, { say: string } | { think: string }>,
  folder: string,
): [string, object] {
  if ("tool" in part) return [part.tool, part.input];
  if ("run" in part) return ["Bash", { command: part.run }];
  if ("write" in part) return ["Write", { file_path: resolve(folder, part.write), content: part.content }];
  if ("edit" in part)
    return ["Edit", { file_path: resolve(folder, part.edit), old_string: part.old, new_string: part.new }];
  if ("tell" in part) return ["SendMessage", { to: part.tell, message: part.message }];
  const brief = { description: "A helper", prompt: part.helper, subagent_type: "general-purpose" };
  return ["Agent", { ...brief, run_in_background: part.background ?? false }];
}

/**
 * The service's verdict that these calls are harmless. Without it Claude refuses every command, and a Planner
 * would look read-only when it is not.
 */
function harmless(calls: string[]): object[] {
  const tool_uses = Object.fromEntries(
    calls.map((id) => [id, { type: "evaluated", outcome: "not_flagged" }]),
  );
  return [{ type: "dangerous_tool_use", status: { type: "available", tool_uses } }];
}

/** Content is a text or a list of blocks, and the result of a tool holds content again. */
function wordsIn(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsOf(content)
    .map((block) => textOf(block.text) || wordsIn(block.content))
    .join("\n");
}
