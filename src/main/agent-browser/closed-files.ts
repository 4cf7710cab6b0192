/** Keys, logins and the app's data: agents below full access can't read them, nor upload them to a site. */
import { basename, join } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { HANDED_OVER, KEY_PLACES, LOGIN_FILES } from "../../common/rules/rights/key-places.ts";
import { realPathIfMade } from "../base/files/links.ts";
import type { Host } from "../base/host.ts";

/** Goes by the file's real path: an agent could link to a key, and the card would name only the link. */
export function isClosedFile(path: string, { home, dataDir }: Pick<Host, "home" | "dataDir">): boolean {
  const real = realPathIfMade(path);
  const lies = (places: readonly string[], folder: string) =>
    places.some((name) => holdsPath(realPathIfMade(join(folder, name)), real));
  if (LOGIN_FILES.includes(basename(real)) || lies(KEY_PLACES, home)) return true;
  return holdsPath(realPathIfMade(dataDir), real) && !lies(HANDED_OVER, dataDir);
}
