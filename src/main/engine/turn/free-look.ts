import { statSync } from "node:fs";
import { resolve } from "node:path";
import { placesIn } from "../../../common/rules/rights/looking-commands.ts";
import { attempt } from "../../base/thrown.ts";
import { staysInside } from "./start-up-paths.ts";

/**
 * Whether a command that only looks shows nothing from outside of `tops`, and ends by itself. It then needs
 * no card, alone or beside a command that the user has allowed for the whole chat.
 */
export function isFreeLook(tops: readonly string[], words: readonly string[], folder: string): boolean {
  const places = placesIn(words);
  // For git, ":" may name the repository's top, which can lie above the project. ":!" only excludes.
  if (words[0] === "git" && places.some((place) => /^:(?![!^])/.test(place))) return false;
  // Checked before any file is looked up, since one outside may lie on a drive that doesn't answer.
  if (!staysInside(tops, places, [folder])) return false;
  const found = places.map((place) => attempt(() => statSync(resolve(folder, place))));
  // Reading a pipe waits for its other end. Meanwhile somebody may change what the line's next command runs.
  if (found.some((file) => file?.isFIFO())) return false;
  // When `diff` compares folders it follows links, as `grep -R` does.
  if (words[0] === "diff" && found.some((file) => file?.isDirectory())) return false;
  return words[0] !== "grep" || !words.some((word) => /^-\w*R/.test(word));
}
