/** What goes wrong in a check's pages, as plain lines: without them the check knows only that a script failed. */
import type { DesktopApp, Page } from "../../../platform/desktop.ts";

const MAX_REPORTS = 30;
const MAX_CHARS = 4000;

export function reportPageFailures(
  app: Pick<DesktopApp, "onPageCreated">,
  write: (line: string) => void = console.error,
): void {
  app.onPageCreated((page) => {
    let reports = 0;
    watchPage(page, (message) => {
      if (++reports <= MAX_REPORTS) write(`[Tamsel check] ${message.slice(0, MAX_CHARS)}`);
    });
  });
}

function watchPage(page: Page, report: (message: string) => void): void {
  page.onConsole(({ level, message, sourceId, lineNumber }) => {
    const where = sourceId ? ` (${sourceId}:${lineNumber})` : "";
    if (level === "error") report(`Renderer error: ${message}${where}`);
  });
  page.onBridgeError((script, error) => report(`${script}: ${error.stack || error.message}`));
  page.onGone(({ reason, exitCode }) => report(`Renderer exited: ${reason} (exit ${exitCode})`));
}
