import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { type TestContext, test } from "node:test";
import { hostOs } from "../../src/main/base/system.ts";
import { newComputer } from "../app.ts";
import { scratchFolder } from "../folders.ts";

// On other systems the PATH can't replace the system's tool.
const linuxOnly = { skip: hostOs() !== "linux" };

/** A computer whose secret service keeps its one secret in a file. */
async function withSecretService(t: TestContext, env: Record<string, string> = {}) {
  const tools = scratchFolder(t);
  const kept = join(tools, "kept");
  const tool = `#!/bin/sh\nif [ "$1" = store ]; then cat > '${kept}'; else cat '${kept}'; fi\n`;
  writeFileSync(join(tools, "secret-tool"), tool, { mode: 0o755 });
  return {
    kept,
    computer: await newComputer(t, { env: { PATH: tools + delimiter + process.env.PATH, ...env } }),
  };
}

test("an app under test stays out of the computer's secret service", linuxOnly, async (t) => {
  const { kept, computer } = await withSecretService(t);
  const { secrets } = (await computer.open()).app.host;
  assert.equal(secrets.decrypt(secrets.encrypt("hunter22")), "hunter22");
  assert.equal(existsSync(kept), false);
});

test("any other keeps its key there, and finds it again after a restart", linuxOnly, async (t) => {
  const { kept, computer } = await withSecretService(t, { TAMSEL_SYSTEM_VAULT: "" });
  const first = await computer.open();
  const encrypted = first.app.host.secrets.encrypt("hunter22");
  await first.quit();

  assert.equal((await computer.open()).app.host.secrets.decrypt(encrypted), "hunter22");
  assert.ok(
    !readFileSync(join(computer.dataDir, "secret-key.json"), "utf8").includes(readFileSync(kept, "utf8")),
  );
});
