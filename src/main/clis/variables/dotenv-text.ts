const ASSIGNMENT = /^(?:export\s+)?([A-Za-z_]\w*)\s*=(.*)$/s;
/** How the last line of a quoted value ends. Any other later line with that quote begins a value of its own. */
const LAST_LINE: Record<string, RegExp> = {
  "'": /^[^']*'\s*(?:#.*)?$/,
  '"': /^(?:[^"\\]|\\.)*"\s*(?:#.*)?$/,
};
const ESCAPED: Record<string, string> = { n: "\n", r: "\r", t: "\t", '"': '"', "\\": "\\" };

/** Reads a `.env` file. A name that comes again takes the later value and keeps its first place. */
export function parseDotenv(text: string): { name: string; value: string }[] {
  const values = new Map<string, string>();
  const lines = text.split(/\r\n?|\n/);
  for (let line = lines.shift(); line !== undefined; line = lines.shift()) {
    const [, name, rest = ""] = ASSIGNMENT.exec(line.trim()) ?? [];
    const further = name && valueIn(rest) === undefined ? linesToQuote(rest.trimStart()[0]!, lines) : 0;
    const value = valueIn([rest, ...lines.splice(0, further)].join("\n"));
    if (name && value !== undefined) values.set(name, value);
  }
  return [...values].map(([name, value]) => ({ name, value }));
}

/** How many lines a value goes on for, as a private key does. Read one by one, they would pass for variables. */
function linesToQuote(quote: string, lines: string[]): number {
  const at = lines.findIndex((line) => line.replaceAll(/\\./g, "").includes(quote));
  return at >= 0 && LAST_LINE[quote]!.test(lines[at]!) ? at + 1 : 0;
}

/** Nothing for a quote that is never closed. */
function valueIn(afterEquals: string): string | undefined {
  const rest = afterEquals.trimStart();
  if (rest.startsWith("'")) return /^'([^']*)'/.exec(rest)?.[1];
  if (!rest.startsWith('"')) return afterEquals.replace(/\s#.*/s, "").trim();

  // One kind of escape after the other, as the common loaders do it: a program gets the same value either way.
  const quoted = /^"((?:[^"\\]|\\.)*)"/s.exec(rest)?.[1];
  if (quoted === undefined) return undefined;
  return Object.entries(ESCAPED).reduce(
    (value, [letter, meant]) => value.replaceAll(`\\${letter}`, meant),
    quoted,
  );
}
