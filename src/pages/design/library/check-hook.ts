/** The calls by which a test or a script checks the library page. */
import { dialog } from "../dialog.ts";
import { menu } from "../menu.ts";
import { measureContrasts } from "./contrast.ts";
import { find, findAll } from "./section.ts";

export function createCheckHook(page: HTMLElement, scrollTo: (id: string) => void) {
  return {
    ready: true,
    contrast: measureContrasts,
    layoutIssues: () => [...rowsTooWide(page), ...labelsTooLong(page)],
    openMenu: () => find(page, "#demo-menu").click(),
    openSheet: () => find(page, "#demo-sheet").click(),
    openAlert: () => find(page, "#demo-alert").click(),
    closeAll() {
      menu.close(true);
      dialog.close(true);
    },
    scrollTo,
  };
}

function rowsTooWide(page: HTMLElement): string[] {
  const rightOf = (element: Element) => element.getBoundingClientRect().right;
  return findAll(page, ".t-list").flatMap((list) =>
    findAll(list, ".t-row")
      .filter((row) => rightOf(row) > rightOf(list) + 0.5)
      .map((row) => `row wider than its list: ${row.textContent.trim().slice(0, 30)}`),
  );
}

function labelsTooLong(page: HTMLElement): string[] {
  return findAll(page, ".t-btn, .t-pill, .t-popup")
    .filter((control) => control.checkVisibility() && control.scrollWidth > control.clientWidth + 1)
    .map((control) => `label overflows: ${control.textContent.trim()}`);
}
