/** Puts the memory hook into a working folder's own Claude settings, never into the user's global ones. */
import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import { fieldsOf, isFields, listOf, textOf } from "../../../common/rules/loose-json.ts";
import { hideFiles } from "../../base/files/hide-folder.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { memoryHooks } from "../../clis/index.ts";
import { type Git, isFolder, isTracked, MANAGED_EXCLUDES, unlinkedPath } from "../../projects/index.ts";

const OWN_HOOK = /(?:tamsel|quenbar)-memory-hook/;

/**
 * The user's own hooks stay, and one that only looks like the app's goes: it may name any program. A file that can't be read,
 * or that Git tracks, is left alone. Throws what the disk says.
 */
export async function installClaudeMemoryHook(
  folder: string,
  app: { execPath: string; resourcesPath: string },
  git: Git,
): Promise<void> {
  const file = unlinkedPath(folder, ".claude", "settings.local.json");
  const own = memoryHooks(app);
  if (!isFolder(folder) || !settingsWithHook(file, own)) return;
  if (existsSync(file) && (await isTracked(file))) return;
  await git.ensureGitExcludes(folder, MANAGED_EXCLUDES);
  // It is read again, since Claude Code writes it too.
  const settings = settingsWithHook(file, own);
  if (!settings) return;
  writeWhole(file, `${JSON.stringify(settings, null, 2)}\n`, { within: folder });
  // It names folders of this computer. Git's own list of excludes is lost with its repository, and npm reads none.
  hideFiles(dirname(file), [basename(file)]);
}

/** Null when there is nothing to write. */
function settingsWithHook(file: string, own: ReturnType<typeof memoryHooks>): object | null {
  const stored = readJsonFile(file);
  const settings = stored.state === "missing" ? {} : stored.state === "read" && stored.value;
  if (!isFields(settings)) return null;
  const before = fieldsOf(settings.hooks);
  const hooks = {
    ...before,
    UserPromptSubmit: [...usersGroups(before.UserPromptSubmit), ...own.UserPromptSubmit],
    PostToolUse: [...usersGroups(before.PostToolUse), ...own.PostToolUse],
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
