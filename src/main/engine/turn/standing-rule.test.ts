import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { card } from "../../../common/rules/approvals/approval-card.ts";
import { AllowedForChat, standingRule } from "./standing-rule.ts";

test("a yes for the chat to a command ends once a file that it names has changed", (t) => {
  const cwd = mkdtempSync(join(tmpdir(), "standing-"));
  t.after(() => rmSync(cwd, { recursive: true }));
  const script = join(cwd, "sub", "my run.sh");
  mkdirSync(join(cwd, "sub"));
  const commands = [
    `sub/my\\ run.sh --fast`,
    `PORT=1 sh "sub/my run.sh">/dev/null`,
    `/bin/bash -lc 'cd sub && "./my run.sh"; true'`,
    `cd sub; sh '${script}'`,
    "git push",
  ];
  const isAllowed = commands.map((detail) => {
    writeFileSync(script, "one");
    const rule = () => standingRule(card({ kind: "command", detail, canSession: true }), cwd, "/home/me")!;
    const allowed = new AllowedForChat();
    allowed.add(rule());
    const before = allowed.has(rule());
    writeFileSync(script, "changed");
    return [before, allowed.has(rule())];
  });
  assert.deepEqual(isAllowed, [...Array(4).fill([true, false]), [true, true]]);
});
