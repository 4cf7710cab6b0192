import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import test from "node:test";
import { seededRandom } from "../../../../test/random.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { quoteLine } from "./posix-line.ts";

const PIECES = [
  ..."\n\r\t '\"\\$`%;&|<>()*?!#~^=é🙂",
  "'\\''",
  "$(id)",
  "%PATH%",
  "👩‍👩‍👧",
  "; ",
  "export PATH=",
  "word",
];

function randomTexts(seed: number, count: number): string[] {
  const { below, pick } = seededRandom(seed);
  return Array.from({ length: count }, () => Array.from({ length: below(12) }, () => pick(PIECES)).join(""));
}

test("any text comes back from a real shell as the word it was", async () => {
  const words = randomTexts(1, 1500);
  for (const command of ["/bin/sh", "/bin/bash", "/bin/zsh"].filter((shell) => existsSync(shell))) {
    const line = quoteLine(["/usr/bin/printf", "%s\\0", ...words]);
    // Bash takes Node's pipes for a remote shell's, and would read the user's own start-up file.
    const program = { command, args: ["-c", line], env: { HOME: "/" } };
    const { stdout } = await runProgram(program, { timeoutMs: 60_000 });
    assert.deepEqual(stdout.split("\0"), [...words, ""], command);
  }
});
