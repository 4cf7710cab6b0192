export interface KeyedChildren<Item> {
  keyOf(item: Item, index: number): string;
  make(item: Item): HTMLElement;
  /** Runs for new elements too. */
  update(element: HTMLElement, item: Item): void;
}

/** Brings a parent's children into line with a list. What stays is the same element, so nothing in it is lost. */
export function matchChildren<Item>(
  parent: HTMLElement,
  items: readonly Item[],
  { keyOf, make, update }: KeyedChildren<Item>,
): void {
  const before = new Map([...parent.children].map((child) => [(child as HTMLElement).dataset.key, child]));
  const wanted = items.map((item, index) => {
    const key = keyOf(item, index);
    const element = (before.get(key) as HTMLElement | undefined) ?? make(item);
    before.delete(key);
    element.dataset.key = key;
    update(element, item);
    return element;
  });
  for (const gone of before.values()) gone.remove();
  for (const [place, element] of wanted.entries())
    if (parent.children[place] !== element) parent.insertBefore(element, parent.children[place] ?? null);
}
