import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { LOOKING_PROGRAMS } from "../../../common/rules/rights/looking-commands.ts";
import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { attempt } from "../../base/thrown.ts";
import type { StandingRule } from "./allowed-for-chat.ts";
import { isUsualIn } from "./steered-paths.ts";

export const PROJECT_EDITS: StandingRule = { covers: ["edit"], words: "edits in this project" };

/** Such a word can only be a name. Another may be a pattern, or a script for a further program. */
const PLAIN = /^[\p{L}\p{M}\p{N}_./:@=+,-]+$/u;
const MOST_NAMES = 100;
const MOST_FOLDERS = 20;

/**
 * The app keeps to it by itself, because a CLI's own may cover more than the button says. Null for what is asked about
 * each time.
 */
export function standingRule(card: ApprovalCard, cwd: string, home: string): StandingRule | null {
  const { canSession, kind, title, detail, diffs = [] } = card;
  if (!canSession) return null;
  if (kind === "command") {
    const folder = resolve(cwd, card.cwd ?? "");
    // One may lie where the app can't look.
    const files = attempt(() => filesNamed(detail, folder));
    return files === undefined
      ? null
      : { covers: [`run ${detail} in ${folder}`], words: "this command", files };
  }
  // Deleting and moving are edits with a title of their own.
  if (!/^(Create|Edit) /.test(title) || diffs.length === 0 || diffs.some(({ path }) => !path)) return null;
  const isUsual = diffs.every(({ path }) => isUsualIn(cwd, resolve(cwd, path), home));
  return isUsual ? PROJECT_EDITS : null;
}

/** The state of every file that the command names. Undefined where the app can't tell them all. */
function filesNamed(command: string, cwd: string): string | undefined {
  const commands = commandsIn(command);
  // A name may also follow an option or a variable, without a blank between them.
  const names = commands
    ?.flat()
    .flatMap((word) => [word, word.replace(/^-\w/, ""), ...word.split(/[:=,@+]/)]);
  const all = [...new Set(names)];
  // That leads home, or back to a folder that nobody has named.
  const goesAstray = commands?.some((words) => /(^| )cd( -|$)/.test(words.join(" ")));
  if (!commands || goesAstray || all.length > MOST_NAMES) return undefined;

  const files = new Set<string>();
  // Any folder that it names may be one in which it goes on.
  const folders = new Set([cwd]);
  for (const folder of folders) {
    if (folders.size > MOST_FOLDERS) return undefined;
    for (const name of all) {
      const path = resolve(folder, name);
      const found = statSync(path, { throwIfNoEntry: false });
      if (found?.isDirectory()) folders.add(path);
      if (found?.isFile()) files.add(`${found.ino} ${found.size} ${found.ctimeMs}`);
    }
  }
  return [...files].join();
}

/** The words of each command. Undefined where one of them may stand for more than itself. */
function commandsIn(line: string): string[][] | undefined {
  const found: string[][] = [];
  let joint = "";
  for (const { words, sign } of shellCommands(line) ?? [{ words: [""], sign: "" }]) {
    const [program = "", option = "", script = ""] = words;
    const isShell = words.length === 3 && /(^|\/)(ba|z)?sh$/.test(program) && /^-l?c$/.test(option);
    // What a pipe hands on may be names too.
    const isFed = joint === "|" && !LOOKING_PROGRAMS.has(program);
    const inner = isShell ? commandsIn(script) : words.every((word) => PLAIN.test(word)) && [words];
    if (isFed || !inner) return undefined;
    found.push(...inner);
    joint = sign;
  }
  return found;
}
