import { h } from "./elements.ts";
import { afterResize, motionScale, settle } from "./motion.ts";

export interface Glide {
  place(instant?: boolean): void;
  /** Keeps the pill exactly on a row that is itself moving, as in a list that reorders or unfolds. */
  follow(ms?: number): void;
  select(row: HTMLElement | null | undefined, focus?: boolean): void;
}

const FOLLOW_MS = 640;

/** Gives a list one pill that glides to its selected row. What a click on a row does stays the page's business. */
export function glide(list: HTMLElement, { rows = ".t-row", selected = "is-selected" } = {}): Glide {
  const pill =
    list.querySelector<HTMLElement>(":scope > .t-glider") ??
    h("div", { class: "t-glider", "aria-hidden": "true" });
  const allRows = () => [...list.querySelectorAll<HTMLElement>(rows)];
  const selectedRows = () => allRows().filter((row) => row.classList.contains(selected));
  let stillUntil = 0;

  function place(instant = false): void {
    const box = selectedRows()[0]?.getBoundingClientRect();
    pill.style.setProperty("--o", box?.height ? "1" : "0");
    if (!box?.height) return;
    if (instant) pill.classList.add("is-still");
    const top = box.top - list.getBoundingClientRect().top - list.clientTop + list.scrollTop;
    pill.style.setProperty("--y", `${top}px`);
    pill.style.height = `${box.height}px`;
    if (!instant) return;
    settle(pill);
    requestAnimationFrame(release);
  }

  function follow(ms = FOLLOW_MS): void {
    stillUntil = performance.now() + ms * motionScale();
    pill.classList.add("is-still");
    requestAnimationFrame(function keepUp() {
      place();
      if (!release()) requestAnimationFrame(keepUp);
    });
  }

  /** Lets the pill glide again, unless it still follows a row. */
  function release(): boolean {
    return !pill.classList.toggle("is-still", performance.now() < stillUntil);
  }

  function select(row: HTMLElement | null | undefined, focus = false): void {
    for (const old of selectedRows()) mark(old, false);
    if (row) mark(row, true);
    if (focus) row?.focus({ preventScroll: true });
    place();
  }

  function mark(row: HTMLElement, on: boolean): void {
    row.classList.toggle(selected, on);
    row.ariaSelected = on ? "true" : null;
    row.tabIndex = on ? 0 : -1;
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    const shown = allRows().filter((row) => row.offsetHeight > 0);
    const at = shown.findIndex((row) => row.contains(document.activeElement));
    const wanted = at + (event.key === "ArrowDown" ? 1 : -1);
    const next = shown[Math.max(0, Math.min(wanted, shown.length - 1))];
    if (!next) return;
    event.preventDefault();
    next.click();
    next.focus({ preventScroll: true });
  }

  if (!pill.parentNode) list.prepend(pill);
  list.addEventListener("keydown", onKey);
  list.addEventListener("focusin", () => list.classList.add("is-focused"));
  list.addEventListener("focusout", ({ relatedTarget }) =>
    list.classList.toggle("is-focused", relatedTarget instanceof Node && list.contains(relatedTarget)),
  );
  requestAnimationFrame(() => place(true));
  afterResize(list, () => place(true));
  return { place, follow, select };
}
