/** All that the engine knows of each CLI. Nothing else in it asks which one it serves. */
import { type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { GROK_ENV } from "../clis/catalog/index.ts";
import { CURSOR, GROK, KIMI, OPENCODE } from "./acp/acp-clis.ts";
import { acpEngine } from "./acp/acp-runner.ts";
import { AGY_LIMIT, agyReader } from "./agy/agy-reader.ts";
import { AGY_KEPT } from "./agy/agy-runner.ts";
import { claudeReader } from "./claude/claude-reader.ts";
import { CLAUDE_KEPT, claudeStartFacts } from "./claude/claude-runner.ts";
import { codexStartFacts } from "./codex/codex-access.ts";
import { codexReader } from "./codex/codex-reader.ts";
import { CODEX_KEPT } from "./codex/codex-runner.ts";
import { museReader } from "./muse/muse-reader.ts";
import { MUSE_KEPT } from "./muse/muse-turn.ts";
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
import type { WorkObserver } from "./stopping/agent-interrupt-guard.ts";
import {
  observeAgyWork,
  observeClaudeWork,
  observeCodexWork,
  observeGrokWork,
} from "./stopping/running-work.ts";
import type { KeptRunner } from "./turn/kept-runner.ts";
import type { OneShotRules } from "./turn/one-shot-run.ts";
import type { StreamReader } from "./turn/turn-reader.ts";

export interface CliEngine extends StartRules, OneShotRules {
  /** For one turn. `sessionId` answers the session as it is at that moment. */
  reader(setup: TurnSetup, sessionId: () => string): StreamReader;
  /** Runs a chat's turns on a process that is kept. Without it, each turn runs one of its own. */
  kept?: KeptRunner;
  observeWork?: WorkObserver;
}

export type CliEngines = Readonly<Record<AgentCli, CliEngine>>;

export const CLI_ENGINES: CliEngines = {
  claude: {
    argv: claudeArgv,
    env: claudeEnv,
    startFacts: claudeStartFacts,
    standingOnArgv: "first-run",
    copies: true,
    reader: claudeReader,
    kept: CLAUDE_KEPT,
    observeWork: observeClaudeWork,
  },
  codex: {
    argv: codexArgv,
    startFacts: codexStartFacts,
    reader: codexReader,
    kept: CODEX_KEPT,
    lingers: true,
    // A power cut can leave a session's file empty, or full of null bytes.
    lostSession: /no rollout found for thread|failed to read session metadata/,
    observeWork: observeCodexWork,
  },
  agy: {
    argv: agyArgv,
    workStyle: AGY_STYLE,
    promptInFile: () => true,
    reader: agyReader,
    kept: AGY_KEPT,
    ownLimit: AGY_LIMIT,
    observeWork: observeAgyWork,
  },
  grok: {
    ...acpEngine(GROK),
    argv: grokArgv,
    env: () => GROK_ENV,
    standingOnArgv: "every-run",
    // On other systems, Grok reads its standard input as if it were that file.
    promptInFile: (_prompt, os) => os === "win32",
    observeWork: observeGrokWork,
  },
  muse: {
    argv: museArgv,
    reader: museReader,
    kept: MUSE_KEPT,
    promptInFile: () => true,
    recipient: CLI_FACTS.muse.label,
  },
  kimi: {
    ...acpEngine(KIMI),
    argv: kimiArgv,
    // Otherwise the prompt would stand on Kimi's command line, which every user of the computer can read.
    promptInFile: () => true,
    recipient: CLI_FACTS.kimi.label,
  },
  opencode: {
    ...acpEngine(OPENCODE),
    argv: opencodeArgv,
    // It reads the user's files with packages that nobody else needs.
    startEnv: async (setup) => (await import("./acp/opencode-access.ts")).opencodeEnv(setup),
    startsAtHome: true,
    endsWithExit: true,
    lostSession: /Session not found/,
  },
  cursor: { ...acpEngine(CURSOR), argv: cursorArgv },
};
