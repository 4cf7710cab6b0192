/**
 * An MCP server on standard input and output, for the scripts that an agent CLI starts as servers. The official library
 * would cost each start some 150 ms, and such a server only lists tools and calls them.
 */
import { createInterface } from "node:readline";
import { type Fields, fieldsOf, parseJson, textOf } from "../rules/loose-json.ts";

/** The newest comes first, for a client that asks for one that isn't here. */
const VERSIONS = ["2025-11-25", "2025-06-18", "2025-03-26", "2024-11-05"];
const UNKNOWN_METHOD = -32601;

export interface McpTools {
  /** What the CLI is told that it talks to. */
  name: string;
  /** For the model, on how to use the tools. */
  instructions?: string;
  /** Asked once, at the start. Never rejects. */
  list(): Promise<unknown[]>;
  /** Answers MCP's own result. A sentence that it throws is the tool's failure, which the agent reads. */
  call(tool: string, args: Fields): Promise<object>;
}

/** Serves until the CLI closes the input. */
export async function serveMcp({ name, instructions, list, call }: McpTools): Promise<void> {
  const tools = list();
  const methods: Record<string, (params: Fields) => object | Promise<object>> = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion: VERSIONS.find((version) => version === protocolVersion) ?? VERSIONS[0],
      capabilities: { tools: {} },
      serverInfo: { name, version: "1" },
      instructions,
    }),
    ping: () => ({}),
    "tools/list": async () => ({ tools: await tools }),
    "tools/call": (params) => call(textOf(params.name), fieldsOf(params.arguments)).catch(failure),
  };

  async function answer({ id, method, params }: Fields): Promise<void> {
    const run = methods[textOf(method)];
    const outcome = run
      ? { result: await run(fieldsOf(params)) }
      : { error: { code: UNKNOWN_METHOD, message: "Method not found" } };
    process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...outcome })}\n`);
  }

  for await (const line of createInterface({ input: process.stdin })) {
    const message = fieldsOf(parseJson(line));
    // What has no id is a notice, and what has no method an answer. Neither is answered.
    if (message.id !== undefined && message.method) void answer(message);
  }
}

function failure(error: unknown): object {
  const text = error instanceof Error ? error.message : String(error);
  return { isError: true, content: [{ type: "text", text }] };
}
