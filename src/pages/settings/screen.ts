/** The Settings screen: the list of sections, and the one that is open. */
import "./settings.css";
import { h } from "../../design/elements.ts";
import { glide } from "../../design/glide.ts";
import { guarded } from "../shared/guarded.ts";
import { productEvent } from "../shared/product-events.ts";
import { type CreateScreen, type Dashboard, notBuiltYet, type Screen, screenNote } from "../shared/screen.ts";
import type { SettingsCard } from "../shared/settings-card.ts";
import { SECTIONS, type Section } from "./sections.ts";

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
    .map((section) => buildSection(section, dashboard, () => showSettingsSection(section.id)));
  if (sections.length === 0) {
    place.append(screenNote(notBuiltYet("Settings")));
    return {};
  }

  const list = buildList(sections);
  const selection = glide(list);
  const title = h("h2", { class: "t-page-title" });
  const content = h("div", { class: "settings-content" }, title, ...sections.map(({ panel }) => panel));
  const side = h("div", { class: "settings-side" }, h("h1", { class: "t-section-title" }, "Settings"), list);
  place.append(h("div", { class: "settings" }, side, content));
  /** The section that comes back when the screen is shown without a tab. */
  let lastId: string | undefined;
  /** Null while the screen is hidden. */
  let open: BuiltSection | null = null;

  function showSettingsSection(id = lastId): void {
    const offered = sections.filter(({ tab }) => !tab.hidden);
    const wanted = offered.find(({ section }) => section.id === id) ?? offered[0];
    if (wanted !== open) closeSection();
    if (!wanted) return;
    open = wanted;
    lastId = wanted.section.id;
    wanted.panel.hidden = false;
    selection.select(wanted.tab);
    title.textContent = wanted.section.name;
    content.scrollTop = 0;
    productEvent("settings_section_viewed", { section: lastId });
    for (const card of wanted.cards) guarded(() => card.show?.());
  }

  function closeSection(): void {
    if (!open) return;
    open.panel.hidden = true;
    for (const card of open.cards) guarded(() => card.hide?.());
    open = null;
  }

  function listOffered(): void {
    for (const card of sections.flatMap(({ cards }) => cards)) guarded(() => card.featuresChanged?.());
    for (const { section, tab } of sections)
      tab.hidden = section.isOffered?.(dashboard.appFeatures) === false;
    if (open?.tab.hidden) showSettingsSection();
    else selection.place(true);
  }

  listOffered();
  return { show: ({ tab }) => showSettingsSection(tab), hide: closeSection, featuresChanged: listOffered };
}

/** A card that fails to build is reported and left out. */
function buildSection(section: Section, dashboard: Dashboard, click: () => void): BuiltSection {
  const cards = section.cards.flatMap((createCard) => guarded(() => createCard(dashboard)) ?? []);
  const id = `settings-${section.id}`;
  const tab = h(
    "button",
    { type: "button", class: "t-row", role: "tab", tabindex: -1, "aria-controls": id, click },
    section.name,
  );
  const panel = h(
    "div",
    { id, class: "settings-panel", role: "tabpanel", "aria-label": section.name, hidden: true },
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
