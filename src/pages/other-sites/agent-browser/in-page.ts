/**
 * What the browser tool asks of a page, run inside it. The host puts the whole script before each call, so nothing here
 * lasts from one call to the next, and a page can't have changed it.
 */
import { oneLine } from "../../../common/rules/one-line.ts";

const MOST_NEAR = 3;
const LONGEST_NEAR = 80;
const SHORTEST_WORD = 4;
const LONGEST_DESCRIPTION = 40;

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

/** Texts of the page that the agent may have meant. */
export function textsNear(wanted: string): string[] {
  const lines = textsOfPage()
    .flatMap((text) => text.split("\n"))
    .map((line) => line.trim())
    .filter(Boolean);
  const lower = wanted.toLowerCase();
  const words = lower.split(/\W+/).filter((word) => word.length >= SHORTEST_WORD);
  const holds = (parts: string[]) =>
    lines.filter((line) => parts.some((part) => line.toLowerCase().includes(part)));
  return [...new Set([...holds([lower]), ...holds(words)])]
    .slice(0, MOST_NEAR)
    .map((line) => line.slice(0, LONGEST_NEAR));
}

export function stateOf(element: Element): "gone" | "disabled" | "framed" | "ready" {
  if (!element.isConnected) return "gone";
  if ((element as HTMLInputElement).disabled || element.ariaDisabled === "true") return "disabled";
  return element.ownerDocument.defaultView === top ? "ready" : "framed";
}

/** What would take a click on the middle of an element of a frame: null for itself, empty for nothing. */
export function coverInFrame(element: Element): string | null {
  const { x, y, width, height } = element.getBoundingClientRect();
  const at = [x + width / 2, y + height / 2] as const;
  let hit = element.ownerDocument.elementFromPoint(...at);
  for (let inner = hit; inner?.shadowRoot; hit = inner) {
    const deeper: Element | null = inner.shadowRoot.elementFromPoint(...at);
    if (!deeper || deeper === inner) break;
    inner = deeper;
  }
  if (!hit) return "";
  return takesClickOf(element, hit) ? null : describe(hit);
}

/** Whether a click on `hit` is one on the element: it lies inside, or is its label. */
export function takesClickOf(element: Element, hit: Node): boolean {
  for (let node: Node | null = hit; node; node = node.parentNode ?? (node as ShadowRoot).host ?? null)
    if (node === element || (node instanceof HTMLLabelElement && node.control === element)) return true;
  return false;
}

export function describe(element: Element): string {
  const text = textIn(element).slice(0, LONGEST_DESCRIPTION);
  const id = element.id && `#${element.id}`;
  const first = element.classList?.[0];
  return `${element.localName}${id}${first ? `.${first}` : ""}${text ? ` "${text}"` : ""}`;
}

/** Focuses a field and selects all it holds, so that what is typed next replaces it. */
export function prepareToFill(element: HTMLElement): "dropdown" | "" {
  if (element instanceof HTMLSelectElement) return "dropdown";
  element.focus();
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select();
  else getSelection()?.selectAllChildren(element);
  return "";
}

export function focus(element: HTMLElement): void {
  element.focus();
}

/** Empty when it is chosen, or why it can't be. */
export function choose(element: Element, wanted: string): string {
  if (!(element instanceof HTMLSelectElement)) return "not a dropdown";
  const options = [...element.options];
  const option = options.find(({ value, label, text }) => [value, label, text.trim()].includes(wanted));
  if (!option)
    return `no option "${wanted}"; options are ${options.map(({ label, value }) => label || value).join(", ")}`;
  element.value = option.value;
  // Two options may have the same value.
  option.selected = true;
  for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
  return "";
}

export function isFileInput(element: Element): boolean {
  return element instanceof HTMLInputElement && element.type === "file";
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

/** Never what a password field holds. */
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
  const named = document.querySelectorAll(
    "[aria-label], [title], [placeholder], [alt], input, textarea, select",
  );
  return [
    drawnText(document.body),
    ...[...named]
      .filter((element) => element.getClientRects().length > 0)
      .flatMap((element) => [
        ...["aria-label", "title", "placeholder", "alt"].map((name) => element.getAttribute(name) ?? ""),
        writtenIn(element),
      ]),
  ].filter(Boolean);
}
