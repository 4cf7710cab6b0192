/** What somebody says yes to is shown as it runs, to its end. */
import "./read-first.css";
import { h } from "../design/elements.ts";

const MOST_EMPTY_LINES = 3;
/** Nothing of it can be seen, whatever signs it holds. */
const UNSEEN = /^[\s\p{Cf}\u115f\u1160\u2800\u3164\uffa0]*$/u;
/** A scrolled box may round its last line a little out of view. */
const ROUNDING = 2;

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
 * Holds the buttons back where the text doesn't fit its box, until its end was in view. `read` remembers that by their key,
 * for when they are drawn anew. Returns a button that goes on in the text.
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
  // Also told once the text is laid out.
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
