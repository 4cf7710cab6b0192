/** A model service with chat completions, as OpenCode talks to one. */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { fieldsOf, recordsOf, textOf } from "../../../src/common/rules/loose-json.ts";
import type { Refusal } from "../../../stand-ins/agent-cli/script.ts";
import type { Exchange, Part, Wire } from "../model-server.ts";

/** Every request has the same usage, so that equal turns must cost the same. */
export const USAGE = {
  prompt_tokens: 2100,
  prompt_tokens_details: { cached_tokens: 2000 },
  completion_tokens: 50,
  completion_tokens_details: { reasoning_tokens: 20 },
};

const REFUSALS: Record<Refusal, [status: number, code: string, message: string]> = {
  overloaded: [529, "overloaded_error", "Overloaded"],
  "too-many-requests": [429, "rate_limit_exceeded", "Too many requests"],
  "bad-key": [401, "invalid_api_key", "Incorrect API key provided."],
  "usage-limit": [402, "insufficient_quota", "Usage limit reached, resets 3am."],
};

/**
 * OpenCode has every new session named. That request quotes the user's message, and its cue must not count.
 */
const TITLE_REQUEST = /^You are a title generator/;

export const OPENCODE_WIRE: Wire = {
  read(body) {
    const all = recordsOf(body.messages).map(({ role, content }) => ({ role, text: wordsIn(content) }));
    const system = all.flatMap(({ role, text }) => (role === "system" ? text : [])).join("\n");
    const conversation = TITLE_REQUEST.test(system) ? [] : all.filter(({ role }) => role !== "system");
    return {
      body,
      model: textOf(body.model),
      system,
      tools: recordsOf(body.tools).map((tool) => textOf(fieldsOf(tool.function).name)),
      messages: conversation.map(({ role, text }) => ({ byModel: role === "assistant", text })),
    };
  },

  answer,

  refuse(refusal, response) {
    const [status, code, message] = REFUSALS[refusal];
    response.writeHead(status, { "content-type": "application/json", "retry-after-ms": 10 });
    response.end(JSON.stringify({ error: { code, message } }));
  },
};

async function answer(parts: Part[], { response, folder, released }: Exchange): Promise<void> {
  const id = randomUUID();
  const send = (delta: object, finish_reason: string | null = null, more = {}) =>
    response.write(
      `data: ${JSON.stringify({ id, choices: [{ index: 0, delta, finish_reason }], ...more })}\n\n`,
    );
  let calls = 0;
  response.writeHead(200, { "content-type": "text/event-stream" });
  for (const part of parts) {
    if ("say" in part) {
      for (const content of part.say.match(/\s*\S+/g) ?? []) send({ content });
      if (part.until) await released(part.until);
    } else if ("think" in part) {
      send({ reasoning_content: part.think });
    } else {
      const [name, input] = toolCall(part, folder);
      const call = { id: `call_${randomUUID()}`, type: "function", index: calls++ };
      send({ tool_calls: [{ ...call, function: { name, arguments: JSON.stringify(input) } }] });
    }
  }
  const fills = parts.some((part) => "say" in part && part.fills);
  send({}, calls > 0 ? "tool_calls" : "stop", {
    usage: { ...USAGE, ...(fills && { prompt_tokens: 100_000 }) },
  });
  response.end("data: [DONE]\n\n");
}

function toolCall(
  part: Exclude<Part, { say: string } | { think: string }>,
  folder: string,
): [string, object] {
  if ("tool" in part) return [part.tool, part.input];
  if ("run" in part) return ["bash", { command: part.run, description: "Run" }];
  if ("write" in part) return ["write", { filePath: resolve(folder, part.write), content: part.content }];
  if ("edit" in part)
    return ["edit", { filePath: resolve(folder, part.edit), oldString: part.old, newString: part.new }];
  if ("tell" in part) throw new Error("OpenCode can't write to a subagent.");
  return ["task", { description: "A helper", prompt: part.helper, subagent_type: "general" }];
}

function wordsIn(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsOf(content)
    .map((part) => textOf(part.text))
    .join("\n");
}
