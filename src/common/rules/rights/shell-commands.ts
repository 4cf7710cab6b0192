const MAX_CHARS = 8000;

/** So an agent writes a text of several lines. An old shell ends it at a bracket that nothing in it has opened. */
const TEXT = /"\$\(cat <<'(\w+)'\n((?:(?!\1)(?:[^()\n]|\([^()'"\\`$\n]*\))*\n)*)\1\n\)"/y;
const SINGLE_QUOTED = /'([^']*)'/y;
/** As at the end of a searched line, a `$` is only a sign where nothing follows that could be a variable's name. */
const DOUBLE_QUOTED = /"((?:[^"\\$`]|\\[^\n]|\$(?=["|)\\]))*)"/y;
const ESCAPED = /\\([^\n])/y;
const PLAIN = /[^\s'"\\$`|&;<>()]+/y;
/** What follows it may stand on a later line. */
const OPERATOR = /(&&|\|\||[;|\n])[ \t\n]*/y;
/** A number or a name right before the sign would belong to it. */
const TO_NOWHERE = /(?:2>&1|[12]> ?\/dev\/null|(?<![\d}])> ?\/dev\/null)(?=[ \t\n;|&]|$)/y;
const BLANK = /[ \t]+/y;
/** Every shell that is given a line knows them, whatever else stands there. Only at a prompt some don't. */
const COMMENT = /#[^\n]*/y;
const LINE_ENDS = /[ \t\n]+/y;
/** How the last command ended, which can only be a number. */
const OUTCOME = /\$\?/y;
const TEXT_WITH_OUTCOME = /"((?:[^"\\$`]|\\[^\n]|\$(?:\?|(?=["|)\\])))*)"/y;
/** What a shell puts something else in the place of, unless quotes keep it from that. */
const EXPANDS = /^[~=^]|[=:]~|[*?[#{}]/;
/** Two together stand for any number of folders in some shells, and for one in others. */
const FILE_PATTERN = /(?<!\*)[*?](?!\*)/g;
/** As in `HEAD@{1}`. */
const PLAIN_BRACES = /(?<!^)\{[^{},.]*\}/g;

/** One of the project's could be any program. */
const SYSTEM_SHELL = /^\/(?:(?:usr|usr\/local|opt\/homebrew|run\/current-system\/sw)\/)?bin\/(?:ba|z)?sh$/;

export interface ShellCommand {
  /** As the program is given them, unless the shell expands some. */
  words: string[];
  expands: boolean;
  /** The words that stand for names of files, such as `*.js`. Undefined where the shell expands anything else. */
  patterns?: readonly number[];
  /** What joins it to the next one. Empty for the last. */
  sign: string;
  /** Where in the line its words begin, and where they end. */
  from: number;
  to: number;
}

/** Undefined for a line in which a shell could heed anything but words, and the signs between commands. */
export function shellCommands(given: string): ShellCommand[] | undefined {
  // Only from where blanks begin: the model writes the line, and from each blank the rest would be read again.
  const line = given.replace(/(?<![ \t\n])[ \t\n]+$/, "");
  if (line.length > MAX_CHARS || /[^\P{Cc}\t\n]/u.test(line)) return undefined;
  const commands: ShellCommand[] = [];
  const noWords = () => ({ words: [], expands: false, patterns: [], sign: "", from: 0, to: 0 });
  let command: ShellCommand = noWords();
  let at = line.search(/[^ \t\n]|$/);
  const next = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const match = pattern.exec(line);
    if (match) at = pattern.lastIndex;
    return match;
  };
  /** Undefined at the end of the word. */
  const nextPart = (): string | undefined => {
    const outcome =
      command.words[0] === "echo" ? (next(OUTCOME)?.[0] ?? next(TEXT_WITH_OUTCOME)?.[1]) : undefined;
    if (outcome !== undefined) return outcome.replaceAll(/\\(["\\$`])/g, "$1");
    const text = next(TEXT)?.[2]?.replace(/\n+$/, "");
    const quoted =
      text ?? next(SINGLE_QUOTED)?.[1] ?? next(DOUBLE_QUOTED)?.[1]?.replaceAll(/\\(["\\$`])/g, "$1");
    if (quoted !== undefined) return quoted;
    const plain = next(PLAIN)?.[0];
    // By itself it is the name of a command.
    const isTest = plain === "[" && command.words.length === 0 && line[at] === " ";
    const read = isTest ? "" : (plain?.replaceAll(PLAIN_BRACES, "") ?? "");
    if (EXPANDS.test(read)) {
      command.expands = true;
      const isPattern = !EXPANDS.test(read.replaceAll(FILE_PATTERN, ""));
      command.patterns =
        isPattern && command.patterns ? [...command.patterns, command.words.length] : undefined;
    }
    return plain ?? next(ESCAPED)?.[1];
  };
  while (at < line.length) {
    // What would go nowhere is shown instead, which does no harm.
    if (next(BLANK) || next(TO_NOWHERE)) continue;
    const sign = next(OPERATOR)?.[1];
    if (sign) {
      if (command.words.length === 0) return undefined;
      commands.push({ ...command, sign });
      command = noWords();
      continue;
    }
    if (next(COMMENT)) {
      // Behind a command, the end of the line is the command's too.
      if (command.words.length === 0) next(LINE_ENDS);
      continue;
    }
    if (command.words.length === 0) command.from = at;
    let word = nextPart();
    if (word === undefined) return undefined;
    for (let part = nextPart(); part !== undefined; part = nextPart()) word += part;
    command.words.push(word);
    command.to = at;
  }
  if (command.words.length > 0) return [...commands, command];
  const last = commands.pop();
  return last?.sign === ";" || last?.sign === "\n" ? [...commands, { ...last, sign: "" }] : undefined;
}

/** Codex names the shell together with the line that it runs. */
export function lineForShell(given: string): string {
  const [command, ...more] = shellCommands(given) ?? [];
  const [program = "", option = "", line = "", ...further] = command?.words ?? [];
  const isFrame = SYSTEM_SHELL.test(program) && /^-l?c$/.test(option) && more.length + further.length === 0;
  return isFrame ? line : given;
}
