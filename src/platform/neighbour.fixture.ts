/** A program of another user of this computer. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { TestContext } from "node:test";

const NOBODY = 65_534;

export const skip = process.getuid?.() !== 0 && "only root can run a program as another user";

/** Runs the script there, and resolves with what it prints first. */
export async function asNeighbour(t: TestContext, script: string): Promise<string> {
  // Node itself may lie where only root can look, as in a project below /root. So the process starts as root.
  const asNobody = `process.setgroups([]); process.setgid(${NOBODY}); process.setuid(${NOBODY});`;
  const child = spawn(process.execPath, ["-e", asNobody + script], {
    cwd: "/",
    env: {},
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => child.kill("SIGKILL"));
  const [printed] = await once(child.stdout, "data");
  return String(printed).trim();
}

/** Starts a server there, and resolves with its port. It tells each caller how many have asked so far. */
export async function neighboursServer(t: TestContext, port = 0, host = "127.0.0.1"): Promise<number> {
  const script = `let asked = 0;
    const server = require("node:http").createServer((_, answer) => answer.end(String(++asked)));
    server.listen(${port}, "${host}", () => console.log(server.address().port))`;
  return Number(await asNeighbour(t, script));
}
