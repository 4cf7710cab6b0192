import assert from "node:assert/strict";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { forgetMissingTemporaryFolder } from "./temporary-folder.ts";

test("a temporary folder that is gone is not used, and one that is there stays", () => {
  const env: Record<string, string> = { TMPDIR: join(tmpdir(), "gone"), TMP: tmpdir(), HOME: "/gone" };
  forgetMissingTemporaryFolder(env);
  assert.deepEqual(env, { TMP: tmpdir(), HOME: "/gone" });
});
