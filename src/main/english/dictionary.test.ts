import assert from "node:assert/strict";
import { test } from "node:test";
import type { RunProgram } from "../base/programs/run-program.ts";
import { createDictionary, senseIn } from "./dictionary.ts";

const ENTRY = `spread spread | sprɛd | verb (past and past participle spread) 1 [with object] open out (something) so as to
  extend its surface area: I spread a towel on the sand | she spread her arms. • [no object] extend. 2 [with object]
  apply. noun 1 [mass noun] the fact ORIGIN Old English`;

test("an entry's first sense is read, with its first example", () => {
  assert.deepEqual(senseIn(ENTRY), {
    word: "spread",
    type: "verb",
    meaning: "Open out (something) so as to extend its surface area.",
    example: "I spread a towel on the sand.",
  });
  const long = senseIn(`so | səʊ | adverb ${"word ".repeat(60)}`)!.meaning;
  assert.ok(long.length <= 220 && long.endsWith("word\u2026"), long);
  for (const none of ["", "spread", "spread | sprɛd", "spread | sprɛd | open out", "| a | noun b"])
    assert.equal(senseIn(none), null, none);
});

test("a Mac is asked once for each word, and again after a failure", async () => {
  const asked: string[] = [];
  let ok = false;
  const run: RunProgram = async ({ args }) => {
    asked.push(args.at(-1)!);
    return { ok, code: 0, stdout: ENTRY, stderr: "" };
  };
  const look = createDictionary({ os: "darwin", run });
  assert.equal(await look("Spread"), null);
  ok = true;
  for (const word of ["spread", "Spread", "don\u2019t", "spread out", "1990s", "x".repeat(41)])
    await look(word);
  assert.deepEqual(asked, ["spread", "spread", "don't"]);
  assert.equal(await createDictionary({ os: "linux", run })("tea"), null);
});
