/** A program of another user of this computer. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, copyFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { scratchFolder } from "../../test/folders.ts";

const NOBODY = 65_534;

export const skip = process.getuid?.() !== 0 && "only root can run a program as another user";

/** Runs the script there, and resolves with what it prints first. */
export async function asNeighbour(t: TestContext, script: string): Promise<string> {
  // The project may lie where nobody else can look, as below /root, and so does the tests' own temporary folder.
  const folder = scratchFolder(t, "/tmp");
  const node = join(folder, "node");
  copyFileSync(process.execPath, node);
  chmodSync(folder, 0o755);
  const options = { uid: NOBODY, gid: NOBODY, cwd: "/", env: {} };
  const child = spawn(node, ["-e", script], { ...options, stdio: ["ignore", "pipe", "inherit"] });
  t.after(() => child.kill("SIGKILL"));
  const [printed] = await once(child.stdout, "data");
  return String(printed).trim();
}

/** Resolves with the port. It tells each who asks how many did so far. */
export async function neighboursServer(t: TestContext, port = 0, host = "127.0.0.1"): Promise<number> {
  const script = `let asked = 0;
    const server = require("node:http").createServer((_, answer) => answer.end(String(++asked)));
    server.listen(${port}, "${host}", () => console.log(server.address().port))`;
  return Number(await asNeighbour(t, script));
}
