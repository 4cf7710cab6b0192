/** Reports which controls people use. No text, no value and no place of the pointer is ever sent. */

import { pageReports } from "../../common/contract/page-reports.ts";
import { analyticsToken } from "../../common/rules/reports/analytics-token.ts";
import type { PageTransport } from "../../platform/page-transport.ts";
import { pageObject } from "./calls.ts";
import { quietly } from "./start-up.ts";

const CONTROL = "a, button, input, select, textarea, [role=button], [role=tab], [role=radio], [data-view]";
const CONTEXT = ':is(.view, .screen, [role=dialog], form)[id]:not([id=""])';
const NAMES = ["data-analytics-id", "data-view", "data-action", "data-tab", "data-hptab"];

export function reportClicks(transport: PageTransport, surface: string, page: Window = window): void {
  const reports = pageObject(transport, pageReports, {});
  // Before the page's own handlers: they may rename the control or take it away.
  page.addEventListener(
    "click",
    ({ isTrusted, target }) => {
      if (isTrusted && target instanceof Element) {
        quietly(() => reports.click({ surface, ...describeClick(target) }));
      }
    },
    { capture: true },
  );
}

export function describeClick(clicked: Element) {
  const control = clicked.closest(CONTROL);
  const target = control ?? clicked;
  return {
    control: analyticsToken(nameOf(target)),
    element: analyticsToken(tagOf(target)),
    context: analyticsToken(clicked.closest(CONTEXT)?.getAttribute("id") ?? "global"),
    interactive: control !== null,
  };
}

function nameOf(target: Element): string {
  const id = target.getAttribute("id");
  if (id) return id;
  const name = NAMES.map((attribute) => target.getAttribute(attribute)).find(Boolean);
  if (name) return `${tagOf(target)}:${name}`;
  return [tagOf(target), ...[...target.classList].slice(0, 2)].join(".");
}

function tagOf(target: Element): string {
  return target.tagName.toLowerCase();
}
