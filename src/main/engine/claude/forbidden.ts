/**
 * Rules for what Claude never does, whatever else it is allowed. Claude applies them to its commands too, as
 * far as these read a file by its name. A program that only works with a key, such as `ssh -i`, still does.
 */
import { join } from "node:path";
import { slashPath } from "../../../common/rules/projects/folder-path.ts";
import { JOB_RULES } from "../../../common/rules/rights/command-rules.ts";
import { KEY_PLACES } from "../../../common/rules/rights/key-places.ts";
import { gitFolderOf } from "../../base/files/git-folder.ts";
import type { Environment } from "../../base/system.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { rulesIn, usersSettings } from "./users-rules.ts";

/**
 * Secrets in the app's data folder. The first one decrypts all that is encrypted there. What the user hands
 * to an agent lies in the same folder, and stays readable.
 */
const PRIVATE_DATA = [
  ...["secret-key.json", "session.*", "accounts", "browser", "chat-copies", "unsaved-words"],
  "agent-profiles/**/auth.json",
];
/** The credentials of every Claude login, whichever folder it has. */
const CLAUDE_LOGINS = "//**/.credentials.json";

export function forbiddenIn(setup: TurnSetup): string[] {
  const { settings, services } = setup;
  const { full, ownSettingsOnly } = accessOf(settings);
  if (settings.noTools) return [];
  const secret = [
    ...KEY_PLACES.map((place) => `~/${place}`),
    ...PRIVATE_DATA.map((name) => `${fromTop(services.dataDir)}/${name}`),
    CLAUDE_LOGINS,
  ];
  return [
    ...(full ? [] : secret.map((path) => `Read(${path})`)),
    ...(ownSettingsOnly ? forbiddenByProject(settings.cwd) : []),
  ];
}

/** The variable by which `tamsel-job` refuses the commands that the user or the project denies Claude. */
export function rulesOnJobs(setup: TurnSetup): Environment {
  const denied = [...rulesIn(usersSettings(setup), "deny"), ...forbiddenByProject(setup.settings.cwd)];
  const commands = denied.flatMap((rule) => /^Bash\((.+)\)$/s.exec(rule)?.[1] ?? []);
  const rules = commands.map((command) => [command.replace(/:\*$/, " *"), "deny"]);
  return { [JOB_RULES]: JSON.stringify(Object.fromEntries(rules)) };
}

/**
 * What the project's Claude settings forbid, read from the places where Claude reads them. All else in them
 * is ignored, since a clone may have brought it.
 */
function forbiddenByProject(cwd: string): string[] {
  const [, checkout] = /^(.+)[\\/]\.git[\\/]worktrees[\\/][^\\/]+$/.exec(gitFolderOf(cwd)) ?? [];
  const files = [
    join(cwd, ".claude", "settings.json"),
    ...[cwd, checkout ?? cwd].map((folder) => join(folder, ".claude", "settings.local.json")),
  ];
  const rules = files.flatMap((file) => rulesIn(file, "deny"));
  const top = fromTop(cwd);
  return [...new Set(rules)]
    .filter(Boolean)
    .map((rule) => rule.replace(/^(Read|Edit|Write)\((?=\/(?!\/))/, (start) => start + top));
}

/** An absolute path in Claude's rules. With one slash, it would begin at the file that holds the rules. */
function fromTop(path: string): string {
  const drive = (_: string, letter: string) => `/${letter.toLowerCase()}`;
  return `/${slashPath(path)
    .replace(/^([a-z]):/i, drive)
    .replaceAll(/[\\[\]*?!#]/g, "\\$&")}`;
}
