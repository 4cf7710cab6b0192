/** Where each CLI was last found, kept so that the model menu has an answer before any shell has started. */
import { join } from "node:path";
import { type AgentCli, CLI_FACTS, perCli } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { pathsOf } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import type { AgentShell } from "../launch/index.ts";

/** Each CLI's program; empty for one that wasn't found. */
export type Installed = Record<AgentCli, string>;

export interface InstalledClis {
  /** The result of the last search that found any CLI, in this run or an earlier one. */
  known(): Installed | null;
  /** Looks for these CLIs on the PATH that chats run with. The others keep their last answer. */
  lookFor(clis: readonly AgentCli[]): Installed;
}

export function createInstalledClis(shell: AgentShell, dataDir: string): InstalledClis {
  const file = join(dataDir, "agent-installed-clis.json");
  let last: Installed | null = null;

  function known(): Installed | null {
    last ??= readSaved();
    return last;
  }

  function readSaved(): Installed | null {
    const read = readJsonFile(file);
    const saved = fieldsOf(read.state === "read" && read.value);
    const isPlace = (value: unknown) => typeof value === "string" && pathsOf(shell.os).isAbsolute(value);
    if (!Object.values(saved).every((value) => value === "" || isPlace(value))) return null;
    const installed = perCli((cli) => String(saved[cli] ?? ""));
    return holdsAny(installed) ? installed : null;
  }

  function remember(installed: Installed): void {
    const text = JSON.stringify(installed);
    if (text === JSON.stringify(known())) return;
    last = installed;
    // Without the saved result, the next start waits for a search of its own.
    attempt(() => writeWhole(file, text));
  }

  return {
    known,
    lookFor(clis) {
      const before = known();
      const installed = perCli((cli) =>
        clis.includes(cli) ? shell.resolveExecutable(CLI_FACTS[cli].command) : (before?.[cli] ?? ""),
      );
      // An empty result is not remembered: a broken PATH is more likely than a computer without agents.
      if (holdsAny(installed)) remember(installed);
      return installed;
    },
  };
}

function holdsAny(installed: Installed): boolean {
  return Object.values(installed).some(Boolean);
}
