/** What somebody says yes to has been in their sight, every line of it, and nothing pushes a line away. */
import "./read-first.css";
import { h } from "../design/elements.ts";

const MOST_EMPTY_LINES = 3;
/** Nothing of it can be seen, whatever signs it holds. */
const UNSEEN = /^[\s\p{Cf}\u115f\u1160\u2800\u3164\uffa0]*$/u;
/** A scrolled box may round its lines a little out of view. */
const ROUNDING = 2;
/** After these, more of a text may be in view. */
const MOVES = ["scroll", "pointermove"];

/** Scripts in which a joiner between two letters changes how they look, as in every other Persian word. */
const JOINING = "Arab Deva Beng Guru Gujr Orya Taml Telu Knda Mlym Sinh".split(" ");
const JOINED = `[${JOINING.map((script) => `\\p{sc=${script}}`).join("")}]`;
/**
 * Nobody sees these or knows them from a blank, and some reorder the text around them. So it could read as another than the
 * one that runs. A picture may be joined from several by such signs.
 */
const UNSEEN_SIGN = new RegExp(
  [
    String.raw`(\p{RGI_Emoji}|[\u200c\u200d](?<=${JOINED}.)(?=${JOINED}))`,
    String.raw`(?![ \t\n]|\r$)[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]`,
  ].join("|"),
  "gv",
);

export function asItRuns(text: string): string {
  return text.replaceAll(UNSEEN_SIGN, (sign, kept?: string) => {
    const code = sign.codePointAt(0)!.toString(16);
    return kept ?? (code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, "0")}`);
  });
}

/** A text of several lines, for an element that keeps them. */
export function wholeText(text: string): (string | HTMLElement)[] {
  return foldEmptyLines(text.split("\n")).flatMap((line, index) => [
    index > 0 ? "\n" : "",
    typeof line === "string" ? asItRuns(line) : line,
  ]);
}

/** Many empty lines together become one that counts them. */
export function foldEmptyLines(lines: readonly string[], { isDiff = false } = {}): (string | HTMLElement)[] {
  const isEmpty = (line: string) => UNSEEN.test(isDiff ? line.replace(/^[-+]/, "") : line);
  const folded: (string | HTMLElement)[] = [];
  for (let start = 0; start < lines.length; ) {
    let end = start;
    while (end < lines.length && isEmpty(lines[end]!)) end++;
    const count = end - start;
    if (count > MOST_EMPTY_LINES) folded.push(h("i", { class: "is-folded" }, `${count} empty lines`));
    else folded.push(...lines.slice(start, end));
    if (end < lines.length) folded.push(lines[end]!);
    start = end + 1;
  }
  return folded;
}

/**
 * Holds the buttons back until every line of the texts has been in view. `read` remembers that by their key, for when they
 * are drawn anew. Returns a button that goes on to the first line that hasn't.
 */
export function readFirst(
  texts: readonly HTMLElement[],
  buttons: readonly HTMLButtonElement[],
  { read, key, onRead }: { read: Set<string>; key: string; onRead?(): void },
): HTMLButtonElement {
  const parts = texts.map((text) => ({ text, seen: 0, width: 0 }));
  const further = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--sm t-btn--plain is-read-on",
      "data-tip": "You can say yes once you have seen all of it",
      click() {
        look();
        const next = parts.find(isUnread);
        if (next) goOn(next);
        look();
      },
    },
    "Read on",
  );
  show();
  if (read.has(key)) return further;

  const places = new IntersectionObserver(
    () => {
      // Also told when the texts have left the page.
      const listen = texts.some((text) => text.isConnected) ? "addEventListener" : "removeEventListener";
      for (const type of MOVES) document[listen](type, look, { capture: true });
      look();
    },
    { threshold: [0, 0.25, 0.5, 0.75, 1] },
  );
  for (const text of texts) places.observe(text);
  return further;

  function look(): void {
    if (read.has(key)) return;
    for (const part of parts) notice(part);
    if (parts.some(isUnread)) return;
    places.disconnect();
    for (const type of MOVES) document.removeEventListener(type, look, { capture: true });
    read.add(key);
    if (document.activeElement === further) texts.find(({ tabIndex }) => tabIndex === 0)?.focus();
    show();
    onRead?.();
  }

  function show(): void {
    const isRead = read.has(key);
    for (const button of buttons) button.disabled = !isRead;
    further.hidden = isRead;
  }
}

/** A text, and how far down it has been in view without a gap. */
interface Part {
  text: HTMLElement;
  seen: number;
  width: number;
}

const isUnread = ({ seen }: Part) => seen !== Number.POSITIVE_INFINITY;

function notice(part: Part): void {
  const { text } = part;
  const { top, bottom, left, width } = text.getBoundingClientRect();
  // Lines that wrap anew are at other places.
  if (isUnread(part) && width !== part.width) Object.assign(part, { seen: 0, width });
  let [from, to] = [Math.max(top, 0), Math.min(bottom, innerHeight)];
  for (let box = text.parentElement; box; box = box.parentElement) {
    if (getComputedStyle(box).overflowY === "visible") continue;
    const edge = box.getBoundingClientRect();
    from = Math.max(from, edge.top);
    to = Math.min(to, edge.bottom);
  }
  // A dialog or a menu may lie over it.
  if (from >= to || !text.contains(document.elementFromPoint(left + width / 2, (from + to) / 2))) return;
  const start = top - text.scrollTop;
  if (from - start > part.seen + ROUNDING) return;
  const isAtEnd = to - start >= text.scrollHeight - ROUNDING;
  // The lowest line in view may be cut, and counts once it is whole. A heading is higher than the rest.
  const line = 1.5 * Number.parseFloat(getComputedStyle(text).lineHeight);
  part.seen = isAtEnd ? Number.POSITIVE_INFINITY : Math.max(part.seen, to - start - line);
}

function goOn({ text, seen }: Part): void {
  text.scrollTop = seen;
  text.style.scrollMarginTop = `${text.scrollTop - seen}px`;
  text.scrollIntoView({ block: "start", behavior: "instant" });
}
