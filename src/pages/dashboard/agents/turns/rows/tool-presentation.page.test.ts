import { assert, test } from "../../../../../../test/pages/harness.ts";
import { agentToolPhrase } from "./tool-phrases.ts";
import { toolPresentation, toolSaid } from "./tool-presentation.ts";

test("a tool is known by its name", () => {
  for (const [name, text, wanted] of [
    ["Bash", "\n ls -la\npwd · List files", "shell Bash ls -la"],
    ["exec_command", "ls · no description", "shell Shell ls · no description"],
    ["mcp__google_drive__search", "", "connector Google Drive mcp__google_drive__search"],
    ["mcp__playwright__click", "x", "browser Browser x"],
    ["js", "await page.goto(url)", "browser Browser await page.goto(url)"],
    ["js", "homepage.draw()", "other js homepage.draw()"],
    ["Grep", "x", "file Search x"],
    ["read_file", "x", "file Read x"],
    ["apply_patch", "x", "file Edit x"],
    [undefined, "", "other tool tool"],
  ] as const) {
    const { kind, label, preview } = toolPresentation({ name, text });
    assert.equal(`${kind} ${label} ${preview}`, wanted);
  }
});

test("a dot inside a command is not taken for the start of its description", () => {
  assert.deepEqual(toolSaid({ name: "Bash", text: "echo a · b · Print" }), {
    said: "Print",
    command: "echo a · b",
  });
  assert.equal(toolSaid({ name: "Bash", text: "cat <<E\na · b\nE" }), null);
});

test("a helper's tool reads as a phrase", () => {
  const names = [
    "Read",
    "read",
    " ",
    "constructor",
    "mcp__team_tracker__search_issues",
    "mcp__claude_ai_Gmail__send",
  ];
  const phrases = [
    "Reading a file",
    "Using read",
    "",
    "Using constructor",
    "Using team tracker",
    "Using Gmail",
  ];
  assert.deepEqual(names.map(agentToolPhrase), phrases);
});
