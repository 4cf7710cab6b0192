/** What a project says to OpenCode by its own files. They are read here, since OpenCode itself would run what lies beside them. */
import { existsSync, globSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { type Fields, fieldsOf, isFields, parseJson } from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { attempt } from "../../base/thrown.ts";

const PLUGIN_FOLDERS = [".opencode/plugin", ".opencode/plugins"];
/** In the order in which OpenCode lays them over each other. */
const SETTINGS = ["", ".opencode"].flatMap((folder) =>
  ["opencode.json", "opencode.jsonc"].map((name) => join(folder, name)),
);
const MAX_SETTINGS_BYTES = 256 * 1024;
/** What stands at the head of a command's or an agent's file. */
const HEAD = /^---\r?\n(.*?\n)---\r?\n/s;
/** A line of that head: indent, name with or without quotes, and value. A name may hold a colon. */
const HEAD_LINE = /^( *)(?:"([^"\n]+)"|'([^'\n]+)'|([^\s#"':].*?)):(?!\S)[^\S\n]*["']?(\w*)/gm;

/** The settings in each file, the most important last. `folders` begins with the project's own. */
export function projectSettings(folders: readonly string[]): Fields[] {
  const inOrder = folders.toReversed();
  const files = inOrder.map((folder) => ({
    command: markdownIn(folder, "command", (text) => ({ template: text.replace(HEAD, "").trim() })),
    agent: markdownIn(folder, "agent", headOf),
  }));
  const settings = settingsFiles(inOrder).map((file) => fieldsOf(settingsIn(file)));
  // `mode` is OpenCode's older name for agents, and counts more.
  const modes = settings.map(({ mode }) => ({ agent: fieldsOf(mode) }));
  return [...settings, ...files, ...modes];
}

/** The commands or agents that are files of their own, by the names that they have in the settings. */
function markdownIn(folder: string, kind: string, read: (text: string) => Fields): Fields {
  const found = [kind, `${kind}s`].flatMap((name) => {
    const cwd = join(folder, ".opencode", name);
    return globSync("{*,*/*}.md", { cwd }).map((file) => {
      const text = readSmallFile(join(cwd, file), MAX_SETTINGS_BYTES) ?? "";
      return [file.replace(/\.md$/, "").replaceAll("\\", "/"), read(text)] as const;
    });
  });
  return Object.fromEntries(found);
}

/** The fields at the head of a file. It reads only names, words and indents, which is all that rules need. */
function headOf(text: string): Fields {
  const top: Record<string, unknown> = {};
  const open = [{ indent: -1, fields: top }];
  for (const [, { length: indent = 0 } = "", ...found] of (HEAD.exec(text)?.[1] ?? "").matchAll(HEAD_LINE)) {
    const value = found.pop();
    const fields = {};
    while (open.at(-1)!.indent >= indent) open.pop();
    open.at(-1)!.fields[found.find(Boolean)!.trim()] = value || fields;
    open.push({ indent, fields });
  }
  return top;
}

/**
 * The file in one of these folders that brings a plugin, or may. OpenCode starts plugins with the first message whatever it
 * is told, and no switch keeps them out.
 */
export function pluginIn(searched: readonly string[], home: string): string | undefined {
  // Those in the home folder are the user's own.
  const folders = searched.filter((folder) => folder !== home);
  // Whatever lies there may be one: which names count changes from release to release.
  const [plugin] = folders
    .flatMap((folder) => PLUGIN_FOLDERS.map((name) => join(folder, name)))
    .flatMap((folder) => attempt(() => readdirSync(folder))?.map((name) => join(folder, name)) ?? []);
  return plugin ?? settingsFiles(folders).find(mayNamePlugin);
}

/** Whether `pluginIn` found this file only because nobody can tell what it says. */
export function isBroken(file: string): boolean {
  return /\.jsonc?$/.test(file) && !isFields(settingsIn(file));
}

function settingsFiles(folders: readonly string[]): string[] {
  return SETTINGS.flatMap((name) => folders.map((folder) => join(folder, name))).filter(existsSync);
}

/** OpenCode also fills in variables and other files, which could make a key of any name. */
function mayNamePlugin(file: string): boolean {
  const settings = settingsIn(file);
  return !isFields(settings) || Object.keys(settings).some((key) => !/^(?!plugins?$)[$\w-]+$/.test(key));
}

/** Undefined for a file that can't be read. */
function settingsIn(file: string): unknown {
  const text = readSmallFile(file, MAX_SETTINGS_BYTES);
  return text?.trim() === "" ? {} : parseJson(withoutComments(text ?? ""));
}

/**
 * A string or a comment that is never closed goes on to the text's end. Otherwise the expression would look
 * for its end again from each place, which could take hours.
 */
function withoutComments(text: string): string {
  const bare = text.replaceAll(/("(?:\\.|[^"\\])*"?)|\/\/[^\n\r]*|\/\*[\s\S]*?(?:\*\/|$)/g, "$1");
  return bare.replaceAll(/("(?:\\.|[^"\\])*"?)|,(?=\s*[}\]])/g, "$1");
}
