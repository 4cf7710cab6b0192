/** Format, lint and types of the whole project, all at once. Only what is wrong has something to say. */
import { spawn } from "node:child_process";
import { globSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";

const root = join(import.meta.dirname, "..");
const packages = join(root, "node_modules");
const isTerminal = process.stdout.isTTY === true;

/** Whether all is well; what isn't has been printed by then. */
export async function check(): Promise<boolean> {
  const projects = globSync("tsconfig.*.json", { cwd: root });
  const colors = `--colors=${isTerminal ? "force" : "off"}`;
  const results = await Promise.all([
    passes("@biomejs/biome/bin/biome", "check", "--error-on-warnings", colors),
    ...projects.map((project) =>
      passes("typescript/bin/tsc", "--project", project, "--pretty", `${isTerminal}`),
    ),
  ]);
  return results.every(Boolean);
}

async function passes(tool: string, ...words: string[]): Promise<boolean> {
  const child = spawn(process.execPath, [join(packages, tool), ...words], {
    cwd: root,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const ended = new Promise((end) => child.on("close", end));
  const [output, errors, code] = await Promise.all([text(child.stdout), text(child.stderr), ended]);
  if (code !== 0) console.log(output + errors);
  return code === 0;
}

if (import.meta.main && !(await check())) process.exitCode = 1;
