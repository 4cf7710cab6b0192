/** `tamsel-checks`: finds the checks that a repository has, and runs one that needs the app's windows. */
import { spawn } from "node:child_process";
import { statSync } from "node:fs";
import { resolve } from "node:path";
import { toolScript } from "../../base/tool-scripts.ts";
import { discover } from "./find-checks.ts";

const HELP = `tamsel-checks find <feature words>
tamsel-checks desktop <existing-script> [arguments]
Run from the affected repository. Run checks expected to finish within one minute directly and wait for the result. Use the job runner only for checks expected to take longer than one minute.`;

/** Returns the exit code. Throws a sentence. */
export async function runChecksCommand([command = "help", ...words]: readonly string[]): Promise<number> {
  if (/^(?:help|--help|-h)$/.test(command)) {
    console.log(HELP);
    return 0;
  }
  if (command === "find") {
    console.log(JSON.stringify(discover(process.cwd(), words.join(" ")), null, 2));
    return 0;
  }
  const [script, ...more] = words;
  if (command === "desktop" && script) return runOnDesktop(resolve(script), more);
  console.error(HELP);
  return 1;
}

function runOnDesktop(check: string, words: string[]): Promise<number> {
  if (!statSync(check).isFile() || !/\.[cm]?js$/.test(check))
    throw new Error("Name an existing desktop check: a script that ends in .js, .cjs or .mjs.");
  const harness = toolScript(import.meta.dirname, "tamsel-checks-desktop");
  const child = spawn(process.execPath, [harness, check, ...words], { stdio: "inherit" });
  for (const signal of ["SIGTERM", "SIGINT"] as const) process.once(signal, () => child.kill(signal));
  return new Promise((end, fail) => {
    child.on("error", fail);
    child.on("exit", (code, signal) => {
      if (signal) console.error(`The desktop check was ended by ${signal}.`);
      end(code ?? 1);
    });
  });
}
