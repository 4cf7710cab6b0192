import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { openStage } from "./stage.ts";

test("on a stage a login shell finds the stand-ins first, though the system's profile sets PATH anew", () => {
  const stage = openStage();
  const env = { ...process.env, ...stage.env };
  const variables = execFileSync(env.SHELL!, ["-l", "-c", "/usr/bin/env"], { env, encoding: "utf8" });
  assert.match(variables, /^PATH=[^:]*stand-ins:/m);
  stage.close();
});
