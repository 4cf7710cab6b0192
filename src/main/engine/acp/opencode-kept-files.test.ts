import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { repository } from "../../../../test/git.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { namesKeptFile } from "./opencode-kept-files.ts";

test("a look is no mere look when it names a file that OpenCode may not read unasked", (t) => {
  const top = repository(scratchFolder(t));
  for (const file of [".env", ".env.example", "a.pem", "README.md", "shop/private/notes.txt", "shop/env"])
    writeWhole(join(top, file), "");
  const read = {
    "*": "allow",
    "*.env": "ask",
    "*.env.*": "ask",
    "*.env.example": "allow",
    "**.pem": "deny",
    "shop/private/*": "deny",
  };
  const OPENCODE_CONFIG_CONTENT = JSON.stringify({ permission: { "read *": read } });
  const cases: [line: string, isKept: boolean][] = [
    ["cat ../README.md ../a.pem 2>/dev/null", true],
    ["sed -n 1,5p '../a.pem'", true],
    ["git show HEAD:../a.pem", true],
    ["cd private && cat notes.txt", true],
    ["ls; head -3 ../.env", true],
    ["cat ../.env.example env", false],
    ["grep -rn process.env ..", false],
    ["grep ../a.pem ../README.md", false],
    ["find .. -name '*.pem'", false],
    ["ls private", false],
  ];
  for (const [line, isKept] of cases)
    assert.equal(namesKeptFile(line, join(top, "shop"), { OPENCODE_CONFIG_CONTENT }), isKept, line);
});
