/**
 * Before its first command, Claude has a shell read the user's start-up files, in the project's folder. There a version
 * manager, or a `PATH` that names the current folder, may put the project's own programs first, and they would run unasked.
 * So below full access Claude gets a shell that reads them in the home folder, as the app does for the variables.
 */
import { existsSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Environment } from "../../base/system.ts";
import { shellQuote } from "../../clis/launch/index.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

/** The only shells that Claude works with. */
const SHELLS = ["bash", "zsh"];

export function claudeShell({ settings, services, env }: TurnSetup): Environment {
  const { shell, ownPrograms } = services;
  if (accessOf(settings).full || settings.noTools || shell.os === "win32") return {};
  const usual = [env().SHELL ?? "", "zsh", "bash"].filter((name) => SHELLS.includes(basename(name)));
  const program = usual.map((name) => shell.resolveExecutable(name)).find(Boolean);
  if (!program) return {};
  const file = join(ownPrograms(), basename(program));
  // Never written twice, because a shell may just be reading the file.
  if (!existsSync(file)) writeFileSync(file, startingAtHome(program), { mode: 0o755 });
  return { CLAUDE_CODE_SHELL: file };
}

/**
 * A script that stands in for the shell. If Claude couldn't read the start-up files, it runs each command in
 * a login shell. That one must start in the project, so here it reads no such files.
 */
function startingAtHome(program: string): string {
  return `#!/bin/sh
case "$1 $2 $3" in
"-c -l "*SNAPSHOT_FILE=*) cd || exit ;;
"-c -l "*) shift 2; set -- -c "$@" ;;
esac
export SHELL=${shellQuote(program)}
exec "$SHELL" "$@"
`;
}
