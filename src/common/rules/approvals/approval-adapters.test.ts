import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { acpDecisionSent, acpReply, fromAcp } from "./approval-acp.ts";
import { BROWSER, claudeReply, fromClaude } from "./approval-claude.ts";
import { codexAnswer, fromCodex } from "./approval-codex.ts";
import { fromMuse, museDecision, museDecisionSent } from "./approval-muse.ts";

const DECISIONS = ["allow", "session", "deny", "cancel"] as const;

function check(cases: [ApprovalCard | null, Partial<ApprovalCard>][]): void {
  for (const [card, expected] of cases) assert.deepEqual(card, { ...card, ...expected });
}

test("Claude's requests as cards", () => {
  const ask = (tool_name: string, input: object, more = {}) => fromClaude({ tool_name, input, ...more });
  const edits = [
    { old_string: "a", new_string: "" },
    { old_string: "b", new_string: "c" },
  ];
  check([
    // What the agent says of its command must not take the place of a warning, nor pass for one.
    [
      ask("Bash", { command: "ls", description: "Lists" }, { decision_reason: "Leads out" }),
      { title: "Run a command", detail: "ls", note: "Leads out", said: "Lists", reasonReaches: true },
    ],
    [
      ask("Monitor", { command: "a\nb", timeout_ms: 1 }, { cwd: "/sub" }),
      { title: "Run a command", detail: "a\nb", cwd: "/sub" },
    ],
    [ask("Bash", {}, { blocked_path: "/etc" }), { note: "Outside the project: /etc" }],
    [ask("Write", { file_path: "a", content: "x" }), { kind: "create", diffs: [{ path: "a", new: "x" }] }],
    [
      ask("MultiEdit", { file_path: "a", edits }),
      {
        title: "Edit a file",
        diffs: [
          { path: "a", old: "a", new: "" },
          { path: "a", old: "b", new: "c" },
        ],
      },
    ],
    [
      ask("WebFetch", { url: "u", prompt: "prices" }),
      { kind: "fetch", detail: "u", said: "To find: prices" },
    ],
    [ask("Read", { file_path: "/notes/a" }), { title: "Read a file", detail: "/notes/a" }],
    [
      ask(BROWSER, {
        steps: [
          { action: "goto", url: "u" },
          { action: "upload", ref: "e1", paths: ["a"] },
        ],
      }),
      { title: "Use the browser", detail: 'goto u\nupload e1 ["a"]' },
    ],
    [ask("mcp__x", { a: 1 }, { display_name: "Notes" }), { title: "Use Notes", detail: '{\n  "a": 1\n}' }],
    [fromClaude({}), { title: "Use a tool" }],
  ]);
});

test("a card of Claude's shows what a file loses, and each place that changes", () => {
  const change = (tool_name: string, input: object, now?: string | null) => {
    const { title, note, diffs } = fromClaude({ tool_name, input: { file_path: "a", ...input } }, now);
    return [title, note, diffs?.[0]];
  };
  const everywhere = { old_string: "1", new_string: "$&", replace_all: true };
  const notebook = JSON.stringify({ cells: [{ id: "x", source: ["one\n", "two"] }, { source: "three" }] });
  const cell = (cell_id: string, edit_mode: string) => ({
    notebook_path: "a",
    cell_id,
    edit_mode,
    new_source: "",
  });
  const cases: [unknown[], unknown[]][] = [
    [
      change("Write", { content: "x" }, "1\n2"),
      ["Replace a file", undefined, { path: "a", old: "1\n2", new: "x" }],
    ],
    [
      change("Write", { content: "x" }, null),
      ["Replace a file", "What the file holds now can't be shown.", { path: "a", new: "x" }],
    ],
    [
      change("Edit", everywhere, "1 1\n2\n1"),
      [
        "Edit a file in 3 places",
        undefined,
        { path: "a", text: "Line 1\n- 1 1\n+ $& $&\nLine 3\n- 1\n+ $&" },
      ],
    ],
    [
      change("Edit", { ...everywhere, old_string: "1\n2" }, "1\n2\n1\n2"),
      ["Edit a file in 2 places", undefined, { path: "a", old: "1\n2", new: "$&" }],
    ],
    [
      change("NotebookEdit", cell("x", "delete"), notebook),
      ["Delete a notebook cell", undefined, { path: "a", old: "one\ntwo" }],
    ],
    [
      change("NotebookEdit", cell("cell-1", "replace"), notebook),
      ["Edit a notebook cell", undefined, { path: "a", old: "three", new: "" }],
    ],
  ];
  for (const [shown, expected] of cases) assert.deepEqual(shown, expected);
});

test("a no to Claude says why", () => {
  assert.match(JSON.stringify(claudeReply({}, "deny", "  ")), /"deny".*Do not try another way/);
  assert.match(JSON.stringify(claudeReply({}, "cancel")), /"deny".*stopped the turn/);
});

test("Codex's requests as cards, and its replies", () => {
  const change = (params: Record<string, unknown>, ...paths: string[]) =>
    fromCodex(
      "item/fileChange/requestApproval",
      params,
      paths.map((path) => ({ path, kind: { type: "add" }, diff: "+x" })),
    );
  check([
    [
      fromCodex("item/commandExecution/requestApproval", { command: ["ls", "-l"], cwd: "/a" }),
      { detail: "ls -l", cwd: "/a" },
    ],
    [
      fromCodex("item/commandExecution/requestApproval", { command: `/bin/bash -c "echo \\"it's\\""` }),
      { detail: `echo "it's"` },
    ],
    [fromCodex("item/commandExecution/requestApproval", { reason: "Safe" }), { said: "Safe" }],
    [
      change({ grantRoot: "/b" }),
      { title: "Edit a file", detail: "Files in this project", note: "Write access to /b" },
    ],
    [change({}, "a"), { kind: "create", diffs: [{ path: "a", new: "+x" }] }],
    [change({}, "a", "b"), { title: "Edit files", detail: "a\nb" }],
    [
      fromCodex("applyPatchApproval", {}, [
        { path: "a", kind: { type: "update", move_path: "b" }, diff: "x" },
      ]),
      { title: "Move a file", detail: "Move a to b" },
    ],
    [
      fromCodex("applyPatchApproval", {}, [{ path: "a", kind: { type: "add" }, diff: "x", now: "y" }]),
      { title: "Replace a file", diffs: [{ path: "a", old: "y", new: "x" }] },
    ],
  ]);
  assert.equal(fromCodex("item/tool/requestUserInput", {}), null);
  assert.deepEqual(
    DECISIONS.map((decision) => codexAnswer("item/fileChange/requestApproval", decision)),
    ["accept", "accept", "decline", "cancel"].map((decision) => ({ decision })),
  );
});

/** Of a Markdown file, whose lines can look like a patch's own. */
const CHANGES = "@@ -1,2 +1,1 @@\n---\n--- two\n@@ -9,1 +8,1 @@\n-x\n+@@ y\n";
const patchOf = (path: string, changes: string) =>
  `Index: ${path}\n${"=".repeat(67)}\n--- ${path}\n+++ ${path}\n${changes}`;

test("ACP requests as cards", () => {
  const ask = (toolCall: object, cli = "kimi") => fromAcp({ toolCall }, cli);
  const patch = (...files: object[]) => ask({ kind: "edit", rawInput: { files } }, "opencode");
  const said = [{ type: "content", content: { type: "text", text: "requesting approval to  use it" } }];
  check([
    [ask({ rawInput: { command: "rm *", workdir: "sub" } }), { detail: "rm *", cwd: "sub" }],
    [ask({ title: "Run tests" }, "grok"), { kind: "command", detail: "Run tests", denyEnds: true }],
    [
      ask({ title: "Runway", content: said }),
      { kind: "other", said: "Runway", detail: "use it", denyEnds: false },
    ],
    [ask({ kind: "search", title: "Web search", rawInput: { query: "q" } }), { kind: "search", detail: "q" }],
    [
      ask({ title: "Write", rawInput: { filePath: "a", content: "x" } }),
      { kind: "create", diffs: [{ path: "a", new: "x" }] },
    ],
    [
      ask({ kind: "edit", content: [{ type: "diff", path: "a", oldText: null, newText: "x" }] }),
      { title: "Edit a file", diffs: [{ path: "a", new: "x" }] },
    ],
    [
      ask({ kind: "delete", title: "Write off", rawInput: { path: "a" } }),
      { title: "Delete a file", detail: "a" },
    ],
    [ask({ kind: "move" }), { title: "Move a file" }],
    [
      ask({ kind: "other", title: "/b", rawInput: { filepath: "/b/a.txt", parentDir: "/b" } }, "opencode"),
      { title: "Use a file outside the project", detail: "/b/a.txt" },
    ],
    [
      fromAcp({ toolCall: { kind: "read", title: "read" }, told: { filePath: ".env" } }, "opencode"),
      { kind: "other", title: "Read a file", detail: ".env" },
    ],
    [
      fromAcp({ toolCall: { kind: "other", title: "disk_wipe" }, told: { path: "/a" } }, "opencode"),
      { kind: "other", title: "Use disk_wipe", detail: '{\n  "path": "/a"\n}' },
    ],
    [patch({ type: "update", filePath: "/a" }), { title: "Edit a file" }],
    [
      // OpenCode has no `content` for a change in indented code.
      ask({ kind: "edit", rawInput: { filepath: "/a", diff: patchOf("/a", CHANGES) } }, "opencode"),
      { title: "Edit a file", diffs: [{ path: "/a", text: CHANGES }] },
    ],
    [
      ask({
        kind: "edit",
        content: [{ type: "diff", path: "/b", oldText: "", newText: "" }],
        rawInput: {
          filepath: "a, b",
          diff: patchOf("/a", CHANGES) + patchOf("/b", ""),
          files: [
            { type: "update", filePath: "/a", patch: patchOf("/a", CHANGES) },
            { type: "add", filePath: "/b", patch: patchOf("/b", "") },
          ],
        },
      }),
      {
        title: "Edit files",
        diffs: [
          { path: "/a", text: CHANGES },
          { path: "/b", text: "" },
        ],
      },
    ],
    [
      ask({
        kind: "edit",
        content: [{ type: "diff", path: "/b", oldText: "", newText: "" }],
        rawInput: { filepath: "/b", diff: patchOf("/b", "") },
      }),
      { diffs: [{ path: "/b", old: "", new: "" }] },
    ],
    [patch({ type: "delete", filePath: "/a" }), { title: "Delete a file", detail: "Delete /a" }],
    [
      patch({ type: "add", filePath: "/a" }, { type: "move", filePath: "/b", movePath: "/c" }),
      { title: "Move and create files", detail: "Move /b to /c" },
    ],
  ]);
});

test("no ACP answer picks a lasting rule, and what is recorded is what was sent", () => {
  const lasting = { optionId: "forever", kind: "allow_always" };
  const once = [lasting, { optionId: "yes", kind: "allow_once" }, { optionId: "no", kind: "reject_once" }];
  const picked = ({ outcome }: ReturnType<typeof acpReply>) =>
    "optionId" in outcome ? outcome.optionId : "-";
  const cases: [object[], string][] = [
    [[...once, { optionId: "always", kind: "allow_always" }], "yes:allow yes:session no:deny -:cancel"],
    [once, "yes:allow yes:allow no:deny -:cancel"],
    [[lasting], "-:deny -:deny -:deny -:cancel"],
  ];
  for (const [options, expected] of cases) {
    const answers = DECISIONS.map(
      (said) => `${picked(acpReply({ options }, said))}:${acpDecisionSent({ options }, said)}`,
    );
    assert.equal(answers.join(" "), expected);
  }
});

test("Muse's requests as cards, and its decisions", () => {
  const plain = [
    { choiceId: "ok", decision: "approved" },
    { decision: "denied" },
    { choiceId: "no", decision: "denied" },
  ];
  const rich = [
    ...plain,
    { choiceId: "chat", scope: "session" },
    { choiceId: "abort", acceptsFeedback: true },
  ];
  const ask = (params: object, availableChoices: object[] = rich) =>
    fromMuse({ ...params, availableChoices });
  check([
    [
      ask({ subject: { kind: "shell", command: "ls" } }),
      { detail: "ls", canSession: true, reasonReaches: true },
    ],
    [ask({ toolName: "bash" }, plain), { kind: "command", canSession: false, reasonReaches: false }],
    [
      ask({ toolName: "write_file", rawArgs: { path: "a", content: "x" } }),
      { kind: "create", diffs: [{ path: "a", new: "x" }] },
    ],
    [
      ask({ subject: { url: "u" }, judgeEscalated: true }),
      { kind: "fetch", canSession: false, note: "Muse could not decide this one itself." },
    ],
  ]);
  assert.deepEqual(museDecision({ availableChoices: rich }, "deny", " Why "), {
    choiceId: "abort",
    feedback: "Why",
  });
  assert.deepEqual(museDecision({ availableChoices: plain }, "cancel", "Why"), { choiceId: "no" });
  assert.equal(museDecision({ availableChoices: plain }, "session"), null);
  assert.deepEqual(
    DECISIONS.map((decision) => museDecisionSent({ availableChoices: plain }, decision)),
    ["allow", "deny", "deny", "cancel"],
  );
});
