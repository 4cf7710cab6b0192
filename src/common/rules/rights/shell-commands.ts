const MAX_CHARS = 8000;

/** A word is made of these. Unquoted signs that only a shell would replace stand for themselves. */
const WORD_PART = /'([^']*)'|"((?:[^"\\$`]|\\[^\n])*)"|\\([^\n])|([^\s'"\\$`|&;<>()]+)/y;
const OPERATOR = /&&|\|\||[;|\n]/y;
const TO_NOWHERE = /(?:2>&1|[12]?> ?\/dev\/null)(?=[\s;|&]|$)/y;
const BLANK = /[ \t]+/y;

export interface ShellCommand {
  /** As the program is given them. */
  words: string[];
  /** What joins it to the next one. Empty for the last. */
  sign: string;
}

/** Undefined for a line in which a shell would heed anything but words, and the signs between commands. */
export function shellCommands(given: string): ShellCommand[] | undefined {
  const line = given.trim();
  if (!line || line.length > MAX_CHARS || /[^\P{Cc}\t\n]/u.test(line)) return undefined;
  const commands: ShellCommand[] = [];
  let words: string[] = [];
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
    const [sign] = next(OPERATOR) ?? [];
    if (sign) {
      commands.push({ words, sign });
      words = [];
      continue;
    }
    let word: string | undefined;
    for (let part = next(WORD_PART); part; part = next(WORD_PART)) {
      const [, single, double, escaped, plain] = part;
      const unescaped = double?.replaceAll(/\\(["\\$`])/g, "$1");
      word = (word ?? "") + (single ?? unescaped ?? escaped ?? plain ?? "");
    }
    if (word === undefined) return undefined;
    words.push(word);
  }
  return [...commands, { words, sign: "" }];
}
