import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Environment } from "../../base/system.ts";
import type { Launch } from "../../clis/launch/index.ts";
import type { AgentSettings } from "../agent-options.ts";
import type { EngineServices } from "../engine-services.ts";
import { standingPrompt, type WorkStyle, withStanding } from "./standing-prompt.ts";
import {
  type ArgvBuilder,
  type ArgvOptions,
  accessOf,
  buildTurnArgv,
  levelOf,
  type TurnArgv,
} from "./turn-argv.ts";

/** How one CLI is started, and told what holds for the whole conversation. */
export interface StartRules {
  argv: ArgvBuilder;
  /** Default variables for this CLI. The run's own variables override them. */
  env?(settings: AgentSettings): Environment;
  /** Variables that are worked out just before a process starts. Nothing overrides them. */
  startEnv?(setup: TurnSetup): Promise<Environment>;
  /** Its command line carries the standing prompt on every run. The others get it with a session's first message. */
  standingOnArgv?: boolean;
  workStyle?: WorkStyle;
  /** Its command line depends on the flags that the installed version knows. */
  wordsByVersion?: boolean;
}

interface SetupInput {
  services: EngineServices;
  settings: AgentSettings;
  choice: ModelChoice;
  standingSent: boolean;
}

/** A turn and a start ahead use the same setup, so that the process of the one fits the other. */
export interface TurnSetup extends SetupInput {
  turnPrompt: string;
  /** For a CLI that is told it with each turn. Undefined when the model has no such level. */
  effort?: string;
  /** The whole environment of the run. */
  env(): Environment;
  /** To be awaited before a process is started: `argv` may need to know the CLI's flags, and `launch` its `startEnv`. */
  learnFlags(): Promise<void>;
  /** These two throw a sentence for the user when the turn can't be started that way. */
  argv(
    variant: Pick<ArgvOptions, "sessionId" | "copyOf" | "kept" | "prompt" | "promptFile" | "knownFlags">,
  ): TurnArgv;
  launch(args: readonly string[], fixedEnv?: Environment): Launch;
}

export function turnSetup(prompt: string, rules: StartRules, input: SetupInput): TurnSetup {
  const { settings, choice } = input;
  const { shell, models, help } = input.services;
  const own = { ...rules.env?.(settings), ...settings.env };
  const told = rules.standingOnArgv || input.standingSent;
  const standing = told ? "" : standingPrompt(settings.mode, accessOf(settings).full, settings.modePaths);
  const isChat = settings.mode && !settings.lean;
  const { command } = CLI_FACTS[choice.cli];
  let knownFlags: string[] = [];
  let startEnv: Environment | undefined;

  const setup: TurnSetup = {
    ...input,
    turnPrompt: withStanding(prompt, standing, isChat ? rules.workStyle : undefined),
    effort: levelOf(models, choice, settings.effort),
    env: () => shell.runEnv(own),
    async learnFlags() {
      if (rules.wordsByVersion) knownFlags = await help.flagsOf(command, own);
      if (rules.startEnv) startEnv ??= await rules.startEnv(setup);
    },
    argv(variant) {
      const options = { ...settings, env: shell.runEnv(own), knownFlags, ...variant };
      return buildTurnArgv(rules.argv, { choice, models, home: shell.home }, options);
    },
    launch(args, fixedEnv) {
      const launch = shell.launchFor(command, args, { ...own, ...startEnv, ...fixedEnv });
      if (!launch.ok) throw new Error(launch.error.replace(/\.?$/, "."));
      return launch;
    },
  };
  return setup;
}
