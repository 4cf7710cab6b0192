/**
 * What an agent that may only read can run: a few commands, of which only the words and options named here are taken.
 * The line is never run as it was written. It is put together anew from its words, each in quotes, so nothing in them
 * means anything to a shell, and no alias or function of the user's stands in for a command.
 */
import { resolve } from "node:path";
import {
  LOOKING_GIT,
  LOOKING_PROGRAMS,
  type LookingCommand,
} from "../../../common/rules/rights/looking-commands.ts";
import { quoteLine } from "../../clis/launch/index.ts";
import { isInside } from "../../projects/index.ts";

/** A piece of the line that will run, or a call of git that its repository's settings must be kept out of. */
export type Piece = string | { folder: string; words: string[] };

const MAX_CHARS = 8000;

/** A word is made of these. Unquoted signs that only a shell would replace stand for themselves. */
const WORD_PART = /'([^']*)'|"((?:[^"\\$`]|\\[^\n])*)"|\\([^\n])|([^\s'"\\$`|&;<>()]+)/y;
const OPERATOR = /&&|\|\||[;|\n]/y;
const TO_NOWHERE = /(?:2>&1|[12]?> ?\/dev\/null)(?=[\s;|&]|$)/y;
const BLANK = /[ \t]+/y;

/** The app's own. Their folder has only those that know what an agent that only reads may ask of them. */
const OWN_COMMAND = /^tamsel-[a-z]+$/;

/** Undefined when the line could do anything but read. `cwd` is where it begins. */
export function readingLine(line: string, cwd: string): Piece[] | undefined {
  const pieces: Piece[] = [];
  let folder = cwd;
  let words: string[] = [];
  for (const part of partsOf(line.trim()) ?? [{ sign: "?" }]) {
    if ("word" in part) {
      words.push(part.word);
      continue;
    }
    const isBreak = part.sign === "\n" || part.sign === ";" || part.sign === "";
    if (words.length === 0 && !isBreak) return undefined;
    if (words[0] === "cd" && words.length === 2) {
      folder = resolve(folder, words[1]!);
      pieces.push(`builtin cd -- ${quoteLine([folder])}`);
    } else if (words.length > 0) {
      const piece = commandOf(words, folder);
      if (!piece) return undefined;
      pieces.push(piece);
    }
    if (words.length > 0 && part.sign) pieces.push(isBreak ? ";" : part.sign);
    words = [];
  }
  return pieces;
}

/** Whether the line names nothing outside of `cwd`, as seen from `folder` in it, and none of the app's own commands. */
export function staysIn(cwd: string, line: string, folder: string): boolean {
  const words = (partsOf(line.trim()) ?? []).flatMap((part) => ("word" in part ? [part.word] : []));
  return [folder, ...words].every((word) => isInside(resolve(folder, word), cwd) && !OWN_COMMAND.test(word));
}

/** Words, and the signs between commands. The last sign is empty. Undefined for whatever else a shell would heed. */
function partsOf(line: string): ({ word: string } | { sign: string })[] | undefined {
  if (!line || line.length > MAX_CHARS || /[^\P{Cc}\t\n]/u.test(line)) return undefined;
  const parts: ({ word: string } | { sign: string })[] = [];
  let at = 0;
  const next = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const match = pattern.exec(line);
    if (match) at = pattern.lastIndex;
    return match;
  };
  while (at < line.length) {
    // What would go nowhere is shown instead, which does no harm.
    if (next(BLANK) || next(TO_NOWHERE)) continue;
    const sign = next(OPERATOR);
    if (sign) {
      parts.push({ sign: sign[0] });
      continue;
    }
    let word: string | undefined;
    for (let part = next(WORD_PART); part; part = next(WORD_PART)) {
      const [, single, double, escaped, plain] = part;
      const unescaped = double?.replaceAll(/\\(["\\$`])/g, "$1");
      word = (word ?? "") + (single ?? unescaped ?? escaped ?? plain ?? "");
    }
    if (word === undefined) return undefined;
    parts.push({ word });
  }
  return [...parts, { sign: "" }];
}

function commandOf([command = "", ...words]: string[], folder: string): Piece | undefined {
  if (command === "git") return gitCall(words, folder);
  if (OWN_COMMAND.test(command)) return `"$TAMSEL_COMMANDS_DIR"/${quoteLine([command, ...words])}`;
  const reader = LOOKING_PROGRAMS.get(command);
  return reader && fits(words, reader) ? `command ${quoteLine([command, ...words])}` : undefined;
}

function gitCall(given: string[], from: string): Piece | undefined {
  const words = [...given];
  let folder = from;
  while (words[0]?.startsWith("-")) {
    const option = words.shift();
    if (option === "-C" && words[0]) folder = resolve(folder, words.shift()!);
    else if (option !== "--no-pager" && option !== "-P") return undefined;
  }
  const pair = words.slice(0, 2).join(" ");
  const name = LOOKING_GIT.has(pair) ? pair : (words[0] ?? "");
  words.splice(0, name.split(" ").length);
  const rules = LOOKING_GIT.get(name);
  // An option that misses its value takes "--" for it, and then options may follow.
  const named = words.filter((word) => word !== "--");
  if (!rules || !fits(named, rules)) return undefined;
  return { folder, words: [...name.split(" "), ...(rules.first ?? []), ...words] };
}

function fits(words: string[], { options, bare }: LookingCommand): boolean {
  const allowed = new RegExp(`^(?:${options})$`, "s");
  const end = words.indexOf("--");
  const free = end < 0 ? [] : words.slice(end);
  const checked = end < 0 ? words : words.slice(0, end);
  if (bare && free.length > 0) return false;
  return checked.every((word) => (word.startsWith("-") && word !== "-" ? allowed.test(word) : !bare));
}
