/** From a model and a turn's settings to the words of a command line. What each CLI makes of them: `turn-argv-clis.ts`. */

import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import type { EffortLevel } from "../../../common/rules/clis/effort-levels.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentModels } from "../../clis/catalog/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { AgentOptions } from "../agent-options.ts";
import { standingPrompt } from "./standing-prompt.ts";

export type Catalog = Pick<
  AgentModels,
  "findChoice" | "effortLevelsFor" | "effortFor" | "agySlugFor" | "fastArgs" | "codexServiceTier"
>;

export interface ArgvOptions extends AgentOptions, StartFacts {
  /** The line of a process that takes one turn after another. */
  kept?: boolean;
  /** For the CLIs that take their prompt on the command line. */
  prompt?: string;
  promptFile?: string;
}

/** What only a look at the computer tells, just before a start. */
export interface StartFacts {
  /** The flags that the installed version knows. Empty when it doesn't say. */
  knownFlags?: readonly string[];
  /** The login's own settings of the CLI. */
  config?: Fields;
  /** What the CLI's sandbox lets it write, in the CLI's terms. */
  sandbox?: Fields;
  /** What the project tells its agents, where the CLI doesn't read that by itself. */
  words?: string;
  /** Rules for what the CLI refuses by itself, in its own terms. */
  forbidden?: readonly string[];
}

/** With neither `promptOnArgv` nor a `promptFile`, the prompt goes on the standard input. */
export interface TurnArgv {
  args: string[];
  promptOnArgv?: boolean;
  promptFile?: string;
}

interface Access {
  planning: boolean;
  full: boolean;
  /** Below full access, whether the CLI asks the user or decides by itself. */
  asking?: "ask" | "auto";
  /** The CLI starts with the settings of the user alone. It still follows the project's instructions. */
  ownSettingsOnly: boolean;
}

/** What a CLI's words are made from: the options, and what follows from them in the same way for every CLI. */
export interface Run extends ArgvOptions, Access {
  choice: ModelChoice;
  models: Catalog;
  home: string;
  /** The whole environment. */
  env: Environment;
  sessionId: string;
  copyOf: string;
  /** The effort, when the model has that level. Without one the CLI stays at its own. */
  level?: EffortLevel;
  standing: string;
  extraDirs: string[];
}

export type ArgvBuilder = (run: Run) => TurnArgv;

/** Throws a sentence for the user when the turn can't be put into words. */
export function buildTurnArgv(
  build: ArgvBuilder,
  { choice, models, home }: Pick<Run, "choice" | "models" | "home">,
  options: ArgvOptions,
): TurnArgv {
  const access = accessOf(options);
  const { planning, full } = access;
  // A chat in a worktree runs outside of the folder that holds the project map, and a read-only CLI reads
  // only its own folders.
  const stateDir = planning ? options.modePaths?.stateDir : "";
  return build({
    ...options,
    choice,
    models,
    home,
    env: options.env ?? {},
    sessionId: checkedSession(options.sessionId),
    copyOf: checkedSession(options.copyOf),
    level: levelOf(models, choice, options.effort),
    ...access,
    standing: standingPrompt(options.mode, full, options.modePaths),
    extraDirs: [...new Set([...(options.extraDirs ?? []), stateDir ?? ""])].filter(isFolderWord),
  });
}

export function levelOf(models: Catalog, choice: ModelChoice, effort = ""): EffortLevel | undefined {
  return models.effortLevelsFor(choice.id).find((level) => level === effort.trim());
}

/** A read-only run never gets full access: a CLI's bypass of approvals overrides its read-only switch. */
export function accessOf(options: AgentOptions): Access {
  const { mode, readOnly, fullPermissions, lean, approval, withoutProject } = options;
  const planning = isReadOnly(mode) || Boolean(readOnly);
  const full = Boolean(fullPermissions) && !planning;
  const mayAsk = !planning && !full && !lean;
  return {
    planning,
    full,
    asking: mayAsk && (approval === "ask" || approval === "auto") ? approval : undefined,
    ownSettingsOnly: !full || Boolean(withoutProject),
  };
}

export function accessKey(options: AgentOptions): string {
  return JSON.stringify(accessOf(options));
}

/** A chat's file may have come with a cloned repository, and a word that begins with a dash would be read as a flag. */
function isFolderWord(folder: string): boolean {
  return folder !== "" && !folder.startsWith("-");
}

/** The session id comes from the chat's file too, so it must not be able to pass for a flag either. */
function checkedSession(given = ""): string {
  const sessionId = given.trim();
  if (/^([a-z\d][\w.:-]{0,511})?$/i.test(sessionId)) return sessionId;
  throw new Error("This chat's saved session is damaged and cannot be resumed. Start a new chat.");
}
