/**
 * Cuts long names in the middle, since they often differ only at their ends. The whole name is in `data-full`.
 * Each phase only reads or only writes, so a long list is laid out a few times in all and not once per name.
 */

interface LongName {
  element: HTMLElement;
  /** As a user counts them, so that no emoji or accent is cut in two. */
  letters: string[];
  room: number;
  font: string;
  letterSpacing: string;
}

const FEWEST_KEPT = 2;

export function fitMiddle(element: HTMLElement): void {
  if (element.hasAttribute("data-full")) fitEach([element]);
}

export function fitAll(scope: ParentNode = document): void {
  fitEach([...scope.querySelectorAll<HTMLElement>("[data-full]")]);
}

export function fitEach(elements: HTMLElement[]): void {
  for (const element of elements)
    if (element.textContent !== fullName(element)) element.textContent = fullName(element);

  // The layout decides what fits: a measured width can be a pixel more, and would cut names that need no cutting.
  const laidOut = elements.filter((element) => element.clientWidth > 0);
  const { long = [], short = [] } = Object.groupBy(laidOut, (element) =>
    overflows(element) ? "long" : "short",
  );
  if (long.length > 0) cutAll(long);
  for (const element of long) offerFullName(element);
  for (const element of short) dropOwnTip(element);
}

function cutAll(elements: HTMLElement[]): void {
  const ruler = new OffscreenCanvas(0, 0).getContext("2d")!;
  const segmenter = new Intl.Segmenter();
  const names = elements.map((element) => readName(element, segmenter));
  let cuts = names.map((name) => ({ ...name, kept: mostThatFit(name, ruler) }));
  // A measured width can be less than the real one too, so what still overflows gives up a letter at a time.
  while (cuts.length > 0) {
    for (const { element, letters, kept } of cuts) element.textContent = cut(letters, kept);
    cuts = cuts.filter(({ element, kept }) => kept > FEWEST_KEPT && overflows(element));
    for (const one of cuts) one.kept -= 1;
  }
}

function readName(element: HTMLElement, segmenter: Intl.Segmenter): LongName {
  const style = getComputedStyle(element);
  return {
    element,
    letters: Array.from(segmenter.segment(fullName(element)), ({ segment }) => segment),
    room: element.clientWidth - Number.parseFloat(style.paddingLeft) - Number.parseFloat(style.paddingRight),
    font: `${style.fontWeight} ${style.fontSize} ${style.fontFamily}`,
    letterSpacing: style.letterSpacing === "normal" ? "0px" : style.letterSpacing,
  };
}

/** How many letters can stay; none when not even the fewest fit. */
function mostThatFit(
  { letters, room, font, letterSpacing }: LongName,
  ruler: OffscreenCanvasRenderingContext2D,
): number {
  Object.assign(ruler, { font, letterSpacing });
  let best = 0;
  let low = FEWEST_KEPT;
  let high = letters.length - 1;
  while (low <= high) {
    const middle = Math.floor((low + high) / 2);
    if (ruler.measureText(cut(letters, middle)).width > room) high = middle - 1;
    else [best, low] = [middle, middle + 1];
  }
  return best;
}

function cut(letters: string[], kept: number): string {
  const head = Math.ceil(kept / 2);
  return `${letters.slice(0, head).join("")}…${letters.slice(letters.length - (kept - head)).join("")}`;
}

/** A tooltip that the page set itself is never replaced. */
function offerFullName(element: HTMLElement): void {
  const { dataset } = element;
  if (dataset.tip && !dataset.tipAuto) return;
  dataset.tip = fullName(element);
  dataset.tipAuto = "1";
}

function dropOwnTip({ dataset }: HTMLElement): void {
  if (!dataset.tipAuto) return;
  delete dataset.tip;
  delete dataset.tipAuto;
}

const fullName = (element: HTMLElement) => element.dataset.full ?? "";

const overflows = (element: HTMLElement) => element.scrollWidth > element.clientWidth;
