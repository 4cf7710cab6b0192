const MAX_CHARS = 8000;

/**
 * A text of several lines, as agents write it: `"$(cat <<'EOF' ...)"`. Brackets must pair up in it, since an
 * old shell ends the text at the first one that closes without having been opened.
 */
const TEXT = /"\$\(cat <<'(\w+)'\n((?:(?!\1)(?:[^()\n]|\([^()'"\\`$\n]*\))*\n)*)\1\n\)"/y;
const SINGLE_QUOTED = /'([^']*)'/y;
/**
 * In a quoted text, a `$` is a plain sign only before one of these characters, as at the end of a search
 * pattern. No variable's name can begin there.
 */
const DOUBLE_QUOTED = /"((?:[^"\\$`]|\\[^\n]|\$(?=["|)\\]))*)"/y;
const ESCAPED = /\\([^\n])/y;
const PLAIN = /[^\s'"\\$`|&;<>()]+/y;
/** The sign between two commands. The next command may be on a later line. */
const OPERATOR = /(&&|\|\||[;|\n])[ \t\n]*/y;
/**
 * Output that is thrown away. A digit or a name in braces right before the `>` would belong to it, and mean
 * some other output.
 */
const TO_NOWHERE = /(?:2>&1|[12]> ?\/dev\/null|(?<![\d}])> ?\/dev\/null)(?=[ \t\n;|&]|$)/y;
const BLANK = /[ \t]+/y;
/** A comment. Every shell knows them in a line that it is given. Only at a prompt, some don't. */
const COMMENT = /#[^\n]*/y;
const LINE_ENDS = /[ \t\n]+/y;
/** How the last command ended, which can only be a number. */
const OUTCOME = /\$\?/y;
const TEXT_WITH_OUTCOME = /"((?:[^"\\$`]|\\[^\n]|\$(?:\?|(?=["|)\\])))*)"/y;
/** Signs that a shell replaces by something else, unless they are quoted. */
const EXPANDS = /^[~=^]|[=:]~|[*?[#{}]/;
/**
 * A sign for part of a file's name. Two together don't count: they stand for any number of folders in some
 * shells, and for one in others.
 */
const FILE_PATTERN = /(?<!\*)[*?](?!\*)/g;
/** Braces that a shell leaves as they are, as in `HEAD@{1}`. */
const PLAIN_BRACES = /(?<!^)\{[^{},.]*\}/g;

/** The system's own shells. One in the project could be any program. */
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

/** The commands in a line. Undefined if a shell could see more in it than words and signs between them. */
export function shellCommands(given: string): ShellCommand[] | undefined {
  // The match may only begin where blanks begin. Otherwise the rest would be read again from each blank, and
  // a model may write any number of them.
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
    // As a whole word at the beginning, "[" is a command's name and no pattern.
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
    // Output that would be thrown away is shown instead, which does no harm.
    if (next(BLANK) || next(TO_NOWHERE)) continue;
    const sign = next(OPERATOR)?.[1];
    if (sign) {
      if (command.words.length === 0) return undefined;
      commands.push({ ...command, sign });
      command = noWords();
      continue;
    }
    if (next(COMMENT)) {
      // After a command, the line's end stays unread, as it also ends the command.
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

/** The line that runs, without the shell that runs it. Codex names both, as in `bash -lc "ls"`. */
export function lineForShell(given: string): string {
  const [command, ...more] = shellCommands(given) ?? [];
  const [program = "", option = "", line = "", ...further] = command?.words ?? [];
  const isFrame = SYSTEM_SHELL.test(program) && /^-l?c$/.test(option) && more.length + further.length === 0;
  return isFrame ? line : given;
}
