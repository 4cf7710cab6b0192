import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { recall } from "./recall/words.ts";
import { retiredNotes, retireNotes, standingNotes, writeNotes } from "./shared-notes.ts";
import { addFacts, addReviewFinding, listFacts, resolveReviewFinding } from "./store/branch-findings.ts";
import { activeEntries } from "./store/lessons.ts";
import { getBranchMemory } from "./store/notes.ts";
import { memoryOf } from "./store/place.ts";

test("a fact that is found again counts once, the surest stay, and a prompt always brings some back", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  await addFacts(place, "main", [{ content: "We use pnpm", confidence: 0.5 }, { content: " " }], 1);
  await addFacts(place, "feature/auth", [{ content: "Tokens last an hour", confidence: 0.2 }], 2);
  await addFacts(place, "main", [{ content: "we use PNPM ", confidence: 0.9 }], 3);
  assert.deepEqual(
    listFacts(place).map(({ branch, content, confidence, seen }) => [branch, content, confidence, seen]),
    [
      ["main", "We use pnpm", 0.9, 2],
      ["feature/auth", "Tokens last an hour", 0.2, 1],
    ],
  );

  const many = Array.from({ length: 300 }, (_, at) => ({ content: `Number ${at}`, confidence: at / 300 }));
  await addFacts(place, "main", many, 4);
  const { facts } = getBranchMemory(place, "main");
  assert.equal(facts.length, 300);
  assert.ok(!facts.some(({ content }) => content === "Number 0"));
  const recalled = (prompt: string) => recall(prompt, listFacts(place), 2).map(({ content }) => content);
  assert.deepEqual(recalled("How long do tokens last?"), ["Tokens last an hour", "Number 299"]);
  assert.deepEqual(recalled("Hello"), ["Number 299", "Number 298"]);
});

test("what was shown to be untrue leaves the notes and the lessons, and its opposite stays", async (t) => {
  const repoPath = scratchFolder(t);
  const place = await memoryOf(repoPath);
  const rules = ["Always squash the release commits", "Never squash the release commits"];
  await writeNotes(repoPath, { branch: "", updates: { rules }, removed: {} }, 1);
  await writeNotes(
    repoPath,
    { branch: "main", updates: { deadEnds: ["Mocking the clock"] }, removed: {} },
    1,
  );
  await retireNotes(repoPath, "main", ["always squash release commits", "mocking the clock", " "], 2);
  assert.deepEqual(standingNotes(place, "main"), [{ kind: "rules", text: rules[1] }]);
  assert.deepEqual(retiredNotes(place, "main"), [rules[0], "Mocking the clock"]);
  assert.deepEqual(
    (await activeEntries(place)).map(({ text }) => text),
    [rules[1]],
  );
});

test("a reviewer's finding stays open until it is resolved", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  await addReviewFinding(place, "main", { id: "one", file: "a.ts", issue: "Leaks" }, 1);
  await addReviewFinding(place, "main", { issue: "Slow" }, 1);
  await resolveReviewFinding(place, "main", "one", 2);
  assert.deepEqual(
    getBranchMemory(place, "main").peerReviewFindings.map(({ issue, resolved }) => [issue, resolved]),
    [
      ["Leaks", true],
      ["Slow", false],
    ],
  );
});
