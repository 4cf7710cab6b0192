import { existsSync } from "node:fs";
import { delimiter, isAbsolute } from "node:path";
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import type { Environment } from "../../base/system.ts";
import type { Launch } from "../../clis/launch/index.ts";
import type { AgentSettings } from "../agent-options.ts";
import type { EngineServices } from "../engine-services.ts";
import { REPLACES_OLDER, standingPrompt, type WorkStyle, withStanding } from "./standing-prompt.ts";
import {
  type ArgvBuilder,
  type ArgvOptions,
  accessOf,
  buildTurnArgv,
  levelOf,
  type StartFacts,
  type TurnArgv,
} from "./turn-argv.ts";

/** How one CLI is started, and told what holds for the whole conversation. */
export interface StartRules {
  argv: ArgvBuilder;
  /** Default variables for this CLI. The run's own variables override them. */
  env?(settings: AgentSettings): Environment;
  /**
   * Worked out right before a process starts, like `startEnv`. If one throws, that ends the turn, with its
   * message as a sentence for the user.
   */
  startFacts?(setup: TurnSetup): Promise<StartFacts>;
  /**
   * The CLI runs programs that lie in the folder where it starts. So it starts in the home folder, and is
   * told the chat's folder in its own terms.
   */
  startsAtHome?: true;
  /** Nothing overrides these variables. */
  startEnv?(setup: TurnSetup): Promise<Environment>;
  /**
   * Its command line carries the standing prompt. If only that of a session's first run counts, a message brings a later
   * one. The others get it with a session's first message.
   */
  standingOnArgv?: "every-run" | "first-run";
  workStyle?: WorkStyle;
}

interface SetupInput {
  services: EngineServices;
  settings: AgentSettings;
  choice: ModelChoice;
  standingSent: boolean;
  /** The turn goes on in a session, or in a copy of one. */
  isResumed: boolean;
}

/** A turn and a start ahead use the same setup, so that the process of the one fits the other. */
export interface TurnSetup extends SetupInput {
  /** The message alone. */
  words: string;
  /** The message behind all that the agent is told with it. */
  turnPrompt: string;
  /** Where its processes start. */
  folder: string;
  /** For a CLI that is told its effort level with each turn. Undefined when the model has no such level. */
  effort?: string;
  /** The whole environment of the run. */
  env(): Environment;
  /** Await this before a process is started. It learns what `argv` and `launch` need to know for that. */
  learnFacts(): Promise<void>;
  /** What `learnFacts` has learned. Empty before. */
  facts: StartFacts;
  /** These two throw a sentence for the user when the turn can't be started that way. */
  argv(
    variant: Pick<ArgvOptions, "sessionId" | "copyOf" | "kept" | "prompt" | "promptFile"> & StartFacts,
  ): TurnArgv;
  launch(args: readonly string[], fixedEnv?: Environment): Launch;
}

export function turnSetup(
  { words, preface }: { words: string; preface: string },
  rules: StartRules,
  input: SetupInput,
): TurnSetup {
  const { settings, choice } = input;
  const { shell, models } = input.services;
  // An editor that Git opened for an agent would have no terminal, and never end. So Git takes the text as it is.
  const own = { GIT_EDITOR: "true", ...rules.env?.(settings), ...settings.env };
  const isChat = settings.mode && !settings.lean;
  const keepsOlder = rules.standingOnArgv === "first-run" && input.isResumed && isChat;
  const isTold = input.standingSent || (rules.standingOnArgv && !keepsOlder);
  const prompt = standingPrompt(settings.mode, accessOf(settings).full, settings.modePaths);
  const standing = isTold ? "" : paragraphs(keepsOlder && REPLACES_OLDER, prompt);
  const { command } = CLI_FACTS[choice.cli];
  let startEnv: Environment | undefined;

  const setup: TurnSetup = {
    ...input,
    facts: {},
    // If the chat's folder is gone, the start has to fail there, so that the user is told.
    folder: rules.startsAtHome && existsSync(settings.cwd) ? shell.home : settings.cwd,
    words,
    turnPrompt: withStanding(preface + words, standing, isChat ? rules.workStyle : undefined),
    effort: levelOf(models, choice, settings.effort),
    env: () => shell.runEnv(own),
    async learnFacts() {
      if (rules.startFacts) setup.facts = await rules.startFacts(setup);
      if (rules.startEnv) startEnv ??= await rules.startEnv(setup);
    },
    argv(variant) {
      const options = { ...settings, ...setup.facts, env: shell.runEnv(own), ...variant };
      return buildTurnArgv(rules.argv, { choice, models, home: shell.home }, options);
    },
    launch(args, fixedEnv) {
      const launch = shell.launchFor(command, args, { ...own, ...startEnv, ...fixedEnv });
      if (!launch.ok) throw new Error(launch.error.replace(/\.?$/, "."));
      return accessOf(settings).full ? launch : { ...launch, env: withoutProjectPrograms(launch.env) };
    },
  };
  return setup;
}

/** Leaves relative folders out of the PATH. In the project, they would let one of its programs pass for a harmless one. */
function withoutProjectPrograms({ PATH, ...env }: Launch["env"]): Launch["env"] {
  return PATH ? { ...env, PATH: PATH.split(delimiter).filter(isAbsolute).join(delimiter) } : env;
}
