import assert from "node:assert/strict";
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { readCodexContext, watchCodexUsage } from "./codex-log.ts";
import { codexServerItem, readCodexEvent } from "./codex-reader.ts";

const completed = (item: Fields) => ({ type: "item.completed", item });

function read(...records: Fields[]) {
  const announced = new Set<string>();
  return records.flatMap((record) => readCodexEvent(record, { cwd: "/p" }, announced));
}

test("what each record says", () => {
  const cases: [Fields, object[]][] = [
    [
      {
        payload: {
          type: "item_completed",
          item: { type: "agent_message", content: [{ text: "a" }, { text: "b" }], phase: "odd" },
        },
      },
      [{ kind: "text", text: "ab" }],
    ],
    [
      completed({ type: "agentMessage", text: "a", phase: "commentary" }),
      [{ kind: "text", text: "a", phase: "commentary" }],
    ],
    [
      completed(codexServerItem({ type: "reasoning", summary: ["a", "", { text: "b" }] })),
      [{ kind: "thinking", text: "a\n\nb" }],
    ],
    [completed(codexServerItem({ type: "reasoning", summary: [] })), []],
    [completed({ type: "userMessage", content: [{ text: "Hello" }] }), []],
    [{ type: "error", message: " Reconnecting... 2/5" }, [{ kind: "retry", message: "Reconnecting... 2/5" }]],
    [{ type: "turn.failed", error: { message: "No" } }, [{ kind: "error", message: "No" }, { kind: "done" }]],
  ];
  for (const [record, events] of cases) assert.deepEqual(read(record), events);
});

test("a command's row loses the shell around it only where that can't change its meaning", () => {
  const quoted = `/usr/bin/bash -c "sed -e '/"'^<<< /d'"' \\"my notes\\""`;
  const left = [`sh -c 'a' && rm 'b'`, `bash -lc "echo \\"a\\""`];
  const lines = ["/bin/zsh -lc 'npm test'", "bash -c ls", quoted, ...left];
  assert.deepEqual(
    lines.flatMap((command) =>
      read(completed({ type: "command_execution", command })).map(
        (event) => "detail" in event && event.detail,
      ),
    ),
    ["npm test", "ls", `sed -e '/^<<< /d' "my notes"`, ...left],
  );
});

test("a web search has one row, as soon as it is known what it looks for", () => {
  const search = { type: "webSearch", id: "w", query: "", action: null };
  const events = read(
    { type: "item.started", item: search },
    completed({ ...search, query: "slack water", action: { type: "search", query: "slack water" } }),
    completed({ ...search, id: "p", action: { type: "openPage", url: "https://example.org/tides" } }),
  );
  assert.deepEqual(events, [
    { kind: "tool", name: "WebSearch", detail: '"slack water"', toolUseId: "w" },
    { kind: "tool-ended", toolUseId: "w" },
    { kind: "tool", name: "WebSearch", detail: "https://example.org/tides", toolUseId: "p" },
    { kind: "tool-ended", toolUseId: "p" },
  ]);
});

test("a change has one row from its beginning, and a diff only when it was made", () => {
  const changes = [
    {
      path: "/p/old",
      kind: { type: "update", move_path: "/p/new" },
      diff: "--- a\n@@ -3,2 +3,2 @@ f()\n\n-a\n+b\n\\ No newline\n",
    },
    { path: "/p/gone", kind: { type: "delete" }, diff: "x\n" },
  ];
  const item = { type: "fileChange", id: "i", changes };
  const events = (status: string) => read({ type: "item.started", item }, completed({ ...item, status }));
  const row = { kind: "tool", name: "edit", detail: "old · gone", toolUseId: "i" };
  const ended = { kind: "tool-ended", toolUseId: "i" };
  const files = [
    {
      path: "/p/new",
      kind: "update",
      added: 1,
      removed: 1,
      more: 0,
      hunks: [{ oldStart: 3, newStart: 3, lines: [" ", "-a", "+b"] }],
    },
    {
      path: "/p/gone",
      kind: "delete",
      added: 0,
      removed: 1,
      more: 0,
      hunks: [{ oldStart: 1, newStart: 0, lines: ["-x"] }],
    },
  ];
  assert.deepEqual(events("completed"), [
    row,
    ended,
    { kind: "tool-edit", toolUseId: "i", edit: { files, moreFiles: 0 } },
  ]);
  assert.deepEqual(events("declined"), [row, ended, { kind: "tool-refused", toolUseId: "i" }]);
  assert.deepEqual(events("failed"), [row, ended]);
});

function request(input_tokens: number, { at = 0, thread_id = "t1" } = {}): string {
  const payload = { thread_id, usage: { input_tokens, cached_input_tokens: 10, output_tokens: 1 } };
  return `${JSON.stringify({ timestamp: new Date(at).toISOString(), type: "token_usage_record", payload })}\n`;
}

const logIn = (root: string) => join(root, "2026", "01", "05", "rollout-2026-01-05-t1.jsonl");

test("the context is that of the last request, wherever the pieces cut the log", async (t) => {
  const sessionsRoot = scratchFolder(t);
  const window = `${JSON.stringify({ payload: { model_context_window: 9000 } })}\n`;
  const output = `${JSON.stringify({ payload: { output: "token_usage_record é".repeat(40_000) } })}\n`;
  assert.equal(await readCodexContext("t1", { sessionsRoot }), null);
  const cases: [string, number[], object | null][] = [
    [window + request(100) + request(200), [7, 64, 1000], { tokens: 201, window: 9000 }],
    [[request(100), output, window, output, '{"half": '].join(""), [100_000], { tokens: 101, window: 9000 }],
    ["{}\n", [1000], null],
  ];
  for (const [text, sizes, context] of cases) {
    writeWhole(logIn(sessionsRoot), text);
    for (const chunkBytes of sizes)
      assert.deepEqual(await readCodexContext("t1", { sessionsRoot, chunkBytes }), context);
  }
});

test("the watch tells of each new request of its thread once, also in a log that is replaced", async (t) => {
  const sessionsRoot = scratchFolder(t);
  const clock = turnedClock();
  const at = clock.now();
  const seen: number[] = [];
  let thread = "";
  t.after(
    watchCodexUsage({
      clock,
      sessionsRoot,
      threadId: () => thread,
      onUsage: ({ input }) => seen.push(input),
    }),
  );
  const sees = (input: number) => until(() => clock.turn(1000).then(() => seen.includes(input)));
  await clock.turn(1000);
  thread = "t1";

  const split = request(40, { at });
  writeWhole(
    logIn(sessionsRoot),
    request(11) + request(12, { at, thread_id: "t2" }) + request(30, { at }) + split.slice(0, 90),
  );
  await sees(20);
  appendFileSync(logIn(sessionsRoot), split.slice(90));
  await sees(30);
  writeWhole(logIn(sessionsRoot), request(11) + request(5, { at }));
  await sees(0);
  assert.deepEqual(seen, [20, 30, 0]);
});
