import assert from "node:assert/strict";
import { test } from "node:test";
import { createLineLog } from "./caption-lines.ts";

type Shown = [text: string, time: number];

test("captions that grow, come again or say nothing make one line for each that was said", () => {
  const cases: [shown: Shown[], lines: Shown[]][] = [
    [
      [
        ["I was", 12],
        ["I was reluctant", 12.5],
        ["I was", 14],
      ],
      [["I was reluctant", 12]],
    ],
    [
      [
        ["we go", 10],
        ["we go home", 14],
      ],
      [["we go home", 14]],
    ],
    [
      [
        ["again", 10],
        ["again", 24],
        ["again", 8],
      ],
      [["again", 8]],
    ],
    [
      [
        ["[Music]", 1],
        ["(applause) \u266a well \u266a done", 2],
        ["- 1", 3],
      ],
      [["well done", 2]],
    ],
  ];
  for (const [shown, lines] of cases) {
    const log = createLineLog();
    for (const [text, time] of shown) log.update([text], time);
    assert.deepEqual(
      log.recent(30, 60).map(({ text, start }) => [text, start]),
      lines,
    );
  }
});

test("only what was said shortly before is recent, and the oldest lines go", () => {
  const log = createLineLog({ max: 2 });
  for (const [at, text] of ["one more", "two more", "three more"].entries()) log.update([text], at * 20);
  assert.deepEqual(
    log.recent(100, 100).map(({ text }) => text),
    ["two more", "three more"],
  );
  assert.deepEqual(
    log.recent(39.6).map(({ text }) => text),
    ["three more"],
  );
  assert.deepEqual(log.recent(30), []);
  log.reset();
  assert.deepEqual(log.recent(40, 100), []);
});
