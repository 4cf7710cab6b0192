/** The search of Settings filters the real rows where they stand, so every result is a live control. */

const HIGHLIGHT = "settings-search";

export function wordsOf(query: string): string[] {
  return query.toLowerCase().split(/\s+/).filter(Boolean);
}

/** Hides what does not match, and returns what does. The panels must be shown: a row counts only as it is laid out. */
export function markResults(
  sections: { name: string; panel: HTMLElement }[],
  words: string[],
): HTMLElement[] {
  // Whatever is being used stays, even when that changes its words.
  const inUse = document.activeElement?.closest(".is-search-hit");
  for (const { panel } of sections) clearMarks(panel);
  const cards = sections.flatMap(({ name, panel }) => cardsIn(panel).map((card) => ({ name, card })));
  const matches = (unit: HTMLElement, section: string) => {
    const haystack = [...textsOf(unit).map(({ data }) => data), unit.dataset.search, section]
      .join(" ")
      .toLowerCase();
    return unit === inUse || words.every((word) => haystack.includes(word));
  };
  // All is measured before anything is marked, which keeps it to one pass over the styles.
  const hits = cards.flatMap(({ name, card }) =>
    unitsOf(card).filter((unit) => unit.checkVisibility() && matches(unit, name)),
  );
  const ranges = hits.flatMap(textsOf).flatMap((text) => rangesIn(text, words));

  for (const { card } of cards) {
    for (const unit of unitsOf(card))
      unit.classList.add(hits.includes(unit) ? "is-search-hit" : "is-search-miss");
    if (!hits.some((hit) => card.contains(hit))) card.classList.add("is-search-miss");
  }
  // Ranges and no markup, because the cards rewrite their texts at any time.
  CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  return hits;
}

export function clearMarks(scope: HTMLElement): void {
  for (const marked of scope.querySelectorAll(".is-search-hit, .is-search-miss"))
    marked.classList.remove("is-search-hit", "is-search-miss");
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

/** Of a row its title and description, and of a card all that it does not hide. */
function textsOf(unit: HTMLElement): Text[] {
  const scope = unit.matches(".settings-row") ? unit.querySelector(".t-set-row__text")! : unit;
  const walker = document.createTreeWalker(scope, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts.filter((text) => !text.parentElement!.closest("[hidden]"));
}

function rangesIn(text: Text, words: string[]): Range[] {
  const lower = text.data.toLowerCase();
  // A few letters grow in lower case, and then no place would be right.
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
