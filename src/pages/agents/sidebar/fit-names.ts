/** Long names are cut in the middle: those of agents and worktrees often differ only at their ends. */
import { fitAll } from "../../../design/fit-middle.ts";
import { redraw } from "../redraw.ts";
import { state } from "../shell/state.ts";

export function setName(name: HTMLElement, text: string): void {
  if (name.dataset.full === text) return;
  name.dataset.full = text;
  name.textContent = text;
}

/** Fitting lays the page out, so it is done only after a line was painted or the list's width changed. */
export function fitNames(list: HTMLElement, painted: boolean): void {
  if (painted) delete list.dataset.fittedAt;
  const width = String(list.clientWidth);
  if (state.sidebar.fittingHeld || list.dataset.fittedAt === width) return;
  list.dataset.fittedAt = width;
  fitAll(list);
  // The rows have the system's tooltips, and one of the design system beside them would make two.
  for (const name of list.querySelectorAll<HTMLElement>("[data-full]")) {
    delete name.dataset.tip;
    delete name.dataset.tipAuto;
    if (name.textContent === name.dataset.full) name.removeAttribute("title");
    else name.title = name.dataset.full!;
  }
}

/** For the length of a divider's drag. */
export function holdFitting(held: boolean): void {
  state.sidebar.fittingHeld = held;
  if (!held) redraw.lists();
}
