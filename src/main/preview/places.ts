/**
 * A copy of the project list, which lives in the dashboard's store. An agent can open a tab while no dashboard is open,
 * and that tab still needs its project's place and cookie store.
 */

import { fieldsOf } from "../../common/rules/loose-json.ts";
import {
  type CompactSpace,
  compactSpaces,
  type Place,
  placeFor,
} from "../../common/rules/projects/agent-place.ts";
import { readJsonFile, writeWhole } from "../base/files/whole-file.ts";
import { attempt } from "../base/thrown.ts";

export interface PreviewPlaces {
  set(list: unknown): void;
  /** Null for a folder in no project. */
  placeOf(folder: string): Place | null;
  folders(): string[];
}

export function createPreviewPlaces(file: string): PreviewPlaces {
  let spaces: CompactSpace[] | undefined;

  function list(): CompactSpace[] {
    if (spaces) return spaces;
    const found = readJsonFile(file);
    spaces = compactSpaces(found.state === "read" && fieldsOf(found.value).spaces);
    return spaces;
  }

  return {
    placeOf: (cwd) => placeFor({ cwd }, list()),
    folders: () => list().map(({ path }) => path),
    set(next) {
      const compact = compactSpaces(next);
      if (JSON.stringify(compact) === JSON.stringify(list())) return;
      spaces = compact;
      // In any case the list holds for this run, and the dashboard sends it again in the next.
      attempt(() => writeWhole(file, JSON.stringify({ version: 1, spaces })));
    },
  };
}
