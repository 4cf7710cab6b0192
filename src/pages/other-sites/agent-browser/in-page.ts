/**
 * What the browser tool asks of a page, run inside it. The host puts the whole script before each call, so nothing here
 * lasts from one call to the next, and a page can't have changed it.
 */
import { oneLine } from "../../../common/rules/one-line.ts";

export { choose, focus, hasKeyboard, heldBy, isFileInput, prepareToFill, prepareToType } from "./fields.ts";
export { clickBox, coverOfFrame, placeOf, roomAround, watchPress } from "./pointing.ts";

const MOST_NEAR = 3;
const LONGEST_NEAR = 80;
const SHORTEST_WORD = 4;

/**
 * The one element that a selector means, or "count:" and how many there are, or "bad:" and why it is no selector. Of
 * several none is chosen by its place, since that changes with the page.
 */
export function pickElement(
  selector: string,
  name: string,
  mayBeHidden: boolean,
  onlyCounts: boolean,
): Element | string {
  let found: Element[];
  try {
    found = [...document.querySelectorAll(selector)];
  } catch (error) {
    return `bad:${(error as Error).message}`;
  }
  const seen = found.filter(isSeen);
  if (seen.length > 0 || !mayBeHidden) found = seen;
  const wanted = plain(name);
  if (wanted) {
    const named = found.map((element) => ({ element, names: namesOf(element) }));
    const equal = named.filter(({ names }) => names.includes(wanted));
    const close =
      equal.length > 0 ? equal : named.filter(({ names }) => names.some((one) => one.includes(wanted)));
    found = close.map(({ element }) => element);
  }
  return found.length === 1 && !onlyCounts ? found[0]! : `count:${found.length}`;
}

export function pageHas(wanted: string): boolean {
  return textsOfPage().some((text) => text.includes(wanted));
}

/** The lines that hold the wanted text, as the user reads them, whatever tags are in them. */
export function linesWith(wanted: string): string[] {
  const lines = textsOfPage().flatMap((text) => text.split("\n"));
  return lines.filter((line) => plain(line).includes(plain(wanted)));
}

/** Texts of the page that the agent may have meant. */
export function textsNear(wanted: string): string[] {
  const lines = textsOfPage()
    .flatMap((text) => text.split("\n"))
    .map((line) => line.trim())
    .filter(Boolean);
  const lower = wanted.toLowerCase();
  const words = lower.split(/[^\p{L}\p{M}\p{N}_]+/u).filter((word) => word.length >= SHORTEST_WORD);
  const holds = (parts: string[]) =>
    lines.filter((line) => parts.some((part) => line.toLowerCase().includes(part)));
  return [...new Set([...holds([lower]), ...holds(words)])]
    .slice(0, MOST_NEAR)
    .map((line) => line.slice(0, LONGEST_NEAR));
}

export function whereItIs(): { state: DocumentReadyState; title: string; url: string } {
  return { state: document.readyState, title: document.title, url: location.href };
}

function isSeen(element: Element): boolean {
  return element.getClientRects().length > 0 && getComputedStyle(element).visibility !== "hidden";
}

function plain(text: string | null | undefined): string {
  return oneLine(text ?? "").toLowerCase();
}

/** As it is drawn, so without what is hidden. */
function drawnText(element: Element | null | undefined): string {
  // biome-ignore lint/performance/useDomNodeTextContent: the content holds scripts and hidden parts too
  return (element as HTMLElement | null | undefined)?.innerText ?? "";
}

function textIn(element: Element | null | undefined): string {
  return oneLine(drawnText(element));
}

/** What is written in a field, but never a password. */
function writtenIn(element: Element): string {
  const { value, type } = element as HTMLInputElement;
  return typeof value === "string" && type !== "password" && type !== "hidden" ? value : "";
}

function namesOf(element: Element): string[] {
  const described = (element.getAttribute("aria-labelledby") ?? "").split(/\s+/).filter(Boolean);
  return [
    ...["aria-label", "placeholder", "title", "alt"].map((name) => element.getAttribute(name)),
    textIn(element),
    writtenIn(element),
    ...[...((element as HTMLInputElement).labels ?? [])].map(textIn),
    ...described.map((id) => textIn(document.getElementById(id))),
  ]
    .map(plain)
    .filter(Boolean);
}

/** All texts of the page, with the names that a screen reader would say, since the outline shows those. */
function textsOfPage(): string[] {
  return [...rootsIn(document)].flatMap((root) => {
    const named = root.querySelectorAll(
      "[aria-label], [title], [placeholder], [alt], input, textarea, select",
    );
    const drawn = "host" in root ? [...root.children] : [(root as Document).body];
    return [
      ...drawn.map(drawnText),
      ...[...named]
        .filter((element) => element.getClientRects().length > 0)
        .flatMap((element) => [
          ...["aria-label", "title", "placeholder", "alt"].map((name) => element.getAttribute(name) ?? ""),
          writtenIn(element),
        ]),
    ].filter(Boolean);
  });
}

/** The page with its components, and with its frames as far as they let it look into them. */
function* rootsIn(root: Document | ShadowRoot): Generator<Document | ShadowRoot> {
  yield root;
  for (const element of root.querySelectorAll("*")) {
    const inner = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument;
    if (inner) yield* rootsIn(inner);
  }
}
