/**
 * The browser as an MCP server over standard input and output, so that an agent gets its pictures as pictures. An agent
 * waits for all its servers before it says a word, so nothing is opened or read before the first call.
 */
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { type Fields, fieldsOf, isFields, listOf, parseJson, textOf } from "../../rules/loose-json.ts";
import { askBrowser } from "./client.ts";
import { BROWSER_TOOL } from "./tool-description.ts";

const SERVER_INFO = { name: "tamsel-browser", version: "0.1.0" };
/** The one that we like best comes first. */
const PROTOCOL_VERSIONS = ["2025-06-18", "2025-03-26", "2024-11-05"];

const METHODS: Record<string, (params: Fields) => object | Promise<object>> = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion: PROTOCOL_VERSIONS.find((version) => version === protocolVersion) ?? PROTOCOL_VERSIONS[0],
    capabilities: { tools: { listChanged: false } },
    serverInfo: SERVER_INFO,
  }),
  ping: () => ({}),
  "tools/list": () => ({ tools: [BROWSER_TOOL] }),
  "tools/call": callTool,
};

/** Resolves when the agent has closed its side. Calls run beside each other, and answers go out as they are ready. */
export async function serveMcp(input: Readable, output: Writable): Promise<void> {
  const write = (message: object) => output.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  for await (const line of createInterface({ input, crlfDelay: Number.POSITIVE_INFINITY }))
    if (line.trim())
      void answerTo(line).then((answer) => {
        if (answer) write(answer);
      });
}

async function answerTo(line: string): Promise<object | undefined> {
  const message = parseJson(line);
  if (message === undefined) return { id: null, error: { code: -32700, message: "Parse error" } };
  if (!isFields(message) || message.jsonrpc !== "2.0" || typeof message.method !== "string") return undefined;
  const { id, method } = message;
  if (id === undefined || id === null) return undefined;
  if (!Object.hasOwn(METHODS, method))
    return { id, error: { code: -32601, message: `Method not found: ${method}` } };
  try {
    return { id, result: await METHODS[method]!(fieldsOf(message.params)) };
  } catch (error) {
    return { id, error: { code: -32603, message: (error as Error).message || "Internal error" } };
  }
}

async function callTool({ name, arguments: given }: Fields): Promise<object> {
  if (name !== BROWSER_TOOL.name)
    return { content: [{ type: "text", text: `Unknown tool ${textOf(name)}` }], isError: true };
  const { steps, observe } = fieldsOf(given);
  const { ok, text, image } = await askBrowser({ steps: listOf(steps), observe });
  return {
    content: [
      { type: "text", text },
      ...(image ? [{ type: "image", data: image, mimeType: "image/jpeg" }] : []),
    ],
    ...(!ok && { isError: true }),
  };
}
