import { statSync } from "node:fs";
import { resolve } from "node:path";
import { placesIn } from "../../../common/rules/rights/looking-commands.ts";
import { attempt } from "../../base/thrown.ts";
import { staysInside } from "./start-up-paths.ts";

/**
 * Whether a command that only looks shows nothing from outside of `tops`, and has an end. It is asked for a line that needs
 * no card, and also for the looks beside a command that the user has allowed for the whole chat.
 */
export function isFreeLook(tops: readonly string[], words: readonly string[], folder: string): boolean {
  const places = placesIn(words);
  // To git it may name what lies at the repository's top, above the project. With ":!" it only leaves something out.
  if (words[0] === "git" && places.some((place) => /^:(?![!^])/.test(place))) return false;
  // First, since a drive elsewhere may not answer.
  if (!staysInside(tops, places, [folder])) return false;
  const found = places.map((place) => attempt(() => statSync(resolve(folder, place))));
  // Until a pipe's other end lets go, somebody may change what the next command runs.
  if (found.some((file) => file?.isFIFO())) return false;
  // Between folders it follows links, as `grep -R` does.
  if (words[0] === "diff" && found.some((file) => file?.isDirectory())) return false;
  return words[0] !== "grep" || !words.some((word) => /^-\w*R/.test(word));
}
