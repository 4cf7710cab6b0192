/** The command line of each CLI. The order of the words matters to several of them. */

import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { browsingTools, lookingTools } from "../../../common/rules/rights/looking-tools.ts";
import type { Environment } from "../../base/system.ts";
import { agyPrintTimeout, leanClaudeSettings } from "../../clis/catalog/index.ts";
import type { AgentOptions } from "../agent-options.ts";
import { codexLimitWords } from "../codex/codex-access.ts";
import { codexLeanWords, codexServerWords } from "../codex/codex-config-servers.ts";
import { hasAllowRules } from "../codex/codex-rules.ts";
import { TURN_TIMEOUT_MS } from "../engine-constants.ts";
import { MAY_BE_REPLACED } from "./standing-prompt.ts";
import { type ArgvBuilder, accessOf, type Run } from "./turn-argv.ts";
import { claudeServerWords } from "./turn-mcp-servers.ts";

/** A week: agy has no way to say "no limit", and without one it stops every turn after five minutes. */
const AGY_NO_CLOCK = "168h";

/**
 * Tools that Claude never gets. The two timers live in the process, which is gone by the time they are due.
 * For questions and plans a chat has no form.
 */
const CLAUDE_NEVER = ["ScheduleWakeup", "CronCreate", "AskUserQuestion", "EnterPlanMode", "ExitPlanMode"];
const CLAUDE_CHANGES = ["Bash", "PowerShell", "Write", "Edit", "NotebookEdit", "EnterWorktree"];
/**
 * Keeps Claude from making worktrees in Planner: this hook does it in Claude's place, and fails. A subagent
 * of the user's may want a worktree without being asked for one.
 */
const NO_WORKTREE = {
  WorktreeCreate: [
    { hooks: [{ type: "command", command: "echo 'No worktree is made in Planner.' >&2; exit 1" }] },
  ],
};
/**
 * Claude reads a folder's settings again while it works. This hook refuses new ones, because a branch that it
 * has checked out may bring some of a stranger's.
 */
const AS_STARTED = {
  ConfigChange: [
    { matcher: "project_settings|local_settings", hooks: [{ type: "command", command: "exit 2" }] },
  ],
};
const CLAUDE_FORWARD = "--forward-subagent-text";

export const claudeArgv: ArgvBuilder = (run) => ({
  args: [
    "-p",
    "--output-format",
    "stream-json",
    "--verbose",
    "--include-partial-messages",
    "--model",
    run.choice.model,
    "--disallowedTools",
    CLAUDE_NEVER.join(","),
    ...option("--effort", run.level),
    ...option("--fallback-model", !run.lean && run.fallbackModel),
    ...claudeSettingsWords(run),
    ...option("--append-system-prompt", run.standing && paragraphs(run.standing, MAY_BE_REPLACED)),
    ...when(!run.knownFlags?.length || run.knownFlags.includes(CLAUDE_FORWARD), CLAUDE_FORWARD),
    // Connecting the user's own MCP servers would cost seconds at every start.
    "--strict-mcp-config",
    ...claudeServerWords(run),
    // The echo of a message is how the app learns that one added to a running turn was read.
    ...when(run.kept, "--input-format", "stream-json", "--replay-user-messages"),
    ...option("--resume", run.sessionId || run.copyOf),
    ...when(!run.sessionId && run.copyOf, "--fork-session"),
    ...claudeAccessWords(run),
    ...folderWords(run),
    ...option("--add-dir", needsClaudeMd(run) && run.cwd),
  ],
});

/** With this variable Claude reads the CLAUDE.md of every added folder, and still none of their settings. */
export function claudeEnv(options: AgentOptions): Environment {
  return needsClaudeMd(options) ? { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: "1" } : {};
}

export const codexArgv: ArgvBuilder = (run) => ({ args: run.kept ? codexAppServer(run) : codexExec(run) });

export const agyArgv: ArgvBuilder = (run) => {
  const { model } = run.choice;
  const level = cliLevel(run);
  const limit = run.timeoutMs === 0 ? AGY_NO_CLOCK : agyPrintTimeout(run.timeoutMs ?? TURN_TIMEOUT_MS);
  return {
    promptOnArgv: !run.kept,
    args: [
      // A bare "-p" would take the next word as its prompt.
      ...(run.kept ? ["-p=", "--input-format", "stream-json"] : [`-p=${run.prompt ?? ""}`]),
      "--output-format",
      "stream-json",
      "--model",
      run.models.agySlugFor(model, level) || model,
      "--print-timeout",
      limit,
      ...option("--effort", level),
      ...option("--conversation", run.sessionId),
      ...when(run.full, "--dangerously-skip-permissions"),
      // agy can't ask. Where the user wants to be asked, it only reads.
      ...when(run.planning || run.asking, "--mode", "plan"),
      ...folderWords(run),
    ],
  };
};

export const grokArgv: ArgvBuilder = (run) => {
  if (run.kept) return { args: ["agent", ...when(!run.asking, "--always-approve"), "--no-leader", "stdio"] };
  return {
    promptFile: run.promptFile,
    args: [
      "--prompt-file",
      run.promptFile || "/dev/stdin",
      "--output-format",
      "streaming-json",
      "-m",
      run.choice.model,
      ...option("--reasoning-effort", levelOrLowest(run)),
      ...option("--rules", run.standing),
      ...option("-r", run.sessionId),
      // A tool that needs approval ends the whole turn, so the sandbox sets the limit, unless the user wants to be asked.
      ...when(run.asking !== "ask", "--always-approve"),
      ...when(!run.full, "--sandbox", run.planning ? "read-only" : "workspace"),
      ...when(run.lean, "--no-subagents", "--no-plan"),
    ],
  };
};

export const museArgv: ArgvBuilder = (run) => {
  // Only a kept process can ask, so in any other a chat that wants to be asked only reads.
  const readsOnly = run.planning || (!run.kept && run.asking === "ask");
  const access = [
    ...when(readsOnly, "--disable-write", "--disable-shell"),
    ...when(run.full, "--disable-sandbox"),
  ];
  // A chat has no form in which to answer Muse's own questions.
  if (run.kept) return { args: ["serve", "--disable-request-user-input", ...access] };
  return {
    promptFile: run.promptFile,
    args: [
      "exec",
      "--json",
      "--model",
      run.choice.model,
      ...option("--reasoning-effort", levelOrLowest(run)),
      ...option("--session-id", run.sessionId),
      // By default, Muse would hold any tool that needs approval.
      "--approval-mode",
      "never",
      ...access,
      ...when(run.lean, "--no-session-log", "--disable-reminders"),
      ...option("--prompt-file", run.promptFile),
    ],
  };
};

export const kimiArgv: ArgvBuilder = (run) => {
  if (run.kept) return { args: ["acp"] };
  // A one-shot run of Kimi can't ask, so in a chat that wants to be asked it only reads.
  const access = run.planning || run.asking === "ask" ? "--plan" : run.full ? "--auto" : "--yolo";
  return {
    promptOnArgv: true,
    args: [
      "-p",
      run.prompt ?? "",
      "--output-format",
      "stream-json",
      "-m",
      run.choice.alias || run.choice.model,
      ...option("-S", run.sessionId),
      access,
      ...folderWords(run),
    ],
  };
};

export const opencodeArgv: ArgvBuilder = (run) => {
  if (run.kept) return { args: ["acp"] };
  return {
    args: [
      "run",
      "--format",
      "json",
      "--model",
      run.choice.model,
      "--dir",
      // Without tools it needs no project.
      (!run.noTools && run.cwd) || run.home,
      ...option("--session", run.sessionId),
      // Otherwise OpenCode has the model name the session, in a further request that holds the whole prompt.
      ...when(run.lean, "--title", "Tamsel"),
      // OpenCode ignores a level that the model lacks. Without one, a pass reasons as hard as a chat does.
      ...option("--variant", run.lean && run.effort),
      // Otherwise OpenCode runs as the user's default agent, whose own rules come after the app's. Without
      // tools it doesn't run as its planner, which would make a plan or ask, whatever the prompt says.
      ...when(!run.full, "--agent", run.planning && !run.noTools ? "plan" : "build"),
      ...when(run.full, "--auto"),
    ],
  };
};

/** Every turn of Cursor runs on this kind of process, which is told its model and mode for each. */
export const cursorArgv: ArgvBuilder = (run) => ({
  args: ["--trust", ...folderWords(run), ...when(run.asking === "auto", "--auto-review"), "acp"],
});

/** The mode is always named, because one in the user's or the project's Claude settings would win over none. */
function claudeAccessWords(run: Run): string[] {
  const { full, planning, noTools, kept, asking, ownSettingsOnly } = run;
  // Only a kept process has an input on which to be answered.
  const level = kept && asking;
  // Without tools there is nothing for plan mode to stop, and in it Claude runs Sonnet when it is asked for Haiku.
  const mode = planning && !noTools ? "plan" : level === "auto" ? "auto" : "default";
  // A kept process has a gate instead. With the same tools in every mode, the model needn't read the chat anew after a
  // change of mode.
  const tools = [...lookingTools("claude"), ...browsingTools("claude")];
  const hasNoOthers = !kept && (planning || asking === "ask");
  return [
    ...when(kept && !noTools, "--permission-prompt-tool", "stdio"),
    ...(full ? ["--dangerously-skip-permissions"] : ["--permission-mode", mode]),
    ...when(noTools || hasNoOthers, "--tools", noTools ? "" : tools.join(",")),
    // A project's settings may have come with a clone, and their hooks run in every mode.
    ...when(noTools || ownSettingsOnly, "--setting-sources", "user"),
  ];
}

/** All settings in one flag: of two, Claude heeds only the last. */
function claudeSettingsWords(run: Run): string[] {
  const [flag = "--settings", fast = "{}"] = fastWords(run);
  const { forbidden: deny = [], planning, noTools } = run;
  // The gate doesn't hear of shell lines in a typed command. And an older Claude passes the gate over once the app has
  // died, or where a company has switched off hooks. So Claude has to ask by itself too, whatever the user's rules allow.
  const ask = planning ? CLAUDE_CHANGES : [];
  const hooks = {
    ...run.claudeHooks,
    // The gate doesn't hear of the worktree that a subagent's own file may ask for either.
    ...(planning && NO_WORKTREE),
    ...(run.full && !run.trustsProject && AS_STARTED),
  };
  const settings = {
    ...JSON.parse(fast),
    ...(run.lean && leanClaudeSettings(run.env, run.home)),
    // Passes run without the user's hooks: a sound at a message's end would play again for the chat's name.
    ...(noTools && { disableAllHooks: true }),
    ...(!noTools && Object.keys(hooks).length > 0 && { hooks }),
    ...(!noTools && ask.length + deny.length > 0 && { permissions: { ask, deny } }),
  };
  return when(Object.keys(settings).length > 0, flag, JSON.stringify(settings));
}

/** Leaving out a project's settings leaves out its CLAUDE.md too, which the agent has to follow. */
function needsClaudeMd(options: AgentOptions): boolean {
  return accessOf(options).ownSettingsOnly && !options.noTools;
}

function codexExec(run: Run): string[] {
  const level = cliLevel(run);
  return [
    "exec",
    "--json",
    "-m",
    run.choice.model,
    "--skip-git-repo-check",
    ...when(level, "-c", `model_reasoning_effort="${level}"`),
    ...fastWords(run),
    ...codexLeanWords(run),
    ...when(run.full, "--dangerously-bypass-approvals-and-sandbox"),
    // Sandbox and approvals are always named, because a resumed thread would keep those of its last turn.
    ...codexLimitWords(run),
    ...when(!run.full, "-c", 'approval_policy="never"'),
    ...when(!run.full && hasAllowRules(run), "--ignore-rules"),
    ...when(run.noTools, "-c", "features.shell_tool=false", "-c", 'web_search="disabled"'),
    ...codexAskWords(run),
    ...codexShellWords(run),
    ...codexServerWords(run),
    ...folderWords(run),
    // After this word Codex refuses several of the flags above.
    ...option("resume", run.sessionId),
    "-",
  ];
}

/** Only what holds for the process's life. Model, effort and speed go with each turn. */
function codexAppServer(run: Run): string[] {
  return [
    "app-server",
    ...codexLeanWords(run),
    "-c",
    `approval_policy="${run.asking ? "on-request" : "never"}"`,
    ...when(run.full, "-c", 'sandbox_mode="danger-full-access"'),
    ...codexLimitWords(run),
    ...codexAskWords(run),
    ...codexShellWords(run),
    ...codexServerWords(run),
  ];
}

/** Ask promises a card before the internet is used, and Codex's web search never asks. */
function codexAskWords({ asking }: Run): string[] {
  return when(asking === "ask", "-c", 'web_search="disabled"');
}

function cliLevel({ level, models, choice }: Run) {
  return level ? models.effortFor(choice.id, level) : "";
}

/** The chosen level, or the lowest one for a pass. It is for CLIs that have no cheaper model for passes. */
function levelOrLowest(run: Run): string | undefined {
  return cliLevel(run) || (run.lean ? run.models.effortLevelsFor(run.choice.id)[0] : "");
}

function fastWords({ models, choice, fast, ultrafast }: Run): string[] {
  return models.fastArgs(choice.id, Boolean(fast), Boolean(ultrafast));
}

function folderWords({ extraDirs }: Run): string[] {
  return extraDirs.flatMap((folder) => ["--add-dir", folder]);
}

function option(flag: string, value: string | false | undefined): string[] {
  return value ? [flag, value] : [];
}

function when(condition: unknown, ...words: string[]): string[] {
  return condition ? words : [];
}

/**
 * Keeps Codex from running each command in a login shell, whose start-up files may set the PATH anew, without
 * the app's commands. Codex itself has what such a shell sets, so a plain one inherits all of it.
 */
function codexShellWords({ env }: { env: Environment }): string[] {
  return when(env.TAMSEL_COMMANDS_DIR, "-c", "allow_login_shell=false");
}
