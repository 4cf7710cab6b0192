import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { card } from "../../../common/rules/approvals/approval-card.ts";
import { AllowedForChat } from "./allowed-for-chat.ts";
import { standingRule } from "./standing-rule.ts";

test("a yes for the chat to a command ends once a file that it names has changed", (t) => {
  const cwd = scratchFolder(t);
  const script = join(cwd, "sub", "deploy.sh");
  mkdirSync(join(cwd, "sub", "deeper"), { recursive: true });
  symlinkSync(".", join(cwd, "loop"));
  const ruleFor = (detail: string) =>
    standingRule(card({ kind: "command", detail, canSession: true }), cwd, "/home/me");
  const lasting = [
    "npm test",
    "git push origin main",
    "node scripts/x.mjs",
    "cargo build --release",
    "/usr/bin/bash -lc 'cd sub && PORT=1 npm run build 2>&1 | tail -20'",
  ];
  const untilChanged = [
    "sub/deploy.sh --fast",
    "PORT=1 sh 'sub/dep'loy.sh >/dev/null",
    "/bin/bash -lc 'cd sub && ./deploy.sh; true'",
    "make -C sub -fdeploy.sh",
    `cd sub; sh "${script}"`,
    "cd sub && cd deeper && ../deploy.sh",
  ];
  // In each the shell, or a program that is told it, could put the name together.
  const never = [
    "X=sub/deploy; sh $X.sh",
    "sh sub/*.sh",
    "sh sub/deploy.{sh,bat}",
    "sh <<E\nsub/deploy.sh\nE",
    "sh -c 'sh \"sub/dep\"loy.sh' now",
    "echo sub/depXloy.sh | tr -d X | sh",
    "find sub -name 'dep*' -exec sh {} +",
    "cd && ./deploy.sh",
    "cd loop && ./deploy.sh",
    `sh ${"x".repeat(300)}`,
  ];
  const outcomes = [...lasting, ...untilChanged, ...never].map((command) => {
    writeFileSync(script, "one");
    const rule = ruleFor(command);
    if (!rule) return [command, "never"];
    const allowed = new AllowedForChat();
    allowed.add(rule);
    const before = allowed.has(ruleFor(command)!);
    writeFileSync(script, "changed");
    return [command, before, allowed.has(ruleFor(command)!)];
  });
  assert.deepEqual(outcomes, [
    ...lasting.map((command) => [command, true, true]),
    ...untilChanged.map((command) => [command, true, false]),
    ...never.map((command) => [command, "never"]),
  ]);
});
