/** What Claude Code runs to be told what the project has learnt, and the hook's place in a folder's own Claude settings. */
import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import { fieldsOf, isFields, listOf, textOf } from "../../../common/rules/loose-json.ts";
import { hideFiles } from "../../base/files/hide-folder.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { agentToolsDir, toolScript } from "../../base/tool-scripts.ts";
import { shellQuote } from "../../clis/index.ts";
import { type Git, isFolder, isTracked, MANAGED_EXCLUDES, unlinkedPath } from "../../projects/index.ts";

const OWN_HOOK = /(?:tamsel|quenbar)-memory-hook/;

/**
 * The app's hooks for Claude Code. A chat's Claude may find the same ones in its folder's settings too. It
 * runs a command only once, however many settings name it.
 */
export function memoryHooks(app: { execPath: string; resourcesPath: string }) {
  const script = toolScript(agentToolsDir(app.resourcesPath), "tamsel-memory-hook");
  const command = [app.execPath, script].map(shellQuote).join(" ");
  // The shell's test spares a start of Node where the script would say nothing.
  const unless = (test: string) => [{ type: "command", command: `[ ${test} ] || ${command}` }];
  return {
    UserPromptSubmit: [{ hooks: unless('-z "$TAMSEL_MEMORY_REPO" ] || [ "$TAMSEL_MANAGED_TURN" = 1') }],
    PostToolUse: [
      { matcher: "Read|Edit|Write|MultiEdit|NotebookEdit", hooks: unless('-z "$TAMSEL_MEMORY_REPO"') },
    ],
  };
}

/**
 * Replaces the app's hooks in a folder's Claude settings by these, or by none. The user's own hooks stay. One
 * that only looks like the app's goes, since it may name any program. A file that can't be read, or that Git
 * tracks, is left alone. Throws what the disk says.
 */
export async function setMemoryHooks(
  folder: string,
  own: Partial<ReturnType<typeof memoryHooks>>,
  git: Git,
): Promise<void> {
  const file = unlinkedPath(folder, ".claude", "settings.local.json");
  if (!isFolder(folder) || !settingsWith(file, own)) return;
  if (existsSync(file) && (await isTracked(file))) return;
  await git.ensureGitExcludes(folder, MANAGED_EXCLUDES);
  // The file is read again, since Claude Code writes it too.
  const settings = settingsWith(file, own);
  if (!settings) return;
  writeWhole(file, `${JSON.stringify(settings, null, 2)}\n`, { within: folder });
  // The file names folders of this computer, so it must not be committed or packed. Git's own list of
  // excludes won't do: it is lost with the repository, and npm doesn't read it.
  hideFiles(dirname(file), [basename(file)]);
}

/** Null when there is nothing to write. */
function settingsWith(file: string, own: Partial<ReturnType<typeof memoryHooks>>): object | null {
  const stored = readJsonFile(file);
  const settings = stored.state === "missing" ? {} : stored.state === "read" && stored.value;
  if (!isFields(settings)) return null;
  const before = fieldsOf(settings.hooks);
  const hooks = { ...before };
  for (const event of ["UserPromptSubmit", "PostToolUse"] as const) {
    const groups = [...usersGroups(before[event]), ...(own[event] ?? [])];
    if (groups.length > 0) hooks[event] = groups;
    else delete hooks[event];
  }
  if (JSON.stringify(hooks) === JSON.stringify(before)) return null;
  return { ...settings, hooks: Object.keys(hooks).length > 0 ? hooks : undefined };
}

function usersGroups(groups: unknown): unknown[] {
  return listOf(groups).flatMap((group) => {
    const all = listOf(fieldsOf(group).hooks);
    const hooks = all.filter((hook) => !OWN_HOOK.test(textOf(fieldsOf(hook).command)));
    if (hooks.length === all.length) return [group];
    return hooks.length > 0 ? [{ ...fieldsOf(group), hooks }] : [];
  });
}
