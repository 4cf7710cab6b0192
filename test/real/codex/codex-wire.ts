/** The model service that Codex talks to. */
import { randomUUID } from "node:crypto";
import { type Fields, recordsOf, textOf } from "../../../src/common/rules/loose-json.ts";
import type { Refusal } from "../../../stand-ins/agent-cli/script.ts";
import type { Exchange, Part, Received, Wire } from "../model-server.ts";

/** Every request has the same usage, so that equal turns must cost the same. */
export const USAGE = {
  input_tokens: 2500,
  input_tokens_details: { cached_tokens: 2000 },
  output_tokens: 50,
  total_tokens: 2550,
};

const REFUSALS: Record<Refusal, [status: number, error: object]> = {
  overloaded: [503, { code: "server_is_overloaded", message: "Overloaded" }],
  "too-many-requests": [429, { type: "rate_limit_error", message: "Slow down." }],
  "bad-key": [401, { code: "invalid_api_key", message: "Incorrect API key provided: made-up." }],
  "usage-limit": [
    429,
    {
      type: "usage_limit_reached",
      message: "The usage limit has been reached",
      resets_at: Math.round(Date.now() / 1000) + 3600,
    },
  ],
};

export const CODEX_WIRE: Wire = {
  read: (body) => ({
    body,
    model: textOf(body.model),
    system: textOf(body.instructions),
    tools: recordsOf(body.tools).map((tool) => textOf(tool.name ?? tool.type)),
    messages: messagesIn(recordsOf(body.input)),
  }),

  answer,

  refuse(refusal, response) {
    const [status, error] = REFUSALS[refusal];
    response.writeHead(status, { "content-type": "application/json" });
    response.end(JSON.stringify({ error }));
  },
};

async function answer(parts: Part[], { response, released }: Exchange): Promise<void> {
  const send = (type: string, fields: object) =>
    response.write(`data: ${JSON.stringify({ type: `response.${type}`, ...fields })}\n\n`);
  const id = `resp_${randomUUID()}`;
  response.writeHead(200, {
    "content-type": "text/event-stream",
    "x-codex-primary-used-percent": "12.5",
    "x-codex-primary-window-minutes": "300",
    "x-codex-primary-reset-at": String(Math.round(Date.now() / 1000) + 3600),
  });
  send("created", { response: { id } });

  for (const part of parts) {
    // These two are not tools: with them the service breaks its answer off.
    if ("tool" in part && part.tool === "dropped") return void response.destroy();
    if ("tool" in part && part.tool === "failed") {
      send("failed", { response: { id, error: part.input } });
      return void response.end();
    }
    const item = { id: `item_${randomUUID()}`, ...itemFor(part) };
    if ("say" in part) {
      send("output_item.added", { item: { ...item, content: [] } });
      for (const delta of part.say.match(/\s*\S+/g) ?? []) send("output_text.delta", { delta });
      if (part.until) await released(part.until);
    }
    send("output_item.done", { item });
  }
  send("completed", { response: { id, usage: USAGE } });
  response.end();
}

function itemFor(part: Part): object {
  const call_id = `call_${randomUUID()}`;
  const call = (name: string, input: object) => {
    const [, namespace, tool] = name.match(/^(?:(.+)\.)?(.+)$/) ?? [];
    return { type: "function_call", call_id, namespace, name: tool, arguments: JSON.stringify(input) };
  };
  const patch = (...lines: string[]) => ({
    type: "custom_tool_call",
    call_id,
    name: "apply_patch",
    input: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
  });
  const marked = (sign: string, text: string) => text.replace(/\n$/, "").replaceAll(/^/gm, sign);

  if ("say" in part)
    return { type: "message", role: "assistant", content: [{ type: "output_text", text: part.say }] };
  if ("think" in part) return { type: "reasoning", summary: [{ type: "summary_text", text: part.think }] };
  if ("run" in part) return call("exec_command", { cmd: part.run, yield_time_ms: 30_000 });
  if ("write" in part) return patch(`*** Add File: ${part.write}`, marked("+", part.content));
  if ("edit" in part)
    return patch(`*** Update File: ${part.edit}`, "@@", marked("-", part.old), marked("+", part.new));
  if ("helper" in part) return call("multi_agent_v1.spawn_agent", { message: part.helper });
  if ("tell" in part) return call("multi_agent_v1.send_input", { target: part.tell, message: part.message });
  // The service itself searches, within its one reply.
  if (part.tool === "web_search") return { type: "web_search_call", status: "completed", action: part.input };
  // The tools of MCP servers can be called only once they have been searched for.
  if (part.tool === "tool_search")
    return { type: "tool_search_call", call_id, execution: "client", arguments: part.input };
  return call(part.tool, part.input);
}

/** The service has several items for one reply of the model. Here they are one message. */
function messagesIn(items: Fields[]): Received["messages"] {
  const messages: Received["messages"] = [];
  for (const item of items) {
    // Messages between subagents and their agent have no role.
    const fromOthers = item.type === "agent_message" || textOf(item.type).endsWith("_output");
    const byModel = item.role ? item.role === "assistant" : !fromOthers;
    const text = wordsIn(item.content ?? item.output);
    const last = messages.at(-1);
    if (byModel && last?.byModel) last.text += text;
    else messages.push({ byModel, text });
  }
  return messages;
}

function wordsIn(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsOf(content)
    .map((part) => textOf(part.text ?? part.encrypted_content))
    .join("\n");
}
