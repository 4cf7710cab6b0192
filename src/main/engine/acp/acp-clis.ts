/** The four CLIs that speak the Agent Client Protocol, and all in which they differ. */
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";
import { modelFor } from "../../clis/catalog/index.ts";
import { checkCursorHelp } from "../../clis/launch/index.ts";
import { askCli } from "../setup/ask-cli.ts";
import { standingPrompt } from "../setup/standing-prompt.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import { grokReader, kimiReader, opencodeReader } from "./acp-readers.ts";
import { type AcpRecords, grokRecords, kimiRecords, opencodeRecords } from "./acp-records.ts";
import type { AcpAccess, AcpOpening, AcpServer } from "./acp-server.ts";
import {
  configureCursor,
  configureGrok,
  configureKimi,
  configureOpencode,
  type SessionSettings,
} from "./acp-settings.ts";
import { ownPort } from "./opencode-port.ts";
import { countUsage } from "./opencode-usage.ts";
import { waitOf } from "./opencode-waits.ts";

export interface AcpCli extends AcpOpening {
  /**
   * The switch for a one-shot run. A CLI without it has no such run, not even as the way out when a process
   * fails to start.
   */
  oneShotSwitch?: string;
  /** Rejects, with words for the user, when the program is not to be started. */
  verify?(setup: TurnSetup): Promise<void>;
  /** Variables that hold whatever the user has set. An undefined one is taken away. */
  env?(access: AcpAccess): Environment;
  /** Switches for a port of its own, where `waitOf` and `countUsage` ask. */
  ownPort?(): Promise<string[]>;
  waitOf?(server: AcpServer, cwd: string, now: number): Promise<string>;
  /** For a CLI whose answer to a prompt lacks a part of what the turn has used. */
  countUsage?(server: AcpServer, cwd: string): Promise<() => Promise<Fields>>;
  settings(setup: TurnSetup, access: AcpAccess): SessionSettings;
  configure(server: AcpServer, settings: SessionSettings): Promise<void>;
  takesImages?: true;
  /** The CLI runs the shell lines of a command of the user's own that begins a message, even in plan mode. */
  runsTypedCommands?: true;
  /** Its requests don't say all that a call would do: see `call-inputs.ts`. */
  tellsInputsApart?: true;
  records(): AcpRecords;
  reader(setup: TurnSetup): StreamReader;
  /** It reports on its background agents in turns that it begins by itself. */
  adopts?: true;
}

export function acpAccess({ settings }: TurnSetup, cli: AcpCli): AcpAccess {
  const { planning, full, asking } = accessOf(settings);
  const rules = cli.sessionMeta ? standingPrompt(settings.mode, full, settings.modePaths) : "";
  return { planning, full, level: asking ?? "", rules };
}

export const GROK: AcpCli = {
  name: "Grok",
  oneShotSwitch: "TAMSEL_GROK_ONESHOT",
  // With an approval level, Grok's questions set the limit. A sandbox would refuse what the user has allowed.
  env: ({ planning, full, level }) => ({
    GROK_SANDBOX: planning ? "read-only" : full || level ? undefined : "workspace",
  }),
  reopen: "session/resume",
  // Both flags are always named, so that a resumed session can't keep the level that it had.
  sessionMeta: ({ level, rules }) => ({
    yoloMode: !level,
    autoMode: level === "auto",
    ...(rules && { rules }),
  }),
  settings: (setup) => ({ model: setup.choice.model, effort: setup.effort ?? "", modeId: "" }),
  configure: configureGrok,
  records: grokRecords,
  reader: grokReader,
  adopts: true,
};

export const KIMI: AcpCli = {
  name: "Kimi",
  oneShotSwitch: "TAMSEL_KIMI_ONESHOT",
  reopen: "session/resume",
  settings: (setup, { planning, level }) => ({
    model: setup.choice.alias || setup.choice.model,
    effort: setup.effort ?? "",
    // At full access Kimi asks, and the app says yes. The mode is still named, to end an earlier plan mode.
    modeId: planning ? "plan" : level === "auto" ? "yolo" : "default",
  }),
  configure: configureKimi,
  records: kimiRecords,
  reader: kimiReader,
};

/** What it may do is set by variables that its one-shot run needs too: `opencode-access.ts`. */
export const OPENCODE: AcpCli = {
  name: "OpenCode",
  oneShotSwitch: "TAMSEL_OPENCODE_ONESHOT",
  reopen: "session/resume",
  settings: ({ choice }, { planning }) => ({
    model: choice.model,
    // What the user's own OpenCode settings say. Left alone, each session and each model begins with the lowest.
    effort: "default",
    modeId: planning ? "plan" : "build",
  }),
  configure: configureOpencode,
  ownPort,
  waitOf,
  countUsage,
  runsTypedCommands: true,
  tellsInputsApart: true,
  records: opencodeRecords,
  reader: opencodeReader,
};

export const CURSOR: AcpCli = {
  name: "Cursor",
  async verify(setup) {
    const checked = checkCursorHelp(await askCli(setup, ["--help"]));
    if (!checked.ok) throw new Error(checked.error);
  },
  capabilities: { subagents: true, parameterizedModelPicker: true },
  reopen: "session/load",
  modelList: "cursor/list_available_models",
  settings: (setup, { planning }) => ({
    // The app's own passes ask every CLI for a low effort, which this model need not have.
    model: modelFor(setup.choice, setup.settings.lean ? (setup.effort ?? "") : setup.settings.effort),
    effort: "",
    modeId: planning ? "plan" : "agent",
  }),
  configure: configureCursor,
  takesImages: true,
  records: opencodeRecords,
  reader: opencodeReader,
};
