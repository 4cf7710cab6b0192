import assert from "node:assert/strict";
import { test } from "node:test";
import { ruleForClaude } from "./claude-rule.ts";

test("a yes for the chat covers what the app declares, and never what Claude proposes", () => {
  const place = {
    cwd: "/shop",
    addedFolders: ["/notes"],
    home: "/home/ada",
    hasPosixShell: true,
    guardsLooks: false,
  };
  const buttonFor = (tool_name: string, input: object, more: object = {}) => {
    const rules = [{ toolName: tool_name, ruleContent: "git *" }];
    const permission_suggestions = [{ type: "addRules", behavior: "allow", rules }];
    const rule = ruleForClaude({ tool_name, input, permission_suggestions, ...more }, place);
    return rule ? rule.words : rule;
  };
  const edits = { permission_suggestions: [{ type: "setMode", mode: "acceptEdits" }] };
  const browser = "mcp__tamsel_browser__browser";
  const step = (action: string) => ({ steps: [{ action }] });
  const cases: [tool: string, input: object, more: object, button: string | null | undefined][] = [
    ["Bash", { command: "git config a.b c" }, {}, "this command"],
    ["Bash", { command: "git add a" }, {}, "git add"],
    ["Bash", { command: "git add a" }, { isAskedEachTime: true }, null],
    ["Edit", { file_path: "/shop/a" }, edits, "edits in this project"],
    ["Edit", { file_path: "/notes/a" }, edits, "edits in /notes"],
    ["Edit", { file_path: "/notes/.git/config" }, edits, null],
    [browser, step("goto"), {}, "looking at web pages"],
    [browser, step("click"), {}, "clicking and typing on any web page"],
    // Claude keeps to these by itself.
    ["mcp__notes__add", {}, {}, undefined],
  ];
  for (const [tool, input, more, button] of cases)
    assert.equal(buttonFor(tool, input, more), button, JSON.stringify([tool, input]));
});
