/**
 * The projects whose turns the usage sync counts. Only the window knows the user's list, and the sync also runs without
 * one. A project that was removed stays here, because its turns did happen.
 */
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";
import { realFolder } from "../projects/index.ts";
import { cleanRepoPaths } from "./summary/usage-rows.ts";

const MAX_PROJECTS = 500;

export function createUsageProjects(file: string, report: ReportError) {
  let loading: Promise<string[]> | undefined;
  let isDamaged = false;

  async function load(): Promise<string[]> {
    const stored = readJsonFile(file);
    const refusal = refusalIn(stored);
    if (refusal) throw refusal;
    isDamaged = stored.state === "damaged";
    const folders = await realFolders(stored.state === "read" && fieldsOf(stored.value).paths);
    return folders.slice(-MAX_PROJECTS);
  }

  function save(paths: string[]): void {
    try {
      if (isDamaged) setAside(file);
      isDamaged = false;
      writeWhole(file, JSON.stringify({ paths }), { ownerOnly: true });
    } catch (error) {
      // The list stays in memory, and the window names its projects again at the next start.
      report("usage-projects", error);
    }
  }

  /** The known projects. Null while the system refuses the file, and then the next call reads it again. */
  function held(): Promise<string[] | null> {
    loading ??= load();
    return loading.catch((error) => {
      loading = undefined;
      report("usage-projects", error);
      return null;
    });
  }

  return {
    /** Never fails. */
    async remember(given: unknown): Promise<void> {
      const [paths, folders] = await Promise.all([held(), realFolders([given].flat())]);
      if (!paths) return;
      const added = folders.filter((folder) => !paths.includes(folder));
      if (added.length === 0) return;
      paths.push(...added);
      paths.splice(0, paths.length - MAX_PROJECTS);
      save(paths);
    },
    /** Oldest first. */
    list: async () => [...((await held()) ?? [])],
  };
}

/** A folder that is gone keeps the path it was given. */
async function realFolders(paths: unknown): Promise<string[]> {
  const folders = await Promise.all(
    cleanRepoPaths(paths).map(async (path) => (await realFolder(path)) || path),
  );
  return [...new Set(folders)];
}
