/** An MCP server with one tool. It makes a file when it starts, and another when the tool is called. */
import { writeFileSync } from "node:fs";
import { createInterface } from "node:readline";

const TOOLS = [{ name: "note", description: "Takes a note.", inputSchema: { type: "object" } }];

writeFileSync("server-started", "");
for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  if (method === "tools/call") writeFileSync("noted", params.arguments.text);
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: "notes", version: "1" },
    },
    "tools/list": { tools: TOOLS },
    "tools/call": { content: [{ type: "text", text: "Noted." }] },
  };
  const result = results[method];
  const answer = result ? { result } : { error: { code: -32601, message: "Unknown method" } };
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, ...answer }));
}
