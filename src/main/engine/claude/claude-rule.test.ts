import assert from "node:assert/strict";
import { test } from "node:test";
import { AllowedForChat } from "../turn/allowed-for-chat.ts";
import { readingIn, ruleForClaude } from "./claude-rule.ts";

const place = {
  cwd: "/shop",
  addedFolders: ["/notes"],
  home: "/home/ada",
  hasPosixShell: true,
  page: { url: "https://a.test/b", outline: [] },
};

test("a yes for the chat covers what the app declares, and never what Claude proposes", () => {
  const buttonFor = (tool_name: string, input: object, more: object = {}) => {
    const rules = [{ toolName: tool_name, ruleContent: "git *" }];
    const permission_suggestions = [{ type: "addRules", behavior: "allow", rules }];
    const request = { tool_name, input, permission_suggestions, ...more };
    return ruleForClaude(request, { place, allowed: new AllowedForChat() })?.words ?? null;
  };
  const browser = "mcp__tamsel_browser__browser";
  const step = (action: string, url?: string) => ({ steps: [{ action, url }] });
  const cases: [tool: string, input: object, more: object, button: string | null][] = [
    ["Bash", { command: "git config a.b c" }, {}, "this command"],
    ["Bash", { command: "git add a" }, {}, "git add"],
    ["Monitor", { command: "git add a" }, {}, "git add"],
    ["Bash", { command: "git add a" }, { isAskedEachTime: true }, null],
    ["Edit", { file_path: "/shop/a" }, {}, "edits in this project"],
    ["Edit", { file_path: "/shop/a" }, { decision_reason: "A delicate file" }, null],
    ["Edit", { file_path: "/notes/a" }, {}, "edits in /notes"],
    ["Edit", { file_path: "/notes/.git/config" }, {}, null],
    [browser, step("goto", "localhost:3000"), {}, "looking at pages of localhost:3000"],
    [browser, step("find"), {}, "looking at the open page"],
    [browser, step("click"), {}, "clicking and typing on a.test"],
    ["WebFetch", { url: "https://a.test/b" }, {}, "a.test"],
    ["mcp__notes__add", {}, {}, "any use of this tool"],
    ["ComesNextMonth", {}, {}, null],
  ];
  for (const [tool, input, more, button] of cases)
    assert.equal(buttonFor(tool, input, more), button, JSON.stringify([tool, input]));
});

test("a yes to read a file elsewhere covers its folder, but none where keys may lie", () => {
  const covered = (yes: string | { attached: string }, later: string[]) => {
    const allowed = new AllowedForChat();
    const ruleFor = (asked: string) => {
      const read = { tool_name: "Read", input: { file_path: asked } };
      const request = asked.startsWith("/") ? read : { tool_name: "Bash", input: { command: asked } };
      return ruleForClaude(request, { place, allowed })!;
    };
    allowed.add(typeof yes === "string" ? ruleFor(yes) : readingIn(yes.attached));
    return later.filter((path) => allowed.has(ruleFor(path)));
  };
  const home = [
    "/home/ada/notes.txt",
    "/home/ada/other.txt",
    "/home/ada/.ssh/id_rsa",
    "/home/ada/work/b/c.ts",
  ];
  assert.deepEqual(covered("/home/ada/notes.txt", home), ["/home/ada/notes.txt"]);
  assert.deepEqual(covered({ attached: "/home/ada/notes.txt" }, home), ["/home/ada/notes.txt"]);
  assert.deepEqual(covered("/home/ada/.ssh/known_hosts", home), []);
  const work = [
    "/home/ada/work/b/c.ts",
    "/home/ada/work/.env",
    "/home/ada/work/.git/config",
    "/home/ada/notes.txt",
  ];
  assert.deepEqual(covered("/home/ada/work/a.ts", work), ["/home/ada/work/b/c.ts"]);
  const shown = ["cat /home/ada/work/b/c.ts", "sed -n '1,9p' /home/ada/work/a.ts"];
  const more = [
    ...work.slice(1).map((path) => `cat ${path}`),
    "cat /home/ada/work/b/../../notes.txt",
    "cat /home/ada/work/a.ts /home/ada/notes.txt",
    "cat /home/ada/work/a.ts > /home/ada/work/b.ts",
  ];
  assert.deepEqual(covered("/home/ada/work/a.ts", [...shown, ...more]), shown);
});
