import assert from "node:assert/strict";
import test from "node:test";
import { needsUser } from "../chats/answer-lines.ts";
import { shellCommands } from "../rights/shell-commands.ts";
import { choicesFence, choicesIn } from "./agent-choices.ts";

// Code that reads the whole answer again for each of its parts runs into this file's time limit.
test("an answer with hundreds of thousands of choices offers six of them", () => {
  const options = Array.from({ length: 300_000 }, (_, index) => ({ title: `Option ${index}`, detail: "" }));
  assert.deepEqual(choicesIn(choicesFence(options)), options.slice(0, 6));
});

test("an answer that ends on a megabyte of one line is looked through for a request", () => {
  assert.equal(needsUser("when you ".repeat(200_000)), "");
});

test("a command with a megabyte of blanks in it is refused at once", () => {
  assert.equal(shellCommands(`ls${" ".repeat(1_000_000)}a`), undefined);
});
