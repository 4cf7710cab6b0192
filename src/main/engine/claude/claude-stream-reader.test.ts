import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentEvent } from "../agent-events.ts";
import { readClaudeEvent } from "./claude-stream-reader.ts";

const MONDAY_NOON = new Date(2026, 0, 5, 12).getTime();
const read = (record: unknown, model = "opus") =>
  readClaudeEvent(record, { cwd: "/app", model, now: () => MONDAY_NOON });
const text = (words: string) => ({ type: "text", text: words });
const assistant = (content: unknown, more = {}) => ({ type: "assistant", message: { content, ...more } });
const streamed = (event: object) => ({ type: "stream_event", event });
const toolResults = (contents: unknown[], tool_use_result?: object) => ({
  type: "user",
  message: {
    content: contents.map((content, at) => ({ type: "tool_result", tool_use_id: `t${at}`, content })),
  },
  tool_use_result,
});
const USAGE = {
  input_tokens: 3,
  cache_creation_input_tokens: 20,
  cache_read_input_tokens: 100,
  output_tokens: 7,
};
const CREATED = { type: "create", filePath: "/app/a", content: "one\n" };
const TYPING = streamed({ type: "content_block_delta", delta: { type: "text_delta", text: "He" } });

test("odd input gives no events", () => {
  const odd = [null, "text", [], {}, assistant("no list", { usage: USAGE }), assistant([null, 7, text("")])];
  const quiet = [
    { type: "system", subtype: "background_tasks_changed", tasks: [] },
    { type: "system", subtype: "notification", text: "Something else" },
    { type: "rate_limit_event", rate_limit_info: { status: "allowed" } },
    streamed({ type: "message_delta", usage: { cache_read_input_tokens: 9 } }),
  ];
  for (const record of [...odd, ...quiet]) assert.deepEqual(read(record), []);
});

test("an answer's blocks come in their order, then how long the conversation is", () => {
  const content = [
    { type: "thinking", thinking: "Hm" },
    text("Look"),
    { type: "tool_use", id: "t1", name: "Read", input: { file_path: "/app/a.ts" } },
    { type: "tool_use", id: "t2", name: "Agent", input: { prompt: "x".repeat(5000) } },
  ];
  assert.deepEqual(read(assistant(content, { usage: { ...USAGE, speed: "fast" } })), [
    { kind: "thinking", text: "Hm" },
    { kind: "text", text: "Look" },
    { kind: "tool", name: "Read", detail: "a.ts", toolUseId: "t1" },
    { kind: "agent-start", agentId: "t2", name: "agent", askedTo: "x".repeat(1000) },
    { kind: "speed", speed: "fast" },
    { kind: "context", tokens: 123 },
  ]);
  assert.deepEqual(read(TYPING), [{ kind: "delta", channel: "text", text: "He" }]);
  assert.deepEqual(read(streamed({ type: "message_delta", usage: USAGE })), [
    { kind: "usage-live", input: 23, output: 7 },
  ]);
});

test("a failure that is dressed as an answer is only an error", () => {
  const failed = (content: object[]) =>
    read({ ...assistant(content, { usage: USAGE }), isApiErrorMessage: true });
  assert.deepEqual(failed([text("Please"), text("sign in")]), [
    { kind: "error", message: "Please\nsign in" },
  ]);
  assert.deepEqual(failed([]), [{ kind: "error", message: "The agent reported an error." }]);
});

test("a picture that Claude goes on without is no failure", () => {
  const record = assistant([text("An image was removed.")]);
  assert.deepEqual(read({ ...record, error: "invalid_request", api_error: "media_removed" }), [
    { kind: "note", text: "An image was removed." },
  ]);
});

test("a subagent's words never become the main answer, not even live", () => {
  const records = [
    assistant([text("Mine"), { type: "tool_use", name: "Bash", input: { command: "ls" } }]),
    TYPING,
  ];
  assert.deepEqual(
    records.flatMap((record) => read({ ...record, parent_tool_use_id: "t2" })),
    [
      { kind: "agent-delta", agentId: "t2", text: "Mine" },
      { kind: "agent-delta", agentId: "t2", tool: "Bash", detail: "ls" },
    ],
  );
});

test("a tool's result loses Claude's bookkeeping, and says when it only launched something", () => {
  const cases: [unknown, Partial<AgentEvent>][] = [
    ["  Async agent launched successfully. agentId: secret", { text: "", launched: true }],
    [[text("Async agent launched successfully.")], { text: "", launched: true }],
    ["command running in background with ID: b1", { launched: true }],
    [
      [
        text("One"),
        text("Two"),
        text("agentId: a1 <usage>subagent_tokens: 29565\nduration_ms: 2652</usage>"),
      ],
      { text: "One\nTwo", usage: { tokens: 29565, tools: 0, durationMs: 2652 }, launched: false },
    ],
  ];
  for (const [content, expected] of cases) {
    const [event] = read(toolResults([content]));
    assert.deepEqual(event, { ...event, ...expected });
  }
});

test("an edit is read only when it is clear whose it is", () => {
  const kinds = (contents: string[]) => read(toolResults(contents, CREATED)).map(({ kind }) => kind);
  assert.deepEqual(kinds(["ok"]), ["tool-edit", "tool-result"]);
  assert.deepEqual(kinds(["ok", "ok"]), ["tool-result", "tool-result"]);
});

test("the window is assumed at the start and measured at the end", () => {
  const init = (model: string, asked: string) => read({ type: "system", subtype: "init", model }, asked)[0];
  const windows = [init("opus[1M]", ""), init("opus", "opus[1m]"), init("opus", "opus")];
  assert.deepEqual(
    windows.map((event) => event?.kind === "context-window" && event.window),
    [1e6, 1e6, 200_000],
  );

  const modelUsage = { haiku: { contextWindow: 200_000 }, "claude-opus-5": { contextWindow: 1e6 } };
  assert.deepEqual(
    read({ type: "result", session_id: "s", modelUsage, usage: USAGE, total_cost_usd: 0.5 }, "opus[1m]"),
    [
      { kind: "session", sessionId: "s" },
      { kind: "context-window", model: "claude-opus-5", window: 1e6, measured: true },
      { kind: "usage", input: 123, output: 7, cacheRead: 100, cacheWrite: 20, costUsd: 0.5 },
      { kind: "done" },
    ],
  );
});

test("a result counts what subagents used too, and nothing of earlier turns", () => {
  const own = { inputTokens: 3, outputTokens: 7, cacheReadInputTokens: 100, cacheCreationInputTokens: 20 };
  const inner = { inputTokens: 4000, outputTokens: 500, costUSD: 0.25 };
  const events = read({
    type: "result",
    usage: USAGE,
    total_cost_usd: 9,
    modelUsage: { opus: { ...own, inputTokens: 80_000 } },
    model_usage_since_last_result: { opus: { ...own, costUSD: 0.5 }, haiku: inner },
  });
  const usage = { input: 4123, output: 507, cacheRead: 100, cacheWrite: 20, costUsd: 0.75 };
  assert.deepEqual(events[0], { kind: "usage", ...usage });
});

test("a result tells of a backup model, or after its usage of its errors, each once", () => {
  const result = { type: "result", modelUsage: { haiku: {} }, result: "Two" };
  assert.deepEqual(read(result)[0], { kind: "model-fallback", asked: "opus", model: "haiku" });
  for (const [errors, said] of [
    [[" ", 4, "One"], "One"],
    [[" "], "Two"],
  ]) {
    const events = read({ ...result, is_error: true, errors });
    assert.deepEqual(
      events.map((event) => (event.kind === "error" ? event.message : event.kind)),
      ["usage", said, "done"],
    );
  }
});

test("when a hook keeps a message from Claude, its reason is the answer, and other notices are none", () => {
  const notice = { type: "system", subtype: "informational", content: "Blocked.\n\nOriginal prompt: secret" };
  const away = { ...notice, prevent_continuation: true };
  const words = "A hook turned this message away:";
  assert.deepEqual(read({ ...away, prompt_submit_outcome: { reason: "No keys, please\n" } }), [
    { kind: "summed-up" },
    { kind: "text", text: `${words} No keys, please` },
  ]);
  assert.deepEqual(read(away)[1], { kind: "text", text: `${words} It gave no reason.` });
  assert.deepEqual(read(notice), []);
});

test("retries and usage limits in words", () => {
  const retry = (fields: object) => ({ type: "system", subtype: "api_retry", ...fields });
  const limit = (rate_limit_info: object) => ({ type: "rate_limit_event", rate_limit_info });
  const inHours = (hours: number) => MONDAY_NOON / 1000 + hours * 3600;
  const cases: [object, RegExp][] = [
    [
      retry({ error: "overloaded", retry_delay_ms: 1500, attempt: 2, max_retries: 10 }),
      /^Claude is overloaded\. Retrying in 2 s \(try 2 of 10\)\.$/,
    ],
    [
      retry({ error: "rate_limit", retry_delay_ms: 999, attempt: 3 }),
      /^Claude asked for a pause\. Retrying in 999 ms \(try 3\)\.$/,
    ],
    [retry({ error: "constructor" }), /^Claude is waiting on its API\. Retrying\.$/],
    [
      limit({ status: "rejected", rateLimitType: "five_hour", resetsAt: inHours(3) }),
      /^This login's five-hour usage limit is reached\. It resets at \S/,
    ],
    [
      limit({
        status: "allowed_warning",
        rateLimitType: "seven_day",
        utilization: 0.916,
        resetsAt: inHours(30),
      }),
      /^This login is near its weekly usage limit \(92% used\)\. It resets \S+ at \S/,
    ],
    [limit({ status: "allowed_warning", utilization: 1.7 }), /^This login is near its usage limit\.$/],
  ];
  for (const [record, words] of cases) {
    const [event] = read(record);
    assert.match(event && "message" in event ? event.message : "", words);
  }
});
