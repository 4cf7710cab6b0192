/** An engine on a turned clock, whose processes say and do only what a test makes them. */
import assert from "node:assert/strict";
import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate, setTimeout } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { type Fields, fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import type { Os } from "../../platform/desktop.ts";
import { upwardsInCheckout } from "../base/files/folders-above.ts";
import { newScratch } from "../base/files/scratch.ts";
import { createAgentModels } from "../clis/catalog/index.ts";
import type { Launch } from "../clis/launch/index.ts";
import type { AgentEvent, EventOf, TurnResult } from "./agent-events.ts";
import type { HeadlessAgent, SendOptions } from "./agent-headless.ts";
import type { AgentOptions } from "./agent-options.ts";
import { createHeadlessEngine, type HeadlessEngineOptions } from "./headless-engine.ts";
import type { AgentWatch, KeptProcess } from "./processes/kept-process.ts";

class Pipe extends EventEmitter {
  writable = true;
  written: string[] = [];
  setEncoding = () => this;
  write = (text: string) => this.written.push(text);
  end = () => this.destroy();
  destroy(): void {
    this.writable = false;
  }
}

export class Puppet extends EventEmitter {
  pid: number | undefined = 4242;
  readonly stdin = new Pipe();
  readonly stdout = new Pipe();
  readonly stderr = new Pipe();
  readonly signals: string[] = [];
  readonly launch: Launch;
  exited = false;

  constructor(launch: Launch = { command: "", args: [], env: {}, cwd: "" }) {
    super();
    this.launch = launch;
  }

  get asChild(): ChildProcess {
    return this as unknown as ChildProcess;
  }

  /** The records that it was sent. */
  get heard(): Fields[] {
    return this.stdin.written.map((line) => fieldsOf(parseJson(line)));
  }

  print(...records: object[]): void {
    for (const record of records) this.stdout.emit("data", `${JSON.stringify(record)}\n`);
  }

  /** Answers the newest control request of this kind. */
  async answer(subtype: string, response: object | "refuse" = {}): Promise<void> {
    const asked = this.heard.findLast((record) => fieldsOf(record.request).subtype === subtype);
    assert.ok(asked, `It was never asked to ${subtype}.`);
    const outcome = response === "refuse" ? { subtype: "error" } : { subtype: "success", response };
    this.print({ type: "control_response", response: { ...outcome, request_id: asked.request_id } });
    await setImmediate();
  }

  /** The process exits, but its pipes stay open, because a child of it still holds them. */
  exit(code: number | null): void {
    if (this.exited) return;
    this.exited = true;
    this.stdin.destroy();
    this.emit("exit", code, code === null ? "SIGKILL" : null);
  }

  close(code: number | null, stderr = ""): void {
    if (stderr) this.stderr.emit("data", stderr);
    this.exit(code);
    this.emit("close");
  }
}

export const CHAT: AgentOptions = { warm: true, keptFor: "chat-1", timeoutMs: 0 };

interface Surroundings extends Partial<HeadlessEngineOptions> {
  os?: Os;
  home?: string;
  /** The programs that this computer has. */
  installed?: string[];
  /** What OpenCode says its settings are, when `begin` has it asked. */
  opencodeConfig?: object;
}

export function puppetEngine({
  os = "linux",
  home = "/home/ada",
  installed = [],
  opencodeConfig = {},
  ...overrides
}: Surroundings = {}) {
  const clock = turnedClock();
  const puppets: Puppet[] = [];
  const faults: unknown[] = [];
  const engine = createHeadlessEngine({
    clock,
    models: createAgentModels(),
    dataDir: join(tmpdir(), "tamsel-data"),
    reportError: (_source, error) => faults.push(error),
    shell: {
      os,
      home,
      warmLoginPath: async () => "",
      updateOf: () => undefined,
      resolveExecutable: (name) => (installed.includes(name) ? `/bin/${name}` : ""),
      newScratch: (name) => newScratch(tmpdir(), name),
      runEnv: (own) => ({ ...(own as Launch["env"]) }),
      launchFor: (command, args, own) => ({
        ok: true,
        command,
        args: [...args],
        env: { ...(own as Launch["env"]) },
        cwd: home,
      }),
    },
    processes: {
      spawn(launch, cwd) {
        const puppet = new Puppet({ ...launch, cwd });
        puppets.push(puppet);
        return puppet.asChild;
      },
      signal: (child, signal) => puppets.find((puppet) => puppet.asChild === child)?.signals.push(signal),
    },
    ...overrides,
  });

  /** A new agent's turn, once it has got as far as it can by itself. `cli` is the newest process. */
  async function begin(options: AgentOptions, prompt = "Hello", how?: SendOptions) {
    const agent = engine.createAgent({ choiceId: "claude:opus", cwd: "/", ...options });
    const heard = listenTo(agent);
    const before = puppets.length;
    let result: TurnResult | undefined;
    const sent = agent.send(prompt, how).then((ended) => (result = ended));
    await setImmediate();
    // For OpenCode, the engine first asks the real git, if a checkout lies above all scratch folders.
    if (
      options.choiceId?.startsWith("opencode") &&
      existsSync(join(upwardsInCheckout(options.cwd ?? "/").at(-1)!, ".git"))
    )
      for (let waited = 0; waited < 100 && !result && puppets.length === before; waited++)
        await setTimeout(10);
    for (let asked = puppets.at(-1); asked?.launch.args[0] === "debug" && !asked.exited; ) {
      asked.stdout.emit("data", `Welcome!\n${JSON.stringify(opencodeConfig, null, 2)}\n`);
      asked.close(0);
      await setImmediate();
      asked = puppets.at(-1);
    }
    /** Undefined while the turn runs. */
    const outcome = () => setImmediate().then(() => result);
    return { agent, cli: puppets.at(-1)!, sent, outcome, ...heard };
  }

  return { engine, clock, puppets, faults, begin };
}

export function listenTo(agent: HeadlessAgent) {
  const events: AgentEvent[] = [];
  agent.on("event", (event) => events.push(event));
  const all = <Kind extends AgentEvent["kind"]>(kind: Kind) =>
    events.filter((event): event is EventOf<Kind> => event.kind === kind);
  return { events, all, errors: () => all("error").map(({ message }) => message) };
}

/** Lets a turn go while only agents and commands are left, and is busy while Claude lists any. */
export function simpleWatch(): AgentWatch &
  AgentOptions["agentWatch"] & { releases: number; wanted: number } {
  let listed = false;
  return {
    releases: 0,
    wanted: 0,
    attach(entry: KeptProcess) {
      entry.watch = this;
      entry.tap = (record) => {
        if (Array.isArray(record?.tasks)) listed = record.tasks.length > 0;
      };
    },
    busy: () => listed,
    claims: () => false,
    released() {
      this.releases++;
    },
    wantsTurn() {
      this.wanted++;
    },
    releasable: (tasks, pending) =>
      tasks.length > 0 &&
      tasks.every((task) => task.task_type !== "monitor") &&
      pending.every((id) => tasks.some((task) => task.task_id === id)),
  };
}

/** Claude's records, as short as the engine takes them. */
export const says = {
  init: { type: "system", subtype: "init", session_id: "s1" },
  text: (text: string) => ({ type: "assistant", message: { content: [{ type: "text", text }] } }),
  result: (more: object = {}) => ({ type: "result", session_id: "s1", num_turns: 1, ...more }),
  report: () => says.result({ origin: { kind: "task-notification" } }),
  echo: (message: Fields | undefined) => ({ ...message, isReplay: true }),
  asks: (id: string, command = "rm -r build") => ({
    type: "control_request",
    request_id: id,
    request: { subtype: "can_use_tool", tool_name: "Bash", input: { command } },
  }),
  started: (id: string, more: object = { task_type: "local_agent" }) => ({
    type: "system",
    subtype: "task_started",
    task_id: id,
    description: id,
    ...more,
  }),
  listed: (ids: string[], task_type = "local_agent") => ({
    type: "system",
    subtype: "background_tasks_changed",
    tasks: ids.map((task_id) => ({ task_id, task_type })),
  }),
  ended: (id: string, status = "completed") => ({
    type: "system",
    subtype: "task_notification",
    task_id: id,
    status,
  }),
};
