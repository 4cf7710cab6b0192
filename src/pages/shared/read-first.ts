/** Shows the user the text of what they are asked to allow: exactly as it will run, and to its end. */
import "./read-first.css";
import { h } from "../design/elements.ts";

const MOST_EMPTY_LINES = 3;
/** A line in which nothing can be seen, whatever characters it holds. */
const UNSEEN = /^[\s\p{Cf}\u115f\u1160\u2800\u3164\uffa0]*$/u;
/** A scrolled box may round its last line a little out of view. */
const ROUNDING = 2;

/** Scripts in which a joiner between two letters changes how they look, as in every other Persian word. */
const JOINING = "Arab Deva Beng Guru Gujr Orya Taml Telu Knda Mlym Sinh".split(" ");
const JOINED = `[${JOINING.map((script) => `\\p{sc=${script}}`).join("")}]`;
/**
 * Characters that can't be seen or told from a blank, and some that reorder the text around them. With them,
 * a command could read like another one than runs, so they are shown as codes. What the first group matches
 * is kept: an emoji may be joined from several by such characters, and some scripts need a joiner.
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

/**
 * For what nobody runs as it stands: the text and the name of a file, and the instruction of a schedule. Wide, narrow and
 * fixed blanks stay blanks there: Japanese and French need them, and so do the names of screenshots. Very many in a row
 * are written out, since they could push the words after them out of sight.
 */
export function asItReads(text: string): string {
  return text.replaceAll(/\P{Zs}+|\s{100,}/gu, (part) => asItRuns(part));
}

/** A text of several lines, for an element that keeps line breaks. */
export function wholeText(text: string, written = asItRuns): (string | HTMLElement)[] {
  return foldEmptyLines(text.split("\n")).flatMap((line, index) => [
    index > 0 ? "\n" : "",
    typeof line === "string" ? written(line) : line,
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
 * Disables the buttons until the end of the text has been in view. `read` holds the keys of the texts that
 * were read, so that buttons that are drawn anew stay enabled. Returns a button that scrolls on in the text.
 */
export function readFirst(
  text: HTMLElement,
  buttons: readonly HTMLButtonElement[],
  { read, key, onRead }: { read: Set<string>; key: string; onRead?(): void },
): HTMLButtonElement {
  const further = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--sm t-btn--plain is-read-on",
      "data-tip": "You can say yes once you have seen its end",
      click: () => text.scrollBy({ top: 0.9 * text.clientHeight, behavior: "instant" }),
    },
    "Read on",
  );
  // The observer calls `look` also when the text is first laid out.
  const size = new ResizeObserver(look);
  show();
  if (!read.has(key)) {
    size.observe(text);
    text.addEventListener("scroll", look);
    look();
  }
  return further;

  function look(): void {
    const { clientHeight, scrollHeight, scrollTop } = text;
    const isAtEnd = clientHeight > 0 && scrollHeight - scrollTop - clientHeight < ROUNDING;
    if (!isAtEnd || read.has(key)) return;
    size.disconnect();
    read.add(key);
    if (document.activeElement === further) text.focus();
    show();
    onRead?.();
  }

  function show(): void {
    const isRead = read.has(key);
    for (const button of buttons) button.disabled = !isRead;
    further.hidden = isRead;
  }
}
