/**
 * The sidebar's lists are drawn at every turn's start and end, and mostly nothing in them changed. So a line keeps its
 * element for as long as it is drawn: the focus stays, an icon's animation goes on, and a click never lands on another
 * line.
 */

/** A line's look is worked out only when it is drawn, which most lines of a long list never are. */
export interface Line<Look = unknown> {
  key: string;
  /** Drawn even when it is scrolled out of sight. */
  isSelected?: boolean;
  /** The moving blocks that it is in, with its place in each. */
  folds?: { fold: Fold; index: number; length: number }[];
  /** All that the line shows, as plain data. */
  look(): Look;
  /** Runs once, so its handlers must look up what may change. */
  make(): HTMLElement;
  /** Runs whenever the line's look has changed. */
  paint(element: HTMLElement, look: Look): void;
}

/** A block of lines that is opening or shutting. */
export interface Fold {
  isOpening: boolean;
  isOver(): boolean;
  /** How much of the block shows at this moment, from 0 to 1. */
  share(): number;
}

/**
 * Makes the holder's children these lines, in order. Returns those that are new or look different. With `onlyMoved`,
 * a line that is there already is taken to look as it did.
 */
export function placeLines(holder: HTMLElement, lines: Line[], { onlyMoved = false } = {}): HTMLElement[] {
  const before = [...holder.children] as HTMLElement[];
  const unused = new Map(before.map((element) => [element.dataset.key, element]));
  const focused = focusedLine(holder);
  const painted: HTMLElement[] = [];

  const elements = lines.map((line) => {
    const element = unused.get(line.key) ?? line.make();
    // Below it, a tooltip would lie on the lines that one reads next.
    element.dataset.tipSide = "right";
    const wasThere = unused.delete(line.key);
    if (!(wasThere && onlyMoved) && repaint(element, line)) painted.push(element);
    return element;
  });

  for (const element of unused.values()) element.remove();
  let next = holder.firstElementChild;
  for (const element of elements) {
    // An element that is moved loses the focus, so the others move round that one.
    if (element === next || element === focused) next = element.nextElementSibling;
    else holder.insertBefore(element, next);
  }

  if (focused && !focused.isConnected) nearestRow(before, focused)?.focus({ preventScroll: true });
  return painted;
}

export function focusedLine(holder: HTMLElement): HTMLElement | undefined {
  return ([...holder.children] as HTMLElement[]).find((element) => element.contains(document.activeElement));
}

/** A part that the element was made with. */
export function part(element: Element, selector: string): HTMLElement {
  return element.querySelector<HTMLElement>(selector)!;
}

function repaint(element: HTMLElement, line: Line): boolean {
  const look = line.look();
  const signature = JSON.stringify(look);
  if (element.dataset.look === signature) return false;
  Object.assign(element.dataset, { key: line.key, look: signature });
  line.paint(element, look);
  return true;
}

/** The row that takes the place of a line that went: the next that is still there, else the last before it. */
function nearestRow(before: HTMLElement[], gone: HTMLElement): HTMLElement | undefined {
  const index = before.indexOf(gone);
  return [...before.slice(index + 1), ...before.slice(0, index).reverse()]
    .filter((element) => element.isConnected)
    .flatMap((element) => element.querySelector<HTMLElement>("[data-row]") ?? [])[0];
}
