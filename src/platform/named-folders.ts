import { readFileSync } from "node:fs";
import { join } from "node:path";

/** Linux names a user's folders in their language, and says in a file which is which. The keys are as `DOCUMENTS`. */
export function namedFolders(home: string): Record<string, string> {
  try {
    const text = readFileSync(join(home, ".config/user-dirs.dirs"), "utf8");
    const lines = text.matchAll(/^XDG_(\w+)_DIR="(.*)"$/gm);
    return Object.fromEntries(
      Array.from(lines, ([, name, path]) => [name, path!.replace("$HOME", () => home)]),
    );
  } catch {
    return {};
  }
}
