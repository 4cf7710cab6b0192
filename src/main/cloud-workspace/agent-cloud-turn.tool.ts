/** Runs one agent turn for the worker in a CLI process of its own, and writes each event as a line. */
import type { ChildProcess } from "node:child_process";
import { textOf } from "../../common/rules/loose-json.ts";
import { systemClock as clock } from "../base/clock.ts";
import { stopChild } from "../base/programs/process-group.ts";
import { createAgentModels } from "../clis/catalog/index.ts";
import { createAgentShell } from "../clis/launch/index.ts";
import { type AgentOptions, createHeadlessEngine } from "../engine/index.ts";
import { readOrder, STOPPED_CODE } from "./inputs.ts";

const children: ChildProcess[] = [];
const write = (message: object, then?: () => void) =>
  process.stdout.write(`${JSON.stringify(message)}\n`, then);

function exit(code: number): never {
  for (const child of children) stopChild(child, "SIGKILL");
  process.exit(code);
}

async function runTurn() {
  const { text, options } = await readOrder(256 * 1024);
  const shell = createAgentShell({ env: { ...process.env, SHELL: "/bin/bash" } });
  const ownership = { ownChildProcess: (child: ChildProcess) => void children.push(child), remember() {} };
  const engine = createHeadlessEngine({
    shell,
    models: createAgentModels({ clock }),
    // The data folder is needed only below full access, and turns in the cloud always have full access.
    dataDir: "",
    clock,
    ownership,
    reportError() {},
  });
  await shell.warmLoginPath();
  const agent = engine.createAgent({ ...(options as AgentOptions), warm: false });
  agent.on("event", (event) => write({ type: "event", event }));
  const { ok, sessionId, error } = await agent.send(textOf(text));
  return { ok, sessionId: sessionId || agent.sessionId, error };
}

process.stdin.on("end", () => exit(STOPPED_CODE));
process.on("SIGTERM", () => exit(STOPPED_CODE));
const result = await runTurn().catch(() => ({ ok: false, error: "The cloud agent failed." }));
write({ type: "result", result }, () => exit(result.ok ? 0 : 1));
