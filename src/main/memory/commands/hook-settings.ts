/** Puts the memory hook into a working folder's own Claude settings, never into the user's global ones. */
import { existsSync, rmSync } from "node:fs";
import { basename, dirname } from "node:path";
import { fieldsOf, isFields, listOf, textOf } from "../../../common/rules/loose-json.ts";
import { hideFiles } from "../../base/files/hide-folder.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { agentToolsDir, toolScript } from "../../base/tool-scripts.ts";
import { shellQuote } from "../../clis/index.ts";
import { type Git, isFolder, isTracked, MANAGED_EXCLUDES, unlinkedPath } from "../../projects/index.ts";

const OWN_HOOK = /(?:tamsel|quenbar)-memory-hook/;

/** The user's own hooks stay. A file that can't be read, or that Git tracks, is left alone. Throws what the disk says. */
export async function installClaudeMemoryHook(
  folder: string,
  app: { execPath: string; resourcesPath: string },
  git: Git,
): Promise<void> {
  const file = unlinkedPath(folder, ".claude", "settings.local.json");
  const command = [app.execPath, toolScript(agentToolsDir(app.resourcesPath), "tamsel-memory-hook")]
    .map(shellQuote)
    .join(" ");
  if (!isFolder(folder) || !settingsWithHook(file, command)) return;
  if (existsSync(file) && (await isTracked(file))) return;
  await git.ensureGitExcludes(folder, MANAGED_EXCLUDES);
  // It is read again, since Claude Code writes it too.
  const settings = settingsWithHook(file, command);
  if (!settings) return;
  writeWhole(file, `${JSON.stringify(settings, null, 2)}\n`);
  // It names folders of this computer. Git's own list of excludes is lost with its repository, and npm reads none.
  hideFiles(dirname(file), [basename(file)]);
}

/**
 * Also what only looks like it: in a project from another computer it names folders there, and in a stranger's any program.
 * A file that Git tracks came with its clone, and is left alone.
 */
export async function removeClaudeMemoryHook(folder: string): Promise<void> {
  const file = unlinkedPath(folder, ".claude", "settings.local.json");
  const stored = readJsonFile(file);
  const { hooks, ...others } = fieldsOf(stored.state === "read" && stored.value);
  if (!OWN_HOOK.test(JSON.stringify(hooks) ?? "") || (await isTracked(file))) return;
  const kept = Object.entries(fieldsOf(hooks))
    .map(([event, groups]) => [event, usersGroups(groups)] as const)
    .filter(([, groups]) => groups.length > 0);
  const settings = { ...others, ...(kept.length > 0 && { hooks: Object.fromEntries(kept) }) };
  if (Object.keys(settings).length > 0) writeWhole(file, `${JSON.stringify(settings, null, 2)}\n`);
  else rmSync(file);
}

/** Null when there is nothing to write. */
function settingsWithHook(file: string, command: string): object | null {
  const stored = readJsonFile(file);
  const settings = stored.state === "missing" ? {} : stored.state === "read" && stored.value;
  if (!isFields(settings)) return null;
  const before = fieldsOf(settings.hooks);
  // The shell's test spares a start of Node where the script would say nothing.
  const unless = (test: string) => [{ type: "command", command: `[ ${test} ] || ${command}` }];
  const hooks = {
    ...before,
    UserPromptSubmit: [
      ...usersGroups(before.UserPromptSubmit),
      { hooks: unless('-z "$TAMSEL_MEMORY_REPO" ] || [ "$TAMSEL_MANAGED_TURN" = 1') },
    ],
    PostToolUse: [
      ...usersGroups(before.PostToolUse),
      { matcher: "Read|Edit|Write|MultiEdit|NotebookEdit", hooks: unless('-z "$TAMSEL_MEMORY_REPO"') },
    ],
  };
  return JSON.stringify(hooks) === JSON.stringify(before) ? null : { ...settings, hooks };
}

function usersGroups(groups: unknown): unknown[] {
  return listOf(groups).flatMap((group) => {
    const all = listOf(fieldsOf(group).hooks);
    const hooks = all.filter((hook) => !OWN_HOOK.test(textOf(fieldsOf(hook).command)));
    if (hooks.length === all.length) return [group];
    return hooks.length > 0 ? [{ ...fieldsOf(group), hooks }] : [];
  });
}
