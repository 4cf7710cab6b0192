/** Which of Claude's tools run, ask first, or are refused. */
import {
  type Fields,
  fieldsOf,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../src/common/rules/loose-json.ts";
import type { Flags } from "./claude-flags.ts";
import type { readSettings } from "./claude-settings.ts";

export type Verdict = "run" | "ask" | { refusal: string };

const EDITS = ["Write", "Edit"];
const COMMANDS = ["Bash", "PowerShell", "Monitor"];
const OTHER_BUILT_INS = ["Read", "Glob", "Grep", "Agent", "AskUserQuestion", "CronCreate", "EnterWorktree"];
const BUILT_INS = [...EDITS, ...COMMANDS, ...OTHER_BUILT_INS];

export class Permissions {
  readonly #flags: Flags;
  readonly #allowed: Set<string>;
  mode: string;

  constructor(flags: Flags, settings: ReturnType<typeof readSettings>) {
    const named = flags["dangerously-skip-permissions"] ? "bypassPermissions" : flags["permission-mode"];
    this.#flags = flags;
    this.#allowed = new Set(settings.allowedTools);
    this.mode = named ?? settings.defaultMode;
  }

  verdictOn(tool: string): Verdict {
    if (this.#flags["permission-prompt-tool"] && this.asksByRule(tool)) return "ask";
    const isEdit = EDITS.includes(tool);
    const isAllowed = this.#allowed.has(tool);
    // Plan mode stops only edits that no rule allows. Claude runs a command in it when a rule allows that or its
    // service finds the command harmless. Here every command counts as harmless.
    if (this.mode === "plan")
      return isEdit && !isAllowed ? { refusal: "Cannot write while in plan mode." } : "run";
    const isFree = ["bypassPermissions", "auto", isEdit && "acceptEdits"].includes(this.mode);
    const isGuarded = isEdit || COMMANDS.includes(tool) || tool === "AskUserQuestion";
    if (!isGuarded || isFree || isAllowed) return "run";
    return this.#flags["permission-prompt-tool"]
      ? "ask"
      : { refusal: `Permission to use ${tool} was not granted.` };
  }

  /**
   * Whether a rule has Claude ask before it uses the tool. Such a rule wins over whatever allows the tool.
   */
  asksByRule(tool: string): boolean {
    const { permissions } = fieldsOf(parseJson(this.#flags.settings ?? "{}"));
    return listOf(fieldsOf(permissions).ask).includes(tool);
  }

  /** What a yes for the whole session would change. */
  suggestionFor(tool: string): Fields {
    if (EDITS.includes(tool)) return { type: "setMode", mode: "acceptEdits", destination: "session" };
    return { type: "addRules", rules: [{ toolName: tool }], behavior: "allow", destination: "localSettings" };
  }

  update(changes: unknown): void {
    for (const { mode, rules } of recordsOf(changes)) {
      this.mode = textOf(mode) || this.mode;
      for (const { toolName } of recordsOf(rules)) this.#allowed.add(textOf(toolName));
    }
  }

  isOffered(tool: string): boolean {
    const { tools, disallowedTools = "" } = this.#flags;
    if (disallowedTools.split(",").includes(tool)) return false;
    return tools === undefined || !BUILT_INS.includes(tool) || tools.split(",").includes(tool);
  }
}
