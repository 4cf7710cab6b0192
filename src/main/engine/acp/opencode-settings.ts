/** What a project says to OpenCode by its own files. They are read here, since OpenCode itself would run what lies beside them. */
import { existsSync, globSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { type ParseError, parse as parseJsonc } from "jsonc-parser";
import { parseDocument } from "yaml";
import { type Fields, fieldsOf, isFields, textOf } from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { attempt } from "../../base/thrown.ts";

const PLUGIN_FOLDERS = [".opencode/plugin", ".opencode/plugins"];
/** In the order in which OpenCode lays them over each other. */
const SETTINGS = ["", ".opencode"].flatMap((folder) =>
  ["opencode.json", "opencode.jsonc"].map((name) => join(folder, name)),
);
const MAX_SETTINGS_BYTES = 256 * 1024;
/** What stands at the head of a command's or an agent's file. If no line closes it, it is the whole file. */
const HEAD = /^\uFEFF?---(?!-)[^\n]*(.*?)(?:\r?\n---|$)/s;
const MAX_HEAD_CHARS = 32 * 1024;
/** OpenCode lets such a line hold another colon, as in `description: Use this: always`. YAML doesn't. */
const TEXT_WITH_COLON = /^(\w+): +(?![ "'|>])(.*:.*)$/gm;

/** The settings in each file, the most important last. `folders` begins with the project's own. */
export function projectSettings(folders: readonly string[]): Fields[] {
  const inOrder = folders.toReversed();
  const files = inOrder.flatMap((folder) => [
    { command: markdownIn(folder, "command"), agent: markdownIn(folder, "agent") },
    { agent: markdownIn(folder, "mode") },
  ]);
  const settings = settingsFiles(inOrder).map((file) => fieldsOf(settingsIn(file)));
  // `mode` is OpenCode's older name for agents, and counts more.
  const modes = settings.map(({ mode }) => ({ agent: fieldsOf(mode) }));
  return [...settings, ...files, ...modes];
}

/** The commands or agents that are files of their own, by the names that they have in the settings. */
function markdownIn(folder: string, kind: string): Fields {
  const found = [kind, `${kind}s`].flatMap((name) => {
    const cwd = join(folder, ".opencode", name);
    return globSync("{*,*/*}.md", { cwd }).map((file) => {
      const text = readSmallFile(join(cwd, file), MAX_SETTINGS_BYTES) ?? "";
      const head = headOf(text);
      const usualName = file.replace(/\.md$/, "").replaceAll("\\", "/");
      return [textOf(head.name) || usualName, { ...head, template: text.replace(HEAD, "").trim() }];
    });
  });
  return Object.fromEntries(found);
}

/** Empty for a head with mistakes, which OpenCode takes for a part of the prompt. */
function headOf(text: string): Fields {
  const head = HEAD.exec(text)?.[1] ?? "";
  const read = () => {
    const versions = [head, head.replaceAll(TEXT_WITH_COLON, "$1: |-\n  $2")];
    const valid = versions.map((yaml) => parseDocument(yaml)).find(({ errors }) => errors.length === 0);
    // A few aliases could stand for more than fits into the memory.
    return fieldsOf(valid?.toJS({ maxAliasCount: 0 }));
  };
  const fields = head.length > MAX_HEAD_CHARS ? undefined : attempt(read);
  // OpenCode may understand what wasn't read here.
  return fields ?? { permission: "deny" };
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
  const text = readSmallFile(file, MAX_SETTINGS_BYTES)?.replace(/^\uFEFF/, "");
  if (text?.trim() === "") return {};
  const errors: ParseError[] = [];
  const settings = attempt(() => parseJsonc(text ?? "", errors, { allowTrailingComma: true }));
  return errors.length > 0 ? undefined : settings;
}
