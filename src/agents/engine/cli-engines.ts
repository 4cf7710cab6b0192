/** All that the engine knows of each CLI. Nothing else in it asks which one it serves. */
import { type AgentCli, CLI_FACTS } from "../../rules/agents/agent-clis.ts";
import { GROK_ENV } from "../catalog/index.ts";
import { CURSOR, GROK, KIMI, OPENCODE } from "./acp/acp-clis.ts";
import { acpEngine } from "./acp/acp-runner.ts";
import { opencodeEnv } from "./acp/opencode-access.ts";
import type { WorkObserver } from "./agent-interrupt-guard.ts";
import { CLAUDE_KEPT } from "./claude/agent-warm-claude.ts";
import { claudeReader } from "./claude/claude-reader.ts";
import { TURN_TIMEOUT_MS } from "./engine-constants.ts";
import type { KeptRunner } from "./kept-runner.ts";
import type { OneShotRules } from "./one-shot-run.ts";
import { observeAgyWork, observeClaudeWork, observeCodexWork, observeGrokWork } from "./running-work.ts";
import { AGY_STYLE } from "./setup/standing-prompt.ts";
import {
  agyArgv,
  claudeArgv,
  claudeEnv,
  codexArgv,
  cursorArgv,
  grokArgv,
  kimiArgv,
  museArgv,
  opencodeArgv,
} from "./setup/turn-argv-clis.ts";
import type { StartRules, TurnSetup } from "./setup/turn-setup.ts";
import type { StreamReader } from "./turn-reader.ts";

export interface CliEngine extends StartRules, OneShotRules {
  /** Without one the app can't understand the CLI, and starts no turn of it. */
  reader?(setup: TurnSetup): StreamReader;
  /** Without one, a chat's turns run one process each. */
  kept?: KeptRunner;
  observeWork?: WorkObserver;
}

export type CliEngines = Readonly<Record<AgentCli, CliEngine>>;

/**
 * The longest prompt that may stand on a command line. Windows ends a line at 32,767 characters, and Linux one word
 * at 128 KiB, which this stays under whatever the characters and their quoting.
 */
export const WINDOWS_ARGV_PROMPT_MAX = 24_000;

export const AGY_CUT = /print timeout after \S+ with turn in progress/i;

export const CLI_ENGINES: CliEngines = {
  claude: {
    argv: claudeArgv,
    env: claudeEnv,
    standingOnArgv: true,
    wordsByVersion: true,
    reader: claudeReader,
    kept: CLAUDE_KEPT,
    observeWork: observeClaudeWork,
  },
  codex: { argv: codexArgv, lingers: true, observeWork: observeCodexWork },
  agy: {
    argv: agyArgv,
    workStyle: AGY_STYLE,
    promptInFile: () => true,
    ownLimit: {
      sign: AGY_CUT,
      error: "Gemini stopped at its time limit before it finished.",
      message: agyCutMessage,
    },
    observeWork: observeAgyWork,
  },
  grok: {
    ...acpEngine(GROK),
    argv: grokArgv,
    env: () => GROK_ENV,
    standingOnArgv: true,
    // Elsewhere it reads its standard input as a file.
    promptInFile: (_prompt, os) => os === "win32",
    observeWork: observeGrokWork,
  },
  muse: { argv: museArgv, promptInFile: () => true, recipient: CLI_FACTS.muse.label },
  kimi: {
    ...acpEngine(KIMI),
    argv: kimiArgv,
    promptInFile: (prompt) => prompt.length > WINDOWS_ARGV_PROMPT_MAX,
  },
  opencode: {
    ...acpEngine(OPENCODE),
    argv: opencodeArgv,
    startEnv: opencodeEnv,
    endsWithExit: true,
    lostSession: /Session not found/,
  },
  cursor: { ...acpEngine(CURSOR), argv: cursorArgv },
};

export function canRunChats(cli: AgentCli): boolean {
  return CLI_ENGINES[cli].reader !== undefined;
}

function agyCutMessage(timeoutMs: number, partial: boolean): string {
  const minutes = Math.max(1, Math.round((timeoutMs || TURN_TIMEOUT_MS) / 60_000));
  const warning = partial ? " The answer above may be incomplete." : "";
  return `Gemini stopped at its ${minutes} minute limit before it finished.${warning} Send "continue" to carry on from where it stopped.`;
}
