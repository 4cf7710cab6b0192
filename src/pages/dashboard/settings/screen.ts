/** The Settings screen: the list of sections, and beside it the open one or the results of a search. */
import "./settings.css";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { glide } from "../../design/glide.ts";
import { iconElement } from "../../design/icons.ts";
import { guarded } from "../../shared/guarded.ts";
import { command } from "../../shared/key-presses.ts";
import { onMac } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import type { CreateScreen, Dashboard, Screen } from "../../shared/screen.ts";
import { searchField } from "../../shared/search-field.ts";
import type { SettingsCard } from "../../shared/settings-card.ts";
import { clearMarks, listUnits, markResults, resultSentence, type Unit, wordsOf } from "./search.ts";
import { SECTIONS, type Section } from "./sections.ts";

const TINT_MS = 1600;

interface BuiltSection {
  section: Section;
  tab: HTMLElement;
  panel: HTMLElement;
  cards: SettingsCard[];
}

export const createScreen: CreateScreen = (place, dashboard) => createSettings(SECTIONS, place, dashboard);

export function createSettings(table: Section[], place: HTMLElement, dashboard: Dashboard): Screen {
  const sections = table
    .filter(({ cards }) => cards.length > 0)
    .map((section) => buildSection(section, dashboard, { open: showSettingsSection, jump: jumpToResult }));
  const offered = () => sections.filter(({ tab }) => !tab.hidden);

  const list = buildList(sections);
  const selection = glide(list);
  const search = searchField({ placeholder: "Search", label: "Search settings" }, onQuery);
  const title = h("h2", { class: "t-page-title" });
  const subtitle = h("p", { class: "t-page-sub", role: "status" });
  const nothingFound = h("p", { class: "t-empty__title" });
  const empty = h(
    "div",
    { class: "t-empty", role: "status", hidden: true },
    iconElement("search", 24),
    nothingFound,
    h("p", { class: "t-empty__text" }, `Try one word, like "theme" or "${onMac() ? "dictation" : "sleep"}".`),
    h("button", { type: "button", class: "t-btn", click: search.clear }, "Clear search"),
  );
  const head = h("div", {}, title, subtitle);
  const panels = h("div", {}, ...sections.map(({ panel }) => panel));
  const content = h("div", { class: "page page--beside-list settings-content" }, head, empty, panels);
  const name = h("h1", { class: "t-section-title" }, "Settings");
  const root = h(
    "div",
    { class: "settings" },
    h("div", { class: "settings-side" }, name, search.element, list),
    content,
  );
  place.append(root);

  /** The section that is shown after a search, and when the screen is opened without a tab. */
  let current: BuiltSection | undefined;
  let shownCards: SettingsCard[] = [];
  let units: Unit[] = [];
  const isSearching = () => root.classList.contains("is-searching");
  // Cards redraw themselves while they are search results. The search then runs again.
  const changes = new MutationObserver(() => beginSearch());

  function showSettingsSection(id = current?.section.id): void {
    endSearch();
    current = offered().find(({ section }) => section.id === id) ?? offered()[0];
    if (!current) return;
    for (const one of sections) one.panel.hidden = one !== current;
    selection.select(current.tab);
    title.textContent = current.section.name;
    content.scrollTop = 0;
    productEvent("settings_section_viewed", { section: current.section.id });
    // When the open section is opened again, its cards read their values anew.
    showCards(current.cards, current.cards);
  }

  function showCards(cards: SettingsCard[], told = cards.filter((card) => !shownCards.includes(card))): void {
    for (const card of shownCards) if (!cards.includes(card)) guarded(() => card.hide?.());
    shownCards = cards;
    for (const card of told) guarded(() => card.show?.());
  }

  function onQuery(query: string): void {
    if (wordsOf(query).length === 0) {
      // A blank alone is no query yet, but stays in the field, since a word may follow.
      showSettingsSection();
      search.input.value = query;
      return;
    }
    if (isSearching()) findRows();
    else beginSearch();
    content.scrollTop = 0;
  }

  function beginSearch(): void {
    root.classList.add("is-searching");
    title.textContent = "Search";
    changes.observe(panels, { subtree: true, childList: true, attributeFilter: ["hidden"] });
    for (const { panel, tab } of sections) panel.hidden = tab.hidden;
    units = listUnits(offered().map(({ section, panel }) => ({ name: section.name, panel })));
    findRows();
  }

  function findRows(): void {
    const query = search.input.value.trim();
    const hits = markResults(units, wordsOf(query));
    for (const { panel } of sections) panel.hidden = !hits.some((hit) => panel.contains(hit));
    changes.takeRecords();

    head.hidden = hits.length === 0;
    empty.hidden = hits.length > 0;
    subtitle.textContent = resultSentence(hits.length, query);
    nothingFound.textContent = `No settings match "${query}"`;
    const found = offered().flatMap(({ cards }) => cards);
    // Cards that have been started stay so until the search ends. Otherwise a card whose reading changes its
    // words would come and go.
    showCards(
      found.filter((card) => shownCards.includes(card) || hits.some((hit) => card.element.contains(hit))),
    );
  }

  function endSearch(): void {
    search.reset();
    if (!isSearching()) return;
    changes.disconnect();
    root.classList.remove("is-searching");
    clearMarks(panels);
    subtitle.textContent = "";
    head.hidden = false;
    empty.hidden = true;
  }

  function jumpToResult(id: string): void {
    const first = panels.querySelector<HTMLElement>(`#settings-${id} .is-search-hit`);
    showSettingsSection(id);
    // The pressed button is gone, so the focus goes to the row that it led to.
    (first?.querySelector<HTMLElement>("button:enabled, input:enabled") ?? current?.tab)?.focus({
      preventScroll: true,
    });
    first?.scrollIntoView({ block: "center", behavior: "smooth" });
    first?.classList.add("is-found");
    setTimeout(() => first?.classList.remove("is-found"), TINT_MS);
  }

  function onKey(event: KeyboardEvent): void {
    if (!command("f")(event) || dialog.isOpen()) return;
    event.preventDefault();
    search.input.focus();
    search.input.select();
  }

  function listOffered(): void {
    for (const card of sections.flatMap(({ cards }) => cards)) guarded(() => card.featuresChanged?.());
    for (const { section, tab } of sections)
      tab.hidden = section.isOffered?.(dashboard.appFeatures) === false;
    if (isSearching()) beginSearch();
    else if (current?.tab.hidden && !place.hidden) showSettingsSection();
    else selection.place(true);
  }

  listOffered();
  return {
    show({ tab, entered }) {
      window.addEventListener("keydown", onKey);
      showSettingsSection(tab);
      // What had the focus went away with the last screen. Without a new focus, typed letters would be lost.
      if (entered && !dialog.isOpen()) search.input.focus();
    },
    hide() {
      window.removeEventListener("keydown", onKey);
      endSearch();
      showCards([]);
    },
    featuresChanged: listOffered,
  };
}

/** A card that fails to build is reported and left out. */
function buildSection(
  section: Section,
  dashboard: Dashboard,
  { open, jump }: Record<"open" | "jump", (id: string) => void>,
): BuiltSection {
  const { name } = section;
  const cards = section.cards.flatMap((createCard) => guarded(() => createCard(dashboard)) ?? []);
  const id = `settings-${section.id}`;
  const tab = h(
    "button",
    {
      type: "button",
      class: "t-row",
      role: "tab",
      tabindex: -1,
      "aria-controls": id,
      click: () => open(section.id),
    },
    name,
  );
  const resultsHead = h(
    "h3",
    { class: "settings-results-head" },
    h(
      "button",
      { type: "button", "aria-label": `Open ${name}`, click: () => jump(section.id) },
      name,
      iconElement("chevron-right", 14),
    ),
  );
  const panel = h(
    "div",
    { id, class: "settings-panel", role: "tabpanel", "aria-label": name, hidden: true },
    resultsHead,
    ...cards.map(({ element }) => element),
  );
  return { section, tab, panel, cards };
}

function buildList(sections: BuiltSection[]): HTMLElement {
  const groups = [...Map.groupBy(sections, ({ section }) => section.group)];
  return h(
    "div",
    { class: "t-list", role: "tablist", "aria-orientation": "vertical", "aria-label": "Sections" },
    ...groups.flatMap(([group, members]) => [
      // A list of tabs may hold nothing else for a screen reader.
      h("div", { class: "t-group-label", "aria-hidden": "true" }, group),
      ...members.map(({ tab }) => tab),
    ]),
  );
}
