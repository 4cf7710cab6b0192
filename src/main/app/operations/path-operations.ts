/** Finds the file that a printed path means, and hands a file to the desktop. */

import { stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { zpAgent } from "../../../common/contract/agents.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { pathSpellings } from "../../../common/rules/projects/path-spellings.ts";
import type { Shell } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import { mayLookUp } from "../../base/files/network-paths.ts";
import { answerWith, type PageRegistry, reasonOf, refusalOf } from "../../base/page-registry.ts";
import { FileSearch } from "./file-search.ts";

const NO_PATH = { ok: false, error: "Path is required" } as const;

export interface PathParts {
  home: string;
  clock: Pick<Clock, "now">;
  shell: Pick<Shell, "openPath" | "reveal">;
  /** Empty for an id that names no terminal. */
  terminalFolder(id: string): string;
}

export function registerPathOperations(
  registry: PageRegistry,
  { home, clock, shell, terminalFolder }: PathParts,
): void {
  const { members } = zpAgent;
  const search = new FileSearch(home, clock);

  registry.handle(members.resolvePath, async (_, { id, cwd, path, dirs }) => {
    const base = terminalFolder(textOf(id)) || textOf(cwd);
    const written = textOf(path)
      .trim()
      .replaceAll(/^["']|["']$/g, "");
    if (!written) return { ok: false };
    const absolute = (text: string) =>
      text.startsWith("~/") ? join(home, text.slice(2)) : resolve(base || home, text);
    const spellings = mayLookUp(base) ? pathSpellings(written).filter(mayLookUp) : [];
    for (const spelling of spellings) {
      const found = await statOf(absolute(spelling));
      if (found) return { ok: true, path: absolute(spelling), isDirectory: found.isDirectory() };
    }
    const searches = [
      (name: string) => search.inNamedFolders(listOf(dirs).map(textOf).filter(mayLookUp), name),
      (name: string) => search.under(base, name),
    ];
    for (const find of searches) {
      for (const spelling of spellings) {
        const found = await find(spelling);
        if (found) return { ok: true, path: found, isDirectory: false, searched: true };
      }
    }
    return { ok: false, path: absolute(written) };
  });

  registry.handle(members.revealInFinder, (_, path) =>
    path ? answerWith(() => shell.reveal(resolve(path))) : NO_PATH,
  );

  registry.handle(members.openPath, (_, target) =>
    target ? openOrReveal(shell, target).catch(refusalOf) : NO_PATH,
  );
}

async function openOrReveal(shell: PathParts["shell"], target: string) {
  const path = /^file:/i.test(target) ? fileURLToPath(target) : resolve(target);
  try {
    await shell.openPath(path);
    return { ok: true, revealed: false, error: null } as const;
  } catch (error) {
    if (!(await statOf(path))) return { ok: false, revealed: false, error: reasonOf(error) } as const;
    await shell.reveal(path);
    return { ok: true, revealed: true, error: null } as const;
  }
}

function statOf(path: string) {
  return stat(path).catch(() => null);
}
