import type { ConsoleMessage, Page, PageGoneReason } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { createErrorReports, type ErrorReport } from "./error-reports.ts";

/** A page that a test lets die and complain. */
export function ailingPage(facts: Partial<Page> = {}) {
  const gone = new Signal<[{ reason: PageGoneReason; exitCode: number }]>();
  const said = new Signal<[ConsoleMessage]>();
  const page = {
    id: 7,
    kind: "dashboard",
    isAppPage: true,
    url: "app://dashboard",
    isDestroyed: () => false,
    isCrashed: () => false,
    onGone: gone.listen,
    onConsole: said.listen,
    onUnresponsive: new Signal().listen,
    onResponsive: new Signal().listen,
    onBridgeError: new Signal<[string, Error]>().listen,
    ...facts,
  } as Page;
  return {
    page,
    die: (reason: PageGoneReason = "crashed") => gone.emit({ reason, exitCode: 1 }),
    say: (level: ConsoleMessage["level"], message: string) =>
      said.emit({ level, message, lineNumber: 3, sourceId: page.url }),
  };
}

/** The real way of reporting, ending in a list. */
export function collectedReports() {
  const reports: ErrorReport[] = [];
  return { reports, errors: createErrorReports({ capture: (report) => reports.push(report) }) };
}
