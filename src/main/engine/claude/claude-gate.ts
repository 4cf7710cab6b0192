/**
 * Decides on every tool call of a Claude in Planner or at Ask. Claude asks here before each call, whichever
 * of its agents makes it and in whatever mode, and waits for the answer. A refusal or a card from here wins
 * over all that Claude's own settings allow.
 */
import { dirname, join, resolve } from "node:path";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { LOOKING_NAMES } from "../../../common/rules/rights/looking-commands.ts";
import { effectOfTool } from "../../../common/rules/rights/looking-tools.ts";
import { type Effect, type Limit, type Verdict, verdictOn } from "../../../common/rules/rights/rights.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AgentSettings } from "../agent-options.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { isUsualIn, staysInside } from "../turn/start-up-paths.ts";
import { asksToUseTool, NOT_ASKING } from "./claude-protocol.ts";
import { readRule } from "./claude-rule.ts";
import { mayBeAllowed } from "./users-rules.ts";

const SHELL = "Bash";
const MESSAGE = "SendMessage";
/** The ids of Claude's own agents. Anybody else that it can write to is another session of the user's. */
const OWN_AGENT = /^(a[\da-f]{16}|main)$/;
/**
 * Files outside of the project that agents are told to read: instructions, skills, lessons, pasted texts, and
 * outputs that were put aside.
 */
const FOR_AGENTS = [
  /[\\/](AGENTS|CLAUDE|GEMINI)\.md$/,
  /skills[\\/]|[\\/]commands[\\/][^\\/]+\.md$/,
  /[\\/]projects[\\/][^\\/]+[\\/]memory[\\/]/,
  /[\\/]agent-(pastes|files|drops)[\\/]/,
  /[\\/][\da-f-]{36}[\\/](tasks|tool-results)[\\/]/,
];

/** How long a hook may wait for the user. After that, Claude would go on without its answer. */
const LONGEST_CARD_S = 7 * 24 * 60 * 60;

const ONLY_LOOKS = "This chat is in Planner, which only reads.";
const ONLY_PROJECT =
  "This chat is in Planner, which reads only the project, and what the user has attached to a message. If this was attached earlier, ask the user to attach it again.";
const ONLY_READING_COMMANDS = `This chat is in Planner, where only reading commands run, and only on files of the project, without following links: ${LOOKING_NAMES}, joined by pipes, && and ;. There are no redirections, substitutions or other programs. Every line starts in the folder of the chat. Only its first command may be cd, followed by &&. sleep stands alone, and * stands only for files in there. What the user has attached, you open with Read.`;
/** Claude's plan mode asks for each plan in a file too. That would be refused, after the model has written all of it. */
const NO_PLAN_FILE = "Write no plan file: nothing can be written here, and the user reads only your reply.";
const WITHOUT_GATE =
  "This Claude Code doesn't ask Tamsel before it acts, so Tamsel stopped it. Update Claude Code and Tamsel, or choose Full access.";

interface Call {
  tool: string;
  input: Fields;
  /** The folder in which the agent's next command would begin. */
  folder: string;
}

/** Without a verdict, Claude itself decides whether to ask, as it does before it reads a file outside. */
interface Judgement {
  verdict?: Verdict;
  reason?: string;
  /** What is to run in the place of the call's own input. */
  input?: Fields;
}

const DECISIONS: Readonly<Record<Verdict, string>> = {
  run: "allow",
  ask: "ask",
  "ask-each": "ask",
  refuse: "deny",
};

export function gateClaude(entry: KeptProcess, setup: TurnSetup): void {
  const { settings } = setup;
  const limit = limitOf(settings);
  if (!limit) return;
  const decide = { planner: inPlanner, ask: atAsk }[limit];
  const judged = new Map<unknown, Judgement>();
  /** Agents that a typed command has started, such as "/review". Claude refuses them whatever it would have to ask about. */
  const silenced = new Set<unknown>();
  /** By call: where a command begins, if that isn't the chat's folder. */
  const folders = new Map<unknown, string>();

  function end(): void {
    entry.endedBecause = WITHOUT_GATE;
    entry.process.killNow();
  }

  async function answer(record: Fields, { input, tool_use_id: id }: Fields): Promise<void> {
    const { tool_name, tool_input, cwd, agent_id } = fieldsOf(input);
    judged.set(id, {});
    const call = { tool: textOf(tool_name), input: fieldsOf(tool_input), folder: textOf(cwd) };
    if (call.folder !== settings.cwd) folders.set(id, call.folder);
    const judgement = await decide(call, setup).catch((): Judgement => ({ verdict: "refuse" }));
    judged.set(id, judgement);
    const { verdict, reason, input: updatedInput } = judgement;
    const isSilenced = silenced.has(agent_id);
    if (isSilenced && (verdict === "ask" || verdict === "ask-each")) {
      const request = { subtype: "can_use_tool", tool_name, input: tool_input, tool_use_id: id };
      entry.deliver({ ...record, request, isFromHook: true });
      return;
    }
    // A hook of the user's may replace the guarded line. Claude asks once more after all hooks, and gets the
    // guarded line then.
    const asksOnceMore = updatedInput && !isSilenced;
    const decision = {
      permissionDecision: asksOnceMore ? "ask" : verdict && DECISIONS[verdict],
      permissionDecisionReason: reason,
      updatedInput,
    };
    entry.respond(record, { hookSpecificOutput: { hookEventName: "PreToolUse", ...decision } });
  }

  entry.gate = (record) => {
    const request = fieldsOf(record.request);
    if (request.subtype === "hook_callback") {
      void answer(record, request);
      return undefined;
    }
    if (asksToUseTool(record)) {
      const { verdict, input = request.input } = judged.get(request.tool_use_id) ?? {};
      // Because of its mode or a rule, Claude may ask once more about a call that was allowed here.
      const isAllowed = verdict === "run";
      if (isAllowed || limit === "planner") {
        entry.respond(record, isAllowed ? { behavior: "allow", updatedInput: input } : NOT_ASKING);
        return undefined;
      }
      const isAskedEachTime = verdict === "ask-each";
      const cwd = folders.get(request.tool_use_id);
      return { ...record, request: { ...request, isAskedEachTime, cwd } };
    }
    const { subtype, task_type, task_id, tool_use_id: startedBy } = record;
    if (subtype === "task_started" && task_type === "local_agent" && !startedBy) silenced.add(task_id);
    // A result for a call that wasn't judged here: this Claude doesn't ask, and goes by its own rules alone.
    const results = recordsOf(fieldsOf(record.message).content).filter(({ type }) => type === "tool_result");
    if (results.every(({ is_error, tool_use_id }) => is_error || judged.has(tool_use_id))) return record;
    end();
    return undefined;
  };

  const hooks = { PreToolUse: [{ hookCallbackIds: ["gate"], timeout: LONGEST_CARD_S }] };
  const planModeInstructions = limit === "planner" ? NO_PLAN_FILE : undefined;
  void entry.request({ subtype: "initialize", hooks, planModeInstructions }, 0).then((outcome) => {
    if (!outcome.ok && !outcome.closed) end();
  });
}

function limitOf(settings: AgentSettings): Limit | undefined {
  const { planning, asking } = accessOf(settings);
  if (settings.noTools) return undefined;
  return planning ? "planner" : asking === "ask" ? "ask" : undefined;
}

/** The path of the file that a call changes. */
function pathIn({ file_path, notebook_path }: Fields): string {
  return textOf(file_path ?? notebook_path);
}

function effectOf({ tool, input }: Call, { settings, services }: TurnSetup): Effect {
  const { cwd, addedFolders = [] } = settings;
  // With `isolation`, Claude makes a worktree: a branch and a folder in the project. And a message to another
  // session may make that do more than this chat may.
  if (input.isolation || (tool === MESSAGE && !OWN_AGENT.test(textOf(input.to)))) return "changes";
  const effect = effectOfTool("claude", tool);
  const path = pathIn(input);
  if (effect !== "changes" || !path) return effect;
  // Claude also writes to some folders outside, such as the one with notes for later chats.
  const isUsual = [cwd, ...addedFolders].some((folder) =>
    isUsualIn(folder, resolve(cwd, path), services.shell.home),
  );
  return isUsual ? effect : "starts-others";
}

async function inPlanner(call: Call, setup: TurnSetup): Promise<Judgement> {
  if (call.tool === SHELL)
    return (await looking(call, setup.settings)) ?? { verdict: "refuse", reason: ONLY_READING_COMMANDS };
  const verdict = verdictOn("planner", effectOf(call, setup));
  if (verdict !== "run") return { verdict: "refuse", reason: ONLY_LOOKS };
  return mayRead(call, setup) ? { verdict } : { verdict: "refuse", reason: ONLY_PROJECT };
}

/** Whether a call in Planner may read what it names. In its plan mode, Claude itself would read any file. */
function mayRead({ tool, input, folder }: Call, setup: TurnSetup): boolean {
  const { cwd, extraDirs = [], modePaths } = setup.settings;
  const { home } = setup.services.shell;
  const named = textOf(input.file_path ?? input.path).trim();
  const path = /^~([\\/]|$)/.test(named) ? join(home, named.slice(1)) : resolve(folder || cwd, named);
  // A chat in a worktree has links to what only the project's own folder holds.
  const tops = [cwd, ...extraDirs, ...(modePaths ? [dirname(modePaths.stateDir)] : [])];
  if (staysInside(tops, tool === "Glob" ? [textOf(input.pattern)] : [], [path])) return true;
  if (FOR_AGENTS.some((words) => words.test(realPathIfMade(path)))) return true;
  const allowed = setup.services.allowed.of(setup);
  return allowed.has(readRule(path, { place: { home }, allowed }));
}

/**
 * At Ask, only what the user's own settings may allow is left to Claude. What Claude itself takes for
 * harmless doesn't count, nor what its sandbox, a skill or a hook of the user's would let run.
 */
async function atAsk(call: Call, setup: TurnSetup): Promise<Judgement> {
  const verdict = verdictOn("ask", effectOf(call, setup));
  if (verdict === "run") return {};
  if (call.tool !== SHELL) return { verdict };
  const isUsers = mayBeAllowed(textOf(call.input.command), call.folder, setup);
  return (await looking(call, setup.settings)) ?? (isUsers ? {} : { verdict });
}

/** Allows a command that only looks. Undefined for one that does more. */
async function looking(
  { input: given, folder }: Call,
  { shellLooks }: AgentSettings,
): Promise<Judgement | undefined> {
  const { command: typed, description, timeout, run_in_background } = given;
  const command = await shellLooks?.lineFor(textOf(typed), folder);
  if (!command) return undefined;
  const input = { command, description, timeout, run_in_background };
  return command === typed ? { verdict: "run" } : { verdict: "run", input };
}
