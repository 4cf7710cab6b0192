/**
 * An app for a test to kill. It runs a chat turn and a one-shot run of each message, or asks Codex about itself, and says
 * when all have spoken.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { until } from "../../../../test/until.ts";
import { createAgentModels } from "../../clis/catalog/index.ts";
import { createLiveLists } from "../../clis/catalog/lists/live-lists.ts";
import { createShellRunner } from "../../clis/install/shell-runner.ts";
import { createAgentShell } from "../../clis/launch/index.ts";
import { statusFor } from "../../clis/logins/agent-auth.ts";
import { createHeadlessEngine } from "../../engine/headless-engine.ts";
import { systemClock } from "../clock.ts";

const shell = createAgentShell();
const models = createAgentModels();
const engine = createHeadlessEngine({
  shell,
  models,
  dataDir: shell.home,
  clock: systemClock,
  reportError: console.error,
});

function untilItSpeaks(message: string, warm: boolean): Promise<void> {
  const agent = engine.createAgent({ choiceId: "claude:opus", warm, keptFor: message, timeoutMs: 0 });
  void agent.send(message);
  return new Promise((resolve) => agent.on("event", ({ kind }) => kind === "text" && resolve()));
}

/** Each question's process adds a line to the file. */
async function askCodex(): Promise<void> {
  void createLiveLists({ shell, models, dataDir: shell.home, log: console.error }).readCliCatalog("codex");
  void statusFor(shell, "codex", {});
  void createShellRunner(shell, systemClock).versionOf("codex");
  await until(() => readFileSync(join(shell.home, "asked"), "utf8").split("\n").length > 3);
  await setImmediate();
}

const messages = process.argv.slice(2);
if (messages.length === 0) await askCodex();
await Promise.all(messages.flatMap((message) => [true, false].map((warm) => untilItSpeaks(message, warm))));
console.log("ready");
