/**
 * An MCP server on standard input and output, for the scripts that agent CLIs start as servers. An agent waits for all
 * its servers before it says a word, and the official library would cost each some 150 ms.
 */
import { once } from "node:events";
import { setImmediate } from "node:timers/promises";
import { jsonLine } from "../../../common/rules/json-line.ts";
import { type Fields, fieldsOf, isFields, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { eachLine } from "../files/lines.ts";

/** The one that we like best comes first. */
const PROTOCOL_VERSIONS = ["2025-06-18", "2025-03-26", "2024-11-05"];

export interface McpTools {
  serverInfo: { name: string; version: string };
  list(): readonly unknown[] | Promise<readonly unknown[]>;
  /** Answers MCP's own result. */
  call(tool: string, args: Fields): Promise<object>;
}

/**
 * Serves until the agent has closed its side, and then ends the process: a call that still waits has nobody left to
 * answer. Calls run beside each other, and answers go out as they are ready.
 */
export async function serveMcp(tools: McpTools): Promise<never> {
  const write = (message: object) => process.stdout.write(jsonLine({ jsonrpc: "2.0", ...message }));
  eachLine(process.stdin, (line) => {
    if (line.trim())
      void answerTo(tools, line).then((answer) => {
        if (answer) write(answer);
      });
  });
  await once(process.stdin, "end");
  // Calls that can be answered at once still are.
  await setImmediate();
  process.exit();
}

async function answerTo(tools: McpTools, line: string): Promise<object | undefined> {
  const message = parseJson(line);
  if (message === undefined) return { id: null, error: { code: -32700, message: "Parse error" } };
  if (!isFields(message) || message.jsonrpc !== "2.0" || typeof message.method !== "string") return undefined;
  const { id, method } = message;
  if (id === undefined || id === null) return undefined;
  try {
    const result = await resultOf(tools, method, fieldsOf(message.params));
    return result ? { id, result } : { id, error: { code: -32601, message: `Method not found: ${method}` } };
  } catch (error) {
    return { id, error: { code: -32603, message: (error as Error).message || "Internal error" } };
  }
}

async function resultOf(
  { serverInfo, list, call }: McpTools,
  method: string,
  params: Fields,
): Promise<object | undefined> {
  if (method === "initialize") {
    const asked = PROTOCOL_VERSIONS.find((version) => version === params.protocolVersion);
    const capabilities = { tools: { listChanged: false } };
    return { protocolVersion: asked ?? PROTOCOL_VERSIONS[0], capabilities, serverInfo };
  }
  if (method === "ping") return {};
  if (method === "tools/list") return { tools: await list() };
  return method === "tools/call" ? call(textOf(params.name), fieldsOf(params.arguments)) : undefined;
}

/** What the agent reads as a tool's failure. */
export function toolFailure(text: string): object {
  return { content: [{ type: "text", text }], isError: true };
}
