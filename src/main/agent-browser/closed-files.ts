/** What no site gets from an agent below full access, which can't read it either. */
import { basename, join } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { HANDED_OVER, KEY_PLACES, LOGIN_FILES } from "../../common/rules/rights/key-places.ts";
import { realPathIfMade } from "../base/files/links.ts";
import type { Host } from "../base/host.ts";

/** By its real path: an agent may make a link in the project, and the card would name that alone. */
export function isClosedFile(path: string, { home, dataDir }: Pick<Host, "home" | "dataDir">): boolean {
  const real = realPathIfMade(path);
  const lies = (places: readonly string[], folder: string) =>
    places.some((name) => holdsPath(realPathIfMade(join(folder, name)), real));
  if (LOGIN_FILES.includes(basename(real)) || lies(KEY_PLACES, home)) return true;
  return holdsPath(realPathIfMade(dataDir), real) && !lies(HANDED_OVER, dataDir);
}
