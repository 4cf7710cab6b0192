import assert from "node:assert/strict";
import { test } from "node:test";
import { AllowedForChat } from "../turn/allowed-for-chat.ts";
import { ruleForClaude } from "./claude-rule.ts";

const commit = (message: string) => `git commit -m "$(cat <<'EOF'\n${message}\nEOF\n)"`;

test("a yes for the chat to a command of Claude's covers what its rules name, and nothing that is put into it", () => {
  const place = { maskSecrets: (value: unknown) => value, cwd: "/", home: "/home/ada" };
  const ruleFor = (command: string, rules: string[], ...more: object[]) => {
    const proposed = rules.map((ruleContent) => ({ toolName: "Bash", ruleContent }));
    const permission_suggestions = [{ type: "addRules", behavior: "allow", rules: proposed }, ...more];
    return ruleForClaude({ tool_name: "Bash", input: { command }, permission_suggestions }, place);
  };
  const allowed = new AllowedForChat();
  const yeses: [string, string[]][] = [
    ["npm test", ["npm test *"]],
    ["git commit -m x", ["git commit *"]],
    ["git add a; sh", ["git add *", "sh"]],
    ["python3", ["python3"]],
  ];
  for (const [command, rules] of yeses) allowed.add(ruleFor(command, rules)!);

  const outside = { toolName: "Read", ruleContent: "//tmp/**" };
  const cases: [command: string, rules: string[], isCovered: boolean, more?: object][] = [
    ["cd sub && npm test --watch 2>&1 | tail -5", ["npm test *"], true],
    [commit("It's (done) $x; `y`"), ["git commit *"], true],
    ["python3", ["python3"], true],
    ["npm test; npm run build", ["npm test *", "npm run *"], false],
    ["cd /tmp && npm test", ["npm test *"], false, { type: "addRules", behavior: "allow", rules: [outside] }],
    ["sort -o a b; npm test", ["npm test *"], false, { type: "setMode", mode: "acceptEdits" }],
    // Whatever Claude has no rule for, or proposes none for.
    ["npm test; eval x", ["npm test *"], false],
    ["npm test > a", ["npm test *"], false],
    ["echo 'rm -r src' | sh", ["sh"], false],
    ["sh < a", ["sh"], false],
    ["echo x | python3", ["python3"], false],
    ["shred a", ["sh"], false],
    // Each only looks like the text of a message.
    [commit("x\nEOF) ; rm -r src; (\n"), ["git commit *"], false],
    [`git commit -m '"$(cat <<'EOF'\n' ; rm -r src ; '\nEOF\n)"'`, ["git commit *"], false],
    // A star in it stands for anything, as Claude takes it.
    ["rm -r build/*", ["rm -r build/*"], false],
  ];
  for (const [command, rules, isCovered, ...more] of cases) {
    const rule = ruleFor(command, rules, ...more.flatMap((each) => each ?? []));
    assert.equal(Boolean(rule && allowed.has(rule)), isCovered, command);
  }
  assert.equal(ruleFor("rm -r build/*", ["rm -r build/*"]), null);
});
