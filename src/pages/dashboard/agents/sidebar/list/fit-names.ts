/** Long names are cut in the middle: those of agents and worktrees often differ only at their ends. */
import { fitEach } from "../../../../design/fit-middle.ts";
import { whenFontChanges } from "../../../../shared/text-sizes.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { part } from "./lines.ts";

export const fitting = ownState(() => ({
  /** A divider is being dragged, so long names wait to be cut. */
  held: false,
}));

export function setName(name: HTMLElement, text: string): void {
  if (name.dataset.full === text) return;
  name.dataset.full = text;
  name.textContent = text;
}

/** Fitting lays the page out, so it is done only for lines that were painted, and for all when the width changed. */
export function fitNames(list: HTMLElement, painted: HTMLElement[]): void {
  // The list's own width has the margins in it, which change when either list gets a scroll bar.
  const width = fitting.held ? "" : String(part(list, ".agent-nav-lines").clientWidth);
  const scopes = list.dataset.fittedAt === width ? painted : [list];
  list.dataset.fittedAt = width;
  if (fitting.held) return;
  const names = scopes.flatMap((scope) => [...scope.querySelectorAll<HTMLElement>("[data-full]")]);
  fitEach(names);
  // The rows have the system's tooltips, and one of the design system beside them would make two.
  for (const name of names) {
    delete name.dataset.tip;
    delete name.dataset.tipAuto;
    if (name.textContent === name.dataset.full) name.removeAttribute("title");
    else name.title = name.dataset.full!;
  }
}

/** Names are not cut while a divider is dragged, since each cut lays the page out. */
export function holdFitting(held: boolean): void {
  fitting.held = held;
  if (!held) redraw.lists();
}

/** Where a name is cut depends on the font too. */
export function refitWhenFontChanges(): void {
  whenFontChanges(() => {
    for (const list of document.querySelectorAll<HTMLElement>("[data-fitted-at]"))
      delete list.dataset.fittedAt;
    redraw.lists();
  });
}
