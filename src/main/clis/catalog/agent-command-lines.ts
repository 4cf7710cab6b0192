/** From a choice id to something a CLI runs: an agent in a terminal, or one run that reads a prompt and answers. */
import { join } from "node:path";
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Os } from "../../../platform/desktop.ts";
import type { Environment } from "../../base/system.ts";
import { terminalWord } from "../launch/index.ts";
import { modelFor } from "./agent-cursor-effort.ts";
import type { AgentModels } from "./agent-models.ts";

export interface CoderOptions {
  os: Os;
  agentName?: string;
  fullPermissions?: boolean;
  /**
   * The project's memory. Only Codex takes it on its command line: it has no hook that runs before each
   * prompt.
   */
  memoryText?: string;
  effort?: string;
}

export interface ReviewerOptions {
  os: Os;
  home: string;
  /** The variables the run will have. */
  env: Environment;
  promptFile?: string;
  effort?: string;
  /** For a pass that needs no tools and little thought. */
  lean?: boolean;
  timeoutMs?: number;
}

export interface ReviewerRun {
  command: string;
  args: string[];
  /** Set when the CLI reads its prompt from this file. Otherwise the prompt is written to its input. */
  promptFile?: string;
  /** To be added to the run's variables. */
  env?: Record<string, string>;
}

/** Memory and updates are the app's business, and Grok must not take over Claude's hooks and servers. */
export const GROK_ENV: Readonly<Record<string, string>> = {
  GROK_MEMORY: "0",
  GROK_DISABLE_AUTOUPDATER: "1",
  GROK_CLAUDE_HOOKS_ENABLED: "false",
  GROK_CLAUDE_MCPS_ENABLED: "false",
};

const FULL_PERMISSION_FLAGS: Record<AgentCli, string> = {
  claude: "--dangerously-skip-permissions",
  codex: "--dangerously-bypass-approvals-and-sandbox",
  agy: "--dangerously-skip-permissions",
  grok: "--always-approve",
  muse: "--yolo",
  kimi: "--auto",
  opencode: "--auto",
  cursor: "--force",
};

/** A project's settings are left out too, because their hooks run even where no tool does. */
const CLAUDE_NO_TOOLS = ["--tools", "", "--setting-sources", "user"];

/** A typed line has to stay far below the shell's limit for arguments. */
const MAX_INLINE_MEMORY = 24_000;
const AGY_PRINT_MARGIN_MS = 15_000;
const AGY_PRINT_MIN_SECONDS = 10;
const TOML_ESCAPES: Record<string, string> = { "\\": "\\\\", '"': '\\"', "\r": "", "\n": "\\n", "\t": "\\t" };

/** The line that is typed into a terminal's shell; empty for an id that names no model. Throws as `modelFor` does. */
export function buildCoderCommand(models: AgentModels, choiceId: string, options: CoderOptions): string {
  const choice = models.findChoice(models.realChoiceId(choiceId));
  if (!choice) return "";
  const { cli } = choice;
  const name = options.agentName?.trim();
  const memory = options.memoryText?.trim().slice(0, MAX_INLINE_MEMORY);

  const words = [CLI_FACTS[cli].command];
  // OpenCode's own screen has no flag for the model.
  if (cli !== "opencode") {
    const flag = cli === "codex" || cli === "grok" || cli === "kimi" ? "-m" : "--model";
    words.push(flag, typedWord(modelWord(models, choice, options.effort), options));
  }
  if (cli === "claude" && name) words.push("--name", typedWord(name, options));
  if (options.fullPermissions) words.push(FULL_PERMISSION_FLAGS[cli]);
  // To Kimi this means: ask only before risky steps.
  else if (cli === "kimi") words.push("--yolo");
  if (cli === "codex" && memory)
    words.push("-c", typedWord(`developer_instructions="${tomlEscape(memory)}"`, options));
  return words.join(" ");
}

/** Null for an id that names no model, or a CLI that needs a prompt file and has none. Throws as `modelFor` does. */
export function buildReviewerArgv(
  models: AgentModels,
  choiceId: string,
  options: ReviewerOptions,
): ReviewerRun | null {
  const choice = models.findChoice(choiceId);
  if (!choice) return null;
  const { promptFile, lean } = options;
  const { command } = CLI_FACTS[choice.cli];
  const model = modelWord(models, choice, options.effort);
  const instruction = `Read ${promptFile} and carry out the review it describes. Reply with the review only.`;
  const reasoning = reasoningArgs(models.effortLevelsFor(choiceId), options);
  const run = (...groups: string[][]): ReviewerRun => ({ command, args: groups.flat() });
  const fromFile = (...groups: string[][]) => (promptFile ? { ...run(...groups), promptFile } : null);

  switch (choice.cli) {
    case "claude":
      return run(
        ["-p", "--model", model],
        lean
          ? [
              ...CLAUDE_NO_TOOLS,
              "--strict-mcp-config",
              "--settings",
              JSON.stringify(leanClaudeSettings(options.env, options.home)),
            ]
          : [],
      );
    case "codex":
      return run(["exec", "-m", model, "-"]);
    case "opencode":
      return run(["run", "--format", "default", "--model", model, "--agent", "plan"]);
    case "grok": {
      const prompt = options.os === "win32" && promptFile ? promptFile : "/dev/stdin";
      const words = run(
        ["--prompt-file", prompt, "--output-format", "plain", "-m", model],
        ["--always-approve", "--sandbox", "read-only"],
        reasoning,
        lean ? ["--no-subagents", "--no-plan"] : [],
      );
      return { ...words, env: { ...GROK_ENV } };
    }
    case "muse":
      return fromFile(
        ["exec", "--prompt-file", promptFile ?? "", "--model", model],
        ["--approval-mode", "never", "--disable-write", "--disable-shell", "--no-session-log"],
        reasoning,
      );
    case "kimi":
      return fromFile(["-p", instruction, "--output-format", "text", "-m", model, "--plan"]);
    case "agy": {
      const limit = agyPrintTimeout(options.timeoutMs);
      return fromFile([`-p=${instruction}`, "--model", model], limit ? ["--print-timeout", limit] : []);
    }
    case "cursor":
      return fromFile(
        ["--print", "--output-format", "text", "--model", model],
        ["--mode", "plan", "--trust", instruction],
      );
  }
}

/** Leave out Claude's connectors, skills and personal notes, which about halves the prompt it builds. */
export function leanClaudeSettings(env: Environment, home: string) {
  const folders = [env.CLAUDE_CONFIG_DIR?.trim() ?? "", join(home, ".claude")].filter(Boolean);
  return {
    disableClaudeAiConnectors: true,
    claudeMdExcludes: [...new Set(folders.map((folder) => join(folder, "CLAUDE.md")))],
    skillListingBudgetFraction: 0.001,
  };
}

/**
 * Left alone, agy ends a run after five minutes and reports an empty success. With a limit just under the app's own
 * it ends the run itself, and keeps its conversation and what it had answered. Empty for no limit.
 */
export function agyPrintTimeout(timeoutMs = 0): string {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return "";
  return `${Math.max(AGY_PRINT_MIN_SECONDS, Math.ceil((timeoutMs - AGY_PRINT_MARGIN_MS) / 1000))}s`;
}

/** For the inside of a TOML string in double quotes. */
function tomlEscape(text: string): string {
  return text.replaceAll(
    /[\\"\p{Cc}]/gu,
    (character) => TOML_ESCAPES[character] ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

/** What the CLI is told as its model. */
function modelWord(models: AgentModels, choice: ModelChoice, effort: string | undefined): string {
  if (choice.cli === "cursor") return modelFor(choice, effort);
  if (choice.cli === "agy") return models.agySlugFor(choice.model, effort) || choice.model;
  return choice.alias || choice.model;
}

/** A lean pass on a CLI without a cheap model saves by thinking less. */
function reasoningArgs(ladder: string[], { effort, lean }: ReviewerOptions): string[] {
  const level = ladder.find((rung) => rung === effort) ?? (lean ? ladder[0] : undefined);
  return level ? ["--reasoning-effort", level] : [];
}

/** A terminal acts on control characters before the shell sees any quotes: one could erase the line and begin another. */
function typedWord(word: string, { os }: CoderOptions): string {
  return terminalWord(word.replaceAll(/\p{Cc}/gu, " "), os);
}
