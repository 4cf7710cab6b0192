/** An app for a test to kill. It runs a chat turn and a one-shot run of each message, and says when all have spoken. */
import { systemClock } from "../../../base/clock.ts";
import { createAgentModels } from "../../catalog/index.ts";
import { createAgentShell } from "../../launch/index.ts";
import { createEngine } from "../engine.ts";

const engine = createEngine({
  shell: createAgentShell(),
  models: createAgentModels(),
  clock: systemClock,
  reportError: console.error,
});

function untilItSpeaks(message: string, warm: boolean): Promise<void> {
  const agent = engine.createAgent({ choiceId: "claude:opus", warm, warmKey: message, timeoutMs: 0 });
  void agent.send(message);
  return new Promise((resolve) => agent.on("event", ({ kind }) => kind === "text" && resolve()));
}

const messages = process.argv.slice(2);
await Promise.all(messages.flatMap((message) => [true, false].map((warm) => untilItSpeaks(message, warm))));
console.log("ready");
