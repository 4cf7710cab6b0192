import { homedir } from "node:os";
import type { OpenPage } from "../../common/rules/approvals/approval-browser.ts";
import type { Environment } from "../base/system.ts";
import type { ModePaths } from "../clis/modes/index.ts";
import type { Access } from "./access.ts";
import { CODEX_EXIT_WAIT_MS, TURN_TIMEOUT_MS, WARM_QUIET_MS } from "./engine-constants.ts";
import type { KeptProcess } from "./processes/kept-process.ts";

/**
 * Copies something that the CLI printed, with its secrets masked. Each line of a longer secret is masked by
 * itself too. The engine calls this wherever it cuts, splits or escapes a text, because a secret can't be
 * recognised after that.
 */
export type MaskSecrets = (value: unknown) => unknown;

/** How the app judges an agent's commands below full access, where that can't be left to the agent's CLI. */
export interface ShellLooks {
  /**
   * Resolves with what to run in the place of a line that only looks, and with undefined for any other. It is
   * the same line if that is harmless as written. `folder` is where the line would begin, in a shell that may
   * have read the user's start-up files.
   */
  lineFor(line: string, folder: string): Promise<string | undefined>;
}

export interface AgentOptions extends Access {
  /** "cli:model". */
  choiceId?: string;
  cwd?: string;
  /** The run's own variables, laid over the app's. */
  env?: Environment;
  /** The user has allowed the project's own settings, so a change in them counts at once. */
  trustsProject?: boolean;
  /** The session to resume; none starts a new conversation. */
  sessionId?: string;
  /** Without a `sessionId`: the session that the new one begins as a copy of. Only Claude and Codex can. */
  copyOf?: string;
  /** The session in `sessionId` has been given the standing prompt already. */
  standingSent?: boolean;
  effort?: string;
  fast?: boolean;
  ultrafast?: boolean;
  /** The model that answers when the chosen one is overloaded. */
  fallbackModel?: string;
  modePaths?: ModePaths | null;
  extraDirs?: readonly string[];
  /** Those of `extraDirs` that the user has added to the chat. */
  addedFolders?: readonly string[];
  /** All Git checkouts in `cwd`, including its own. */
  repositoriesInside?(): Promise<string[]>;
  /** 0 is no limit at all, as a chat turn has. */
  timeoutMs?: number;
  /** One of the app's own passes: a process for this turn alone, without the app's tools or approvals. */
  lean?: boolean;
  readOnly?: boolean;
  noTools?: boolean;
  /** Without it, a read-only Claude runs no command. */
  shellLooks?: ShellLooks;
  /** A chat turn: the process is kept for the next one. */
  warm?: boolean;
  /**
   * For whom a process, and what the user has allowed, are kept: the chat's id, or the name of one of the app's own passes.
   */
  keptFor?: string;
  /** The caller resumes a turn that ended short, so that end makes no `error` event. */
  deferIncomplete?: boolean;
  /**
   * Gives the turn's process its `watch` and its `tap`. With a watch a turn may end while its background agents go on.
   */
  agentWatch?: { attach(entry: KeptProcess): void };
  /** What the app adds to Claude's hooks, in the form of its settings. */
  claudeHooks?: object;
  /** What the chat's browser tab shows now. `allow` makes the user's yes hold on this page's site. */
  openPage?(): (OpenPage & { allow(): void }) | undefined;
  maskSecrets?: MaskSecrets;
  warmQuietMs?: number;
  codexExitWaitMs?: number;
}

export type AgentSettings = Readonly<ReturnType<typeof settingsFrom>>;

export function settingsFrom(options: AgentOptions) {
  return {
    ...options,
    choiceId: options.choiceId ?? "",
    cwd: options.cwd || homedir(),
    env: options.env ?? {},
    maskSecrets: options.maskSecrets ?? ((value) => value),
    fullPermissions: options.fullPermissions !== false,
    keptFor: options.keptFor ?? "",
    timeoutMs: options.timeoutMs === 0 ? 0 : positiveOr(options.timeoutMs, TURN_TIMEOUT_MS),
    warmQuietMs: positiveOr(options.warmQuietMs, WARM_QUIET_MS),
    codexExitWaitMs: positiveOr(options.codexExitWaitMs, CODEX_EXIT_WAIT_MS),
  };
}

/** The app's own passes have no next turn for which a process would be kept. */
export function isChatTurn({ warm, lean }: AgentSettings): boolean {
  return Boolean(warm) && !lean;
}

function positiveOr(ms: number | undefined, fallback: number): number {
  return ms !== undefined && Number.isFinite(ms) && ms > 0 ? ms : fallback;
}
