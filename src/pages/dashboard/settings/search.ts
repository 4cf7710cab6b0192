/** The search of Settings filters the real rows where they stand, so every result is a live control. */

const HIGHLIGHT = "settings-search";
/**
 * One letter matches nearly every row. Results after this many are only laid out when they come into sight.
 */
const FIRST_RESULTS = 8;

export function wordsOf(query: string): string[] {
  return query.toLowerCase().split(/\s+/).filter(Boolean);
}

/** What can be found: a row, or a card without rows. */
export interface Unit {
  element: HTMLElement;
  card: HTMLElement;
  panel: HTMLElement;
  section: string;
  /** Whether it is visible when no search runs. */
  isOffered: boolean;
}

/**
 * The panels must be visible. Since this restyles all of them, it runs when they change and not at every key.
 */
export function listUnits(sections: { name: string; panel: HTMLElement }[]): Unit[] {
  for (const { panel } of sections)
    for (const miss of panel.querySelectorAll(".is-search-miss")) miss.classList.remove("is-search-miss");
  return sections.flatMap(({ name, panel }) =>
    cardsIn(panel).flatMap((card) =>
      unitsOf(card).map((element) => ({
        element,
        card,
        panel,
        section: name,
        isOffered: element.checkVisibility(),
      })),
    ),
  );
}

/** Hides what does not match, and returns what does. */
export function markResults(units: Unit[], words: string[]): HTMLElement[] {
  // The row that has the focus stays, even if its words no longer match after a change.
  const inUse = document.activeElement?.closest(".is-search-hit");
  const found = units.filter(({ element, section, isOffered }) => {
    const texts = [...textsOf(element).map(({ data }) => data), element.dataset.search, section];
    const haystack = texts.join(" ").toLowerCase();
    return isOffered && (element === inUse || words.every((word) => haystack.includes(word)));
  });
  const cardsFound = new Set(found.map(({ card }) => card));
  const first = new Set(found.slice(0, FIRST_RESULTS).flatMap(boxesOf));
  for (const unit of units) {
    for (const box of boxesOf(unit)) box.classList.toggle("is-search-far", !first.has(box));
    unit.element.classList.toggle("is-search-hit", found.includes(unit));
    unit.element.classList.toggle("is-search-miss", !found.includes(unit));
    unit.card.classList.toggle("is-search-miss", !cardsFound.has(unit.card));
  }
  const hits = found.map(({ element }) => element);
  const ranges = hits.flatMap(textsOf).flatMap((text) => rangesIn(text, words));
  // Highlighted as ranges and not by markup, because the cards may rewrite their texts at any time.
  CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  return hits;
}

const boxesOf = ({ element, card, panel }: Unit) => [element, card, panel];

export function clearMarks(scope: HTMLElement): void {
  for (const marked of scope.querySelectorAll(".is-search-hit, .is-search-far, .is-search-miss"))
    marked.classList.remove("is-search-hit", "is-search-far", "is-search-miss");
  CSS.highlights.delete(HIGHLIGHT);
}

export function resultSentence(count: number, query: string): string {
  return count === 1
    ? `1 setting matches "${query}". Change it right here.`
    : `${count} settings match "${query}". Change them right here.`;
}

function cardsIn(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>(":scope > :not(.settings-results-head)")].flatMap((card) => {
    const groups = [...card.querySelectorAll<HTMLElement>(".settings-group")];
    return groups.length > 0 ? groups : card;
  });
}

function unitsOf(card: HTMLElement): HTMLElement[] {
  const rows = [...card.querySelectorAll<HTMLElement>(".settings-row")];
  return rows.length > 0 ? rows : [card];
}

/** The texts to search: a row's title and description, or all visible texts of a card without rows. */
function textsOf(unit: HTMLElement): Text[] {
  const scope = unit.matches(".settings-row") ? unit.querySelector(".t-set-row__text")! : unit;
  const walker = document.createTreeWalker(scope, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  // Only `hidden` inside the unit counts: the panel around it may be hidden since the last search found
  // nothing there.
  return texts.filter((text) => !scope.contains(text.parentElement!.closest("[hidden]")));
}

function rangesIn(text: Text, words: string[]): Range[] {
  const lower = text.data.toLowerCase();
  // A few letters become longer in lower case. Then the positions wouldn't fit the text.
  if (lower.length !== text.length) return [];
  return words.flatMap((word) => {
    const ranges: Range[] = [];
    for (let at = lower.indexOf(word); at >= 0; at = lower.indexOf(word, at + word.length)) {
      const range = new Range();
      range.setStart(text, at);
      range.setEnd(text, at + word.length);
      ranges.push(range);
    }
    return ranges;
  });
}
