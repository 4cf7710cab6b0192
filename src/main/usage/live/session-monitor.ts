/** Follows an agent that runs in a terminal. The app sees none of its traffic, so all is read from the CLI's own log. */
import { EventEmitter } from "node:events";
import { basename } from "node:path";
import type { SessionUsage } from "../../../common/contract/records/terminals.ts";
import { findClaudeSession, findCodexRollout } from "../../base/cli-logs/session-logs.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { Environment } from "../../base/system.ts";
import { ClaudeUsageReader, CodexUsageReader, formatUsageBar } from "./session-usage.ts";

const POLL_MS = 3000;
const ROLLOUT_SLACK_MS = 60_000;
const CODEX_ID_LENGTH = 36;

export interface MonitorOptions {
  cwd: string;
  /** Only Claude Code and Codex are followed. For another CLI the monitor never reports. */
  cli: string;
  /** The agent's variables. Those of its login say where that keeps its logs. */
  env: Environment;
  clock: Clock;
}

interface MonitorEvents {
  usage: [{ usage: SessionUsage; bar: string }];
  /** `watcherKey` is the backend program's name for the same agent. */
  state: [{ status: string; working: boolean; wasWorking: boolean; watcherKey: string }];
  "turn-end": [];
}

export class SessionMonitor extends EventEmitter<MonitorEvents> {
  readonly #options: MonitorOptions;
  readonly #startedAt: number;
  #cancelTimer: CancelTimer | null = null;
  #claude: { sessionId: string; reader: ClaudeUsageReader } | null = null;
  #codex: CodexUsageReader | null = null;
  #lastBar = "";
  #status = "";
  #watcherKey = "";

  constructor(options: MonitorOptions) {
    super();
    this.#options = options;
    this.#startedAt = options.clock.now();
  }

  start(): void {
    if (this.#cancelTimer) return;
    this.#cancelTimer = this.#options.clock.every(POLL_MS, () => this.tick());
    this.tick();
  }

  stop(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
  }

  tick(): void {
    try {
      if (this.#options.cli === "claude") this.#tickClaude();
      if (this.#options.cli === "codex") this.#tickCodex();
    } catch {
      // The next tick reads what this one could not.
    }
  }

  #tickClaude(): void {
    const session = findClaudeSession(this.#options.cwd, this.#options);
    if (!session) return;
    const { sessionId, transcriptPath, pid, status } = session;
    if (this.#claude?.sessionId !== sessionId)
      this.#claude = { sessionId, reader: new ClaudeUsageReader(transcriptPath) };
    this.#emitUsage(this.#claude.reader.poll());
    this.#watcherKey = `proc:${pid}`;
    if (!status) return;
    // "waiting" is a question to the user in the middle of a turn.
    const hasFinished = this.#status === "busy" && (status === "idle" || status === "shell");
    this.#setStatus(status);
    if (hasFinished) this.emit("turn-end");
  }

  #tickCodex(): void {
    if (!this.#codex) {
      const { cwd, env } = this.#options;
      const rollout = findCodexRollout(cwd, { env, notBefore: this.#startedAt - ROLLOUT_SLACK_MS });
      if (!rollout) return;
      this.#codex = new CodexUsageReader(rollout);
      this.#watcherKey = `codex:${basename(rollout, ".jsonl").slice(-CODEX_ID_LENGTH)}`;
    }
    this.#emitUsage(this.#codex.poll());
    this.#setStatus(this.#codex.turnActive ? "busy" : "idle");
    if (this.#codex.takeTurnEnded()) this.emit("turn-end");
  }

  #setStatus(status: string): void {
    if (status === this.#status) return;
    const wasWorking = this.#status === "busy";
    this.#status = status;
    this.emit("state", { status, working: status === "busy", wasWorking, watcherKey: this.#watcherKey });
  }

  #emitUsage(usage: SessionUsage): void {
    const bar = formatUsageBar(usage);
    if (bar === this.#lastBar) return;
    this.#lastBar = bar;
    this.emit("usage", { usage, bar });
  }
}
