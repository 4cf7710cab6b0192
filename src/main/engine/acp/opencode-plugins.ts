/** What OpenCode runs of a project whatever it is told: its plugins start with the first message, and no switch keeps them out. */
import { globSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { isFields, parseJson } from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { attempt } from "../../base/thrown.ts";

const PLUGIN_FOLDERS = [".opencode/plugin", ".opencode/plugins"];
const SETTINGS = "{.opencode/,}opencode.{json,jsonc}";
const MAX_SETTINGS_BYTES = 256 * 1024;

/** The file in one of these folders that brings one, or may. */
export function pluginIn(searched: readonly string[], home: string): string | undefined {
  // Those in the home folder are the user's own.
  const folders = searched.filter((folder) => folder !== home);
  // Whatever lies there may be one: which names count changes from release to release.
  const [plugin] = folders
    .flatMap((folder) => PLUGIN_FOLDERS.map((name) => join(folder, name)))
    .flatMap((folder) => attempt(() => readdirSync(folder))?.map((name) => join(folder, name)) ?? []);
  const settings = folders.flatMap((folder) =>
    globSync(SETTINGS, { cwd: folder }).map((file) => join(folder, file)),
  );
  return plugin ?? settings.find(mayNamePlugin);
}

/** OpenCode also fills in variables and other files, which could make a key of any name. */
function mayNamePlugin(file: string): boolean {
  const text = readSmallFile(file, MAX_SETTINGS_BYTES);
  if (text?.trim() === "") return false;
  const settings = parseJson(withoutComments(text ?? ""));
  return !isFields(settings) || Object.keys(settings).some((key) => !/^(?!plugins?$)[$\w-]+$/.test(key));
}

/** What is never closed goes to the end. To look for that end again from each of its places would take hours. */
function withoutComments(text: string): string {
  const bare = text.replaceAll(/("(?:\\.|[^"\\])*"?)|\/\/[^\n\r]*|\/\*[\s\S]*?(?:\*\/|$)/g, "$1");
  return bare.replaceAll(/("(?:\\.|[^"\\])*"?)|,(?=\s*[}\]])/g, "$1");
}
