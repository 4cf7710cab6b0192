/** The list of sections: a click scrolls to one, and scrolling selects the one being read. */
import { h } from "../elements.ts";
import { glide } from "../glide.ts";
import { iconElement } from "../icons.ts";
import { motionScale, reducedMotion } from "../motion.ts";
import { find, type Section } from "./section.ts";

const LANDING_PX = 24;
const READING_LINE_PX = 120;
const END_PX = 4;
/** A scroll that a click began passes other sections on its way, which must not become selected. */
const LOCK_MS = 900;

export function createNavigation(sections: Section[], main: HTMLElement) {
  const rows = sections.map(({ id, label, icon }) =>
    h(
      "button",
      { type: "button", class: "t-row", role: "option", tabindex: -1, click: () => goTo(id) },
      h("span", { class: "t-row__icon" }, iconElement(icon)),
      h("span", { class: "t-row__name" }, label),
    ),
  );
  const list = h("div", { class: "t-list", role: "listbox", "aria-label": "Sections" }, ...rows);
  const { select, place } = glide(list);
  const topOf = (id: string) =>
    find(main, `#${id}`).getBoundingClientRect().top - main.getBoundingClientRect().top;
  let lockedUntil = 0;

  function goTo(id: string): void {
    select(rows[sections.findIndex((section) => section.id === id)], true);
    lockedUntil = performance.now() + LOCK_MS * motionScale();
    scrollTo(id, reducedMotion() ? "instant" : "smooth");
  }

  function scrollTo(id: string, behavior: ScrollBehavior): void {
    main.scrollBy({ top: topOf(id) - LANDING_PX, behavior });
  }

  function followScroll(): void {
    if (performance.now() < lockedUntil) return;
    const atEnd = main.scrollHeight - main.clientHeight - main.scrollTop <= END_PX;
    const reached = sections.findLastIndex(({ id }) => atEnd || topOf(id) <= READING_LINE_PX);
    const row = rows[Math.max(reached, 0)];
    if (row?.ariaSelected === "true") return;
    select(row);
    row?.scrollIntoView({ block: "nearest" });
  }

  main.addEventListener("scroll", followScroll, { passive: true });
  select(rows[0]);
  return { list, place, jumpTo: (id: string) => scrollTo(id, "instant") };
}
