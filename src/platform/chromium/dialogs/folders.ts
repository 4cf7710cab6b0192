/** The computer's folders as a user knows them: well-known places, what lies in a folder, paths as people type them. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { Os } from "../../desktop.ts";
import { namedFolders } from "../../named-folders.ts";
import type { FolderEntry, Place, ShownFolder } from "./messages.ts";

/** A folder of data may hold 100,000 files. All at once, they would keep the app from everything else. */
const READ_AT_ONCE = 100;

export async function readFolder(path: string): Promise<FolderEntry[]> {
  const found = await readdir(path, { withFileTypes: true });
  const entries: FolderEntry[] = [];
  for (let from = 0; from < found.length; from += READ_AT_ONCE) {
    const some = found.slice(from, from + READ_AT_ONCE).map(async (entry) => {
      // Follows links, so that a link to a folder is a folder. One that leads nowhere is still shown.
      const facts = await stat(join(path, entry.name)).catch(() => null);
      return {
        name: entry.name,
        isFolder: facts?.isDirectory() ?? entry.isDirectory(),
        size: facts?.size ?? 0,
        changed: facts?.mtimeMs ?? 0,
      };
    });
    entries.push(...(await Promise.all(some)));
  }
  return entries;
}

export const isFolder = async (path: string): Promise<boolean> =>
  (await stat(path).catch(() => null))?.isDirectory() ?? false;

/** The folders on the way to one, from the user's home where it lies there. */
export function stepsTo(path: string, home: string): ShownFolder["steps"] {
  const above = dirname(path);
  if (path === home) return [{ name: "Home", path }];
  if (path === above) return [{ name: path === "/" ? "Computer" : path, path }];
  return [...stepsTo(above, home), { name: basename(path), path }];
}

/** The usual and the recent folders that exist, each once. */
export async function findPlaces(os: Os, home: string, recent: string[]): Promise<Place[]> {
  const named = os === "linux" ? namedFolders(home) : {};
  const mounts = os === "linux" ? await readFile("/proc/self/mounts", "utf8").catch(() => "") : "";
  const mounted = disksIn(mounts);
  const usual: Place[] = [
    { icon: "home", name: "Home", path: home },
    { icon: "desktop", name: "Desktop", path: named.DESKTOP ?? join(home, "Desktop") },
    { icon: "documents", name: "Documents", path: named.DOCUMENTS ?? join(home, "Documents") },
    { icon: "downloads", name: "Downloads", path: named.DOWNLOAD ?? join(home, "Downloads") },
    ...disks(os),
    ...mounted,
    ...recent.map((path): Place => ({ icon: "recent", name: basename(path), path })),
  ];
  // A mounted disk is there. It isn't asked, since one that fails or is being written to may answer late or never.
  const exists = await Promise.all(usual.map((place) => mounted.includes(place) || isFolder(place.path)));
  return usual.filter(
    ({ path }, index) => exists[index] && usual.findIndex((other) => other.path === path) === index,
  );
}

/** The sticks, cards and further disks of a Linux computer, which lie where few people would look. */
function disksIn(mounts: string): Place[] {
  // Disks of other computers are left out, since whoever opens one that is out of reach waits for ever. So are the mounts
  // of programs, which lie deeper.
  const folders = mounts.matchAll(/^\/dev\/\S+ (\/(?:mnt|(?:run\/)?media(?:\/[^/ ]+)?)\/[^/ ]+) /gm);
  return Array.from(folders, ([, written]) => {
    const path = written!.replaceAll(/\\(\d{3})/g, (_, octal) =>
      String.fromCharCode(Number.parseInt(octal, 8)),
    );
    return { icon: "disk", name: basename(path), path };
  });
}

/** A path that was typed or pasted, which may be short for home, quoted, or an address. */
export function typedPath(text: string, folder: string, home: string): string {
  const plain = text.trim().replace(/^(["'])([~/\\].*|[a-z]:.*)\1$/i, "$2");
  if (plain.startsWith("file://")) return fileURLToPath(plain);
  return resolve(
    folder,
    plain.replace(/^~(?=$|[/\\])/, () => home),
  );
}

/** The typed path with as much more of the name as all entries that begin so have in common. */
export async function completedPath(text: string, folder: string, home: string): Promise<string> {
  if (text.trim() === "~") return "~/";
  const begun = text.match(/[^/\\]*$/)![0];
  const above = text.slice(0, text.length - begun.length);
  const entries = await readFolder(above ? typedPath(above, folder, home) : folder).catch(() => []);
  const beginsSo = (name: string) => name.toLowerCase().startsWith(begun.toLowerCase());
  const fits = entries.filter(({ name }) => beginsSo(name) && (begun !== "" || !name.startsWith(".")));
  const [first] = fits;
  if (!first) return text;
  if (fits.length === 1) return `${above}${first.name}${first.isFolder ? (above.at(-1) ?? "/") : ""}`;
  let shared = first.name.length;
  for (const { name } of fits) while (!name.startsWith(first.name.slice(0, shared))) shared--;
  return shared > begun.length ? above + first.name.slice(0, shared) : text;
}

const disks = (os: Os): Place[] =>
  os === "win32"
    ? [..."CDEFGHIJKLMNOPQRSTUVWXYZ"].map((letter) => ({
        icon: "disk",
        name: `${letter}:`,
        path: `${letter}:\\`,
      }))
    : [{ icon: "disk", name: "Computer", path: "/" }];
