/** Cursor's and Grok's installers write over each other's commands, so a `cursor-agent` isn't taken on trust. */
import { realpathSync } from "node:fs";
import type { Done } from "../../../common/contract/answers.ts";
import { messageOf } from "../../base/page-registry.ts";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import type { Program } from "../../base/programs/run-program.ts";
import type { Launcher } from "./launch-rules.ts";

const INSIDE_GROK = /(?:^|[\\/])(?:\.grok[\\/]|grok(?:[-.\\/]|$))/i;
const HELP_LIMITS = { timeoutMs: 15_000, maxBytes: 1024 * 1024 };

/** Why this `cursor-agent` must not be started; empty when it may. */
export function cursorRefusal(file: string): string {
  try {
    if (!INSIDE_GROK.test(realpathSync(file))) return "";
    return "The Cursor command points to Grok. Reinstall Cursor in Settings, Agents.";
  } catch (error) {
    return messageOf(error);
  }
}

/** Asks the program itself whether it is Cursor. */
export async function verifyLauncher(
  { command, args, error }: Launcher,
  place: Pick<Program, "env" | "cwd">,
): Promise<Done> {
  if (error) return { ok: false, error };
  return checkCursorHelp(await runGuarded({ command, args: [...args, "--help"], ...place }, HELP_LIMITS));
}

/** `help` is how a run with "--help" ended. */
export function checkCursorHelp(help: { ok: boolean; stdout: string }): Done {
  if (help.ok && help.stdout.includes("Start the Cursor Agent")) return { ok: true };
  return {
    ok: false,
    error: "This command is not a working Cursor CLI. Reinstall Cursor in Settings, Agents.",
  };
}

/** Wraps a line that installs Cursor, so that another CLI's `agent` command is put back afterwards. */
export function preserveAliasLine(line: string): string {
  return `set -e
tamsel_cursor_backup=$(mktemp -d)
tamsel_cursor_alias="$HOME/.local/bin/agent"
if [ -e "$tamsel_cursor_alias" ] || [ -L "$tamsel_cursor_alias" ]; then
  cp -pP "$tamsel_cursor_alias" "$tamsel_cursor_backup/agent"
fi
tamsel_cursor_restore() {
  if [ -e "$tamsel_cursor_backup/agent" ] || [ -L "$tamsel_cursor_backup/agent" ]; then
    case "$(readlink "$tamsel_cursor_alias" || true)" in
      */cursor-agent/versions/*/cursor-agent) mv -f "$tamsel_cursor_backup/agent" "$tamsel_cursor_alias" ;;
    esac
  fi
  rm -rf "$tamsel_cursor_backup"
}
trap tamsel_cursor_restore EXIT
${line}`;
}
