/** The cloud service reaches the worker only by running this in the workspace, so the port is never exposed. */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { readAtMost } from "./inputs.ts";

const ROUTE = /^\/(health|events(\?[a-z0-9=&]*)?|requests(\/[\w-]{1,80}(\/cancel)?)?)$/;
const WAIT_MS = 10_000;

async function control() {
  const { port, token } = JSON.parse(readFileSync(process.argv[2] ?? "", "utf8"));
  const input = await readAtMost(process.stdin, 128 * 1024);
  if (input === null) throw new Error("Cloud request is too large.");
  const { method = "GET", path = "/health", body } = JSON.parse(input.trim() || "{}");
  if (!ROUTE.test(path)) throw new Error("Unknown cloud worker route.");
  if (method !== "GET" && method !== "POST") throw new Error("Unknown cloud worker action.");

  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  const call = request({
    host: "127.0.0.1",
    port,
    method,
    path,
    headers,
    signal: AbortSignal.timeout(WAIT_MS),
  });
  const [response] = (await once(call.end(JSON.stringify(body)), "response")) as [IncomingMessage];
  const answer = await readAtMost(response, 2 * 1024 * 1024);
  if (answer === null) throw new Error("Cloud response is too large.");
  return { status: response.statusCode, body: JSON.parse(answer) };
}

try {
  process.stdout.write(JSON.stringify(await control()));
} catch {
  process.stderr.write("Could not reach the Tamsel cloud worker.\n", () => process.exit(1));
}
