const ASSIGNMENT = /^(?:export\s+)?([A-Za-z_]\w*)\s*=(.*)$/s;
const ESCAPED: Record<string, string> = { n: "\n", r: "\r", t: "\t", '"': '"', "\\": "\\" };

/** Reads a `.env` file. A name that comes again takes the later value and keeps its first place. */
export function parseDotenv(text: string): { name: string; value: string }[] {
  const values = new Map<string, string>();
  for (const line of text.split(/\r\n?|\n/)) {
    const [, name, rest = ""] = ASSIGNMENT.exec(line.trim()) ?? [];
    const value = valueIn(rest);
    if (name && value !== undefined) values.set(name, value);
  }
  return [...values].map(([name, value]) => ({ name, value }));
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
