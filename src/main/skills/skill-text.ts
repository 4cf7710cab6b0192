/** What a skill's file says about itself. */

const MAX_DESCRIPTION = 200;
/** Claude appends to a description where the skill came from. */
const ORIGIN_TAG = /\s*\((?:user|project|bundled|plugin[^)]*|dynamic workflow|claude\.ai sync)\)$/i;

/** Only plain and folded values are understood, which is all that a name and a description need. */
export function parseFrontMatter(text: string): Map<string, string> {
  const fields = new Map<string, string>();
  const [first = "", ...lines] = text.split(/\r?\n/);
  const end = lines.findIndex((line) => line.startsWith("---"));
  if (first.trim() !== "---" || end < 0) return fields;

  let key = "";
  for (const line of lines.slice(0, end)) {
    const entry = /^([a-z_][\w-]*):(.*)$/i.exec(line);
    if (entry) {
      key = entry[1]!;
      const value = entry[2]!.trim();
      fields.set(key, /^[>|][-+]?$/.test(value) ? "" : value.replace(/^(["'])(.*)\1$/, "$2"));
    } else if (key && /^\s+\S/.test(line)) fields.set(key, `${fields.get(key)} ${line.trim()}`.trim());
  }
  return fields;
}

/** The first sentence, on one line. */
export function shortDescription(text: string): string {
  const line = text
    .replaceAll(/\s+/g, " ")
    .trim()
    .replace(ORIGIN_TAG, "")
    .replace(/^\([\w .-]+\) /, "");
  const sentence = /^.+?[.!?](?= |$)/.exec(line)?.[0] ?? line;
  return sentence.length > MAX_DESCRIPTION
    ? `${sentence.slice(0, MAX_DESCRIPTION - 1).trimEnd()}…`
    : sentence;
}
