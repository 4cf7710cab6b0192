import assert from "node:assert/strict";
import { test } from "node:test";
import { said, tool, user } from "../../../../test/pages/agents/records.ts";
import type { ChatMessage } from "../../contract/records/chat-message.ts";
import { responseParts } from "./response-parts.ts";
import { routineProgress } from "./routine-progress.ts";
import { answerTextOf, turnAnswer } from "./turn-answer.ts";
import { turnInOrder, visibleTurnItems } from "./turn-order.ts";

const error = (text: string): ChatMessage => ({ ...said(text), kind: "error" });
const words = (messages: readonly ChatMessage[]) => messages.map(({ text }) => text.trim());
const ls = tool("Bash", "ls");
const EXIT = "The agent exited with code 1.";

test("notes go back among the tools by the time they were written", () => {
  const saved = [
    tool("", "first", { at: 1000 }),
    tool("", "second", { at: 2000 }),
    said("note", { at: 3000, writtenAt: 1000 }),
  ];
  assert.deepEqual(words(turnInOrder(saved)), ["note", "first", "second"]);
  assert.deepEqual(words(turnInOrder([...saved, said("timeless", { at: 0 })])), [
    "first",
    "second",
    "note",
    "timeless",
  ]);
});

test("a failure is shown once, and the exit code only when nothing says more", () => {
  const repeated = [said("Rate limited"), error("Rate limited"), error("Rate  limited "), error(EXIT)];
  assert.deepEqual(visibleTurnItems(repeated), [repeated[1]]);
  assert.deepEqual(words(visibleTurnItems([error(EXIT), error(EXIT)])), [EXIT]);
  assert.equal(visibleTurnItems([error("No"), user("No", { joined: true })]).length, 2);
});

test("the answer is told from the work by its label, or else by its place and its words", () => {
  const cases: [ChatMessage[], string[], string[]][] = [
    [
      [said("Note", { phase: "commentary" }), said("Checking is done.", { phase: "final_answer" }), ls],
      ["Checking is done."],
      ["Note", "ls"],
    ],
    [[said("Note", { phase: "commentary" })], [], ["Note"]],
    [
      [said("Early."), ls, said("Reading it now.\n\nThe cause is the parser.")],
      ["The cause is the parser."],
      ["Early.", "ls", "Reading it now."],
    ],
    [[said("Stopped."), ls], [], ["Stopped.", "ls"]],
    [
      [said("```\n\nRunning it.\n\n```\n\n    Running it.")],
      ["```\n\nRunning it.\n\n```\n\n    Running it."],
      [],
    ],
    [[said("Running it.\nChecking it?")], ["Running it.\nChecking it?"], []],
  ];
  for (const [items, answer, work] of cases) {
    const split = turnAnswer(items);
    assert.deepEqual([words(split.answer), words(split.work)], [answer, work]);
  }
});

test("a leaked notice leaves the answer, unless it is shown as code", () => {
  const leaked = "<system_message>task\nfinished</SYSTEM_MESSAGE>";
  const parts = responseParts(said(`Done.\n${leaked}`, { id: "m", phase: "final_answer" }));
  assert.deepEqual(
    parts.map(({ id, text, activity }) => [id, text, activity]),
    [
      ["m:0", "Done.", false],
      ["m:sys:1", "task\nfinished", true],
    ],
  );
  const fenced = said(`\`\`\`\n${leaked}\n\`\`\``, { phase: "final_answer" });
  assert.deepEqual(responseParts(fenced), [fenced]);
});

test("progress is what only announces an action", () => {
  for (const line of [
    "Now, installing the dependencies.",
    "Good. I’ll now quickly re-run the tests",
    "Checking the errors",
    "I'm waiting for the build to finish.",
    "I have launched the job and will proceed as soon as it finishes.",
  ]) {
    assert.ok(routineProgress(line), line);
  }
  for (const line of [
    "Let me know if you want more.",
    "Installing... Error: the install failed",
    "- Let me check",
    "Let me check: please wait",
    "Running ".padEnd(401, "x"),
    "The tests are running.",
  ]) {
    assert.ok(!routineProgress(line), line);
  }
});

test("Copy takes the answer and its errors in order, and nothing the user added", () => {
  const items = [
    ls,
    said("One. "),
    error("Oops"),
    user("Mine", { joined: true }),
    said("Two."),
    error("Oops"),
  ];
  assert.equal(answerTextOf(items), "One.\n\nOops\n\nTwo.");
});
