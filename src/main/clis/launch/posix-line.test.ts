import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import test from "node:test";
import { seededRandom } from "../../../../test/random.ts";
import { runProgram } from "../../base/run-program.ts";
import { commandForLine, quoteLine, splitPosixLine, withPathExport } from "./posix-line.ts";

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
    const { stdout } = await runProgram({ command, args: ["-c", line] }, { timeoutMs: 60_000 });
    assert.deepEqual(stdout.split("\0"), [...words, ""], command);
  }
});

test("any text comes back without a shell too, whatever the PATH in front of it holds", () => {
  for (let seed = 0; seed < 1000; seed++) {
    const [pathValue = "", command = "", ...args] = randomTexts(seed, 2 + (seed % 5));
    assert.deepEqual(commandForLine(withPathExport(quoteLine([command, ...args]), pathValue)), {
      command,
      args,
    });
  }
});

test("bare words are taken, and a line that only a shell could run is refused", () => {
  assert.deepEqual(splitPosixLine("  a\t 100%^#~!=é '' b'c d'e"), ["a", "100%^#~!=é", "", "bc de"]);
  for (const character of ';|&<>$`"\n\r()*?\\') {
    const message = `An agent launch line needs a shell for "${character}", which Tamsel does not use on Windows`;
    assert.throws(() => splitPosixLine(`a${character}b`), { message });
  }
  assert.throws(() => splitPosixLine("'open"), { message: "Unclosed quote in an agent launch line" });
  assert.throws(() => commandForLine("export PATH=C:/a;  "), { message: "Empty agent launch line" });
});
