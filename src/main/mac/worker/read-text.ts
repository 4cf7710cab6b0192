/** What the backend read off an app's windows, as the text that an agent gets. */
import { type Fields, isFields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";

const NOTHING_READ = "Nothing on screen could be read as text. Run tamsel-mac see for a screenshot.";
const NUMBERS = "Numbers work with press, menu, drag and scroll until the next read, find or list.";
const MORE = "The window has more than this read shows: scroll, or find what you need.";

/** With words, only the lines that hold all of them. */
export function readText(read: Fields, words = ""): string {
  const wanted = words.toLowerCase().split(/\s+/).filter(Boolean);
  const lines = recordsOf(read.lines);
  const shown = lines
    .map((line) => ({ text: lineText(line), isWindow: isWindow(line) }))
    .filter(({ text, isWindow }) => {
      if (wanted.length === 0) return text !== "";
      return !isWindow && wanted.every((word) => text.toLowerCase().includes(word));
    });
  const head = headOf(read);
  if (wanted.length > 0 && shown.length === 0)
    return `${head}\nNothing on screen matches "${words.trim()}". Run tamsel-mac read to see everything, or scroll and find again.`;
  if (shown.every(({ isWindow }) => isWindow)) return `${head}\n${NOTHING_READ}`;

  const selected = textOf(read.selected);
  return [
    head,
    ...(selected ? [`Selected text:\n${selected}`] : []),
    ...shown.map(({ text }) => text),
    ...(lines.some(isItem) ? [NUMBERS] : []),
    ...(read.more === true ? [MORE] : []),
    ...(read.note ? [textOf(read.note)] : []),
  ].join("\n");
}

function headOf({ app, front, focus }: Fields): string {
  const where = `${textOf(app) || "The app in front"}${front === false ? " (not in front)" : ""}.`;
  if (typeof focus === "number") return `${where} In focus: item ${focus}.`;
  if (!isFields(focus)) return where;
  return `${where} In focus: ${textOf(focus.kind)}${quoted(focus.name)}.`;
}

/** Empty for a line that shows nothing. */
function lineText(line: Fields): string {
  if (isItem(line)) return itemText(line);
  if (isWindow(line)) return line.window ? `== Window: ${textOf(line.window)} ==` : "";
  if (line.heading) return `# ${textOf(line.heading)}`;
  if (line.image) return `(picture: ${textOf(line.image)})`;
  return textOf(line.text);
}

function itemText({ n, kind, name, state, open, disabled, value }: Fields): string {
  const text = [
    `[${n}] ${textOf(kind)}${quoted(name)}`,
    state ? ` (${textOf(state)})` : "",
    open === true ? " (open)" : "",
    disabled === true ? " (disabled)" : "",
  ].join("");
  const held = textOf(value);
  if (!held) return text;
  // A text area.
  if (/[\r\n]/.test(held))
    return [`${text}:`, ...held.split(/\r\n?|\n/).map((row) => `    ${row}`)].join("\n");
  return `${text} = "${held}"`;
}

const quoted = (name: unknown) => (name ? ` "${textOf(name)}"` : "");
const isItem = (line: Fields) => typeof line.n === "number";
const isWindow = (line: Fields) => !isItem(line) && line.window !== undefined;
