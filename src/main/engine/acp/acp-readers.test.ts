import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentEvent } from "../agent-events.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { ACP_CHOICES, acp, answerLast, serveUntil } from "./acp.fixture.ts";

/** An event in a few words. Fragments and the end are left out. */
function linesOf(events: AgentEvent[]): string[] {
  return events.flatMap(({ kind, ...rest }) =>
    kind === "delta" || kind === "done" ? [] : [kind, ...Object.values(rest)].join(" ").trim(),
  );
}

test("what each one-shot run prints", async () => {
  const part = (type: string, fields: object) => ({ type, sessionID: "s1", part: fields });
  const step = part("step_finish", {
    tokens: { input: 100, output: 30, reasoning: 20, cache: { read: 5000, write: 300 } },
    cost: 0.5,
  });
  const rejected = {
    input: { command: "ls" },
    error: "The user rejected permission to use this specific tool call.",
  };
  const opening = ["session s1", "context-window a/m 200000 false"];
  const charged = ["context 5450", "usage-live 400 50", "usage 5400 50 5000 300 0.5"];
  const usage = { input_tokens: 125, cache_read_input_tokens: 1000, output_tokens: 5 };
  const cases: [keyof typeof ACP_CHOICES, object[], string[]][] = [
    [
      "grok",
      [
        ...["a", "b"].map((data) => ({ type: "thought", data })),
        { type: "text", data: "c" },
        { type: "tool_call", title: "read", rawInput: { path: "/x" } },
        { type: "text", data: "d" },
        { type: "thought", data: "e" },
        { type: "usage", usage },
        { type: "end", sessionId: "s1", usage, total_cost_usd: 2, stopReason: "max_turn_requests" },
      ],
      [
        "context-window grok-4.7 256000 true",
        "thinking ab",
        "text c",
        "tool read x",
        "text d",
        "thinking e",
        "context 1130",
        "usage-live 125 5",
        "session s1",
        "usage 1125 5 1000 0 2",
        "error Grok stopped at its turn limit before it finished.",
      ],
    ],
    [
      "kimi",
      [
        { role: "meta", type: "message", content: "1.0" },
        { role: "assistant", content: "One" },
        { type: "message", text: "Two" },
        { type: "turn_completed", session_id: "s1" },
      ],
      ["context-window k3 256000 true", "text One", "text Two", "session s1"],
    ],
    [
      "opencode",
      [part("reasoning", { text: "Hm" }), part("text", { text: "<think>\nSo\n</think>\n\nHi" }), step],
      [...opening, "thinking Hm", "thinking So", "text Hi", ...charged],
    ],
    [
      "opencode",
      [part("tool_use", { tool: "bash", callID: "c1", state: rejected }), step],
      [
        ...opening,
        "tool bash ls c1",
        "tool-ended c1",
        "tool-refused c1",
        ...charged,
        "error OpenCode stopped before it finished: it needed an approval that could not be asked for in this turn.",
      ],
    ],
    [
      "opencode",
      [{ type: "error", sessionID: "s1", error: { data: { message: "No." } } }],
      [...opening, "error No."],
    ],
  ];
  for (const [id, prints, expected] of cases) {
    const { cli, sent, events } = await puppetEngine().begin({ choiceId: ACP_CHOICES[id] });
    cli.print(...prints);
    cli.close(0);
    const { ok } = await sent;
    assert.deepEqual(linesOf(events), expected);
    assert.equal(ok, !expected.at(-1)?.startsWith("error"));
  }
});

test("a row shows what OpenCode's call changed, with secrets masked, and nothing when it failed", async () => {
  const maskSecrets = (value: unknown) => JSON.parse(JSON.stringify(value).replaceAll("hunter2", "***"));
  const { cli, all } = await puppetEngine().begin({ choiceId: ACP_CHOICES.opencode, maskSecrets });
  const input = { filePath: "/a", content: "hunter2\n" };
  for (const state of [
    { input, metadata: { exists: false } },
    { input, metadata: { diff: "--- /a\n+++ /a\n@@ -1 +1 @@\n-one\n+two\n" } },
    { input, metadata: { exists: false }, error: "The disk is full." },
  ])
    cli.print({ type: "tool_use", part: { tool: "write", state } });
  assert.deepEqual(
    all("tool-edit").map(({ edit }) => edit.files[0]?.hunks[0]?.lines),
    [["+***"], ["-one", "+two"]],
  );
});

test("OpenCode's messages stay apart, and its own summary of a full chat is left out, but no answer that looks like one", async () => {
  const summary = [
    "## Objective\n- Ship",
    "\n## Important Details\n## Work State\n",
    "## Next Move\n## Relevant Files\n- a.ts",
  ];
  const cases: [messages: Record<string, string[]>, texts: string[]][] = [
    [{ m1: ["One", "."], m2: summary, m3: ["Two."] }, ["One.", "Two."]],
    [{ m1: summary, m2: ["#", "# Object", "s\nThree."] }, ["## Objects\nThree."]],
    [{ m1: ["## Objective", "\nTo ship."] }, ["## Objective\nTo ship."]],
    [{ m1: ["One."], m2: summary }, ["One."]],
    [{ m1: ["One."], m2: ["<think>\nSum it up.\n</think>\n\n", ...summary] }, ["One."]],
  ];
  for (const [messages, texts] of cases) {
    const { begin, puppets } = puppetEngine();
    const { all } = await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode });
    const cli = await serveUntil(puppets);
    for (const [messageId, pieces] of Object.entries(messages))
      for (const text of pieces)
        cli.print(
          acp.update({ sessionUpdate: "agent_message_chunk", messageId, content: { type: "text", text } }),
        );
    await answerLast(cli, { stopReason: "end_turn" });
    assert.deepEqual(
      [
        all("text").map(({ text }) => text),
        all("delta")
          .map(({ channel, text }) => (channel === "text" ? text : ""))
          .join(""),
      ],
      [texts, texts.join("")],
    );
    assert.equal(all("summed-up").length, Object.values(messages).flat().includes(summary[0]!) ? 1 : 0);
  }
});

test("what a model thinks aloud, between tags at the head of a message of OpenCode's, is told as its thoughts", async () => {
  const cases: [pieces: string[], saved: string[]][] = [
    [["<think>\nA < b.\n</think>\n\nDone."], ["thinking A < b.", "text Done."]],
    [
      ["\n<", "think>", "\nA ", "<", "b>", ".</", "think", ">\n", "\nDone", "."],
      ["thinking A <b>.", "text Done."],
    ],
    [["<think>\nCut sh", "ort"], ["thinking Cut short"]],
    [["<th", "ead> and <think> are tags."], ["text <thead> and <think> are tags."]],
    [["<"], ["text <"]],
  ];
  for (const [pieces, saved] of cases) {
    const { begin, puppets } = puppetEngine();
    const { events } = await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode });
    const cli = await serveUntil(puppets);
    for (const text of pieces)
      cli.print(
        acp.update({
          sessionUpdate: "agent_message_chunk",
          messageId: "m1",
          content: { type: "text", text },
        }),
      );
    await answerLast(cli, { stopReason: "end_turn" });
    const told = events.flatMap((event) =>
      event.kind === "thinking" || event.kind === "text" ? `${event.kind} ${event.text.trim()}` : [],
    );
    assert.deepEqual(told, saved);
  }
});

test("each of OpenCode's calls is one row, above its card, and its cost is marked as the session's", async () => {
  const { begin, puppets } = puppetEngine();
  const { events } = await begin({
    ...CHAT,
    choiceId: ACP_CHOICES.opencode,
    fullPermissions: false,
    approval: "auto",
  });
  const cli = await serveUntil(puppets);
  const call = (toolCallId: string, title: string, more: object) =>
    acp.update({ sessionUpdate: "tool_call_update", toolCallId, title, ...more });
  const cost = (used: number, amount: number) =>
    acp.update({ sessionUpdate: "usage_update", used, size: 9000, cost: { amount } });
  cli.print(
    acp.text("First."),
    call("c1", "bash", { sessionUpdate: "tool_call", rawInput: { cwd: "/" } }),
    call("c1", "ls", { rawInput: { command: "ls", cwd: "/" } }),
    call("c1", "ls -l", { status: "completed" }),
    call("c2", "Edit File", { sessionUpdate: "tool_call", kind: "edit" }),
    call("c2", "Edit a.txt", { status: "failed", locations: [{ path: "/a.txt" }] }),
    acp.text("Then."),
    call("c3", "write", { sessionUpdate: "tool_call", rawInput: {} }),
    acp.asks(0, {
      toolCallId: "c3",
      kind: "edit",
      rawInput: { filepath: "/b" },
      locations: [{ path: "/b" }],
    }),
    call("c3", "write", { rawInput: { filePath: "/b" } }),
    cost(700, 0.02),
    cost(0, 0.05),
  );
  await answerLast(cli, {
    usage: { inputTokens: 100, outputTokens: 30, thoughtTokens: 20, cachedReadTokens: 600 },
  });
  assert.deepEqual(
    linesOf(events).filter((line) => !/^(opening|approval-closed)/.test(line)),
    [
      "session s1",
      "text First.",
      "tool bash ls c1",
      "tool-ended c1",
      "tool edit a.txt c2",
      "tool-ended c2",
      "text Then.",
      "tool write b c3",
      "approval [object Object]",
      "context-window a/m 9000 true",
      "context 700",
      "usage 700 50 600 0 0",
      "usage 0 0 0 0 0.05 true",
    ],
  );
});
