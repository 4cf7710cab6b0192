/**
 * Applies the theme before a page's first paint and keeps it current: `data-agent-theme` on the root is the app theme,
 * `data-theme` its light or dark tone. The start arguments hold the look of the moment the page was made, which a
 * reload may find outdated, so both also ask for the theme now in force.
 */

import { pageReports } from "../../common/contract/page-reports.ts";
import type { PageTransport } from "../../platform/page-transport.ts";
import { pageObject } from "./calls.ts";
import { startValue } from "./start-up.ts";

export function followTone(transport: PageTransport, page: Document = document): void {
  const { toneChanged, appTheme } = pageObject(transport, pageReports, {});
  const paint = rootAttribute(page, "data-theme");
  paint(startValue(transport.startArguments, "--zp-theme=") === "light" ? "light" : "dark");
  toneChanged((tone) => paint(tone === "dark" ? "dark" : "light"));
  appTheme().then(
    (theme) => paint(theme === "light" ? "light" : "dark"),
    () => {},
  );
}

export function followAppTheme(transport: PageTransport, page: Document = document): void {
  const { appThemeChanged, appTheme } = pageObject(transport, pageReports, {});
  const paint = rootAttribute(page, "data-agent-theme");
  const apply = (theme: string) => {
    if (/^[a-z]+$/.test(theme)) paint(theme);
  };
  apply(startValue(transport.startArguments, "--zp-agent-theme=") || "tamsel");
  appThemeChanged(apply);
  appTheme().then(apply, () => {});
}

/** Sets an attribute of the page's root, as soon as there is one: a bridge script runs before the first element. */
function rootAttribute(page: Document, name: string): (value: string) => void {
  let latest = "";
  const set = () => {
    if (latest) page.documentElement?.setAttribute(name, latest);
  };
  if (!page.documentElement) {
    const watcher = new MutationObserver(() => {
      if (!page.documentElement) return;
      watcher.disconnect();
      set();
    });
    watcher.observe(page, { childList: true });
  }
  return (value) => {
    latest = value;
    set();
  };
}
