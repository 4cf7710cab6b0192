import { serveMcp } from "./mcp-server.ts";

await serveMcp(process.stdin, process.stdout);
// A call that still waits has nobody left to answer.
process.exit();
