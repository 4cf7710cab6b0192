/** What the bridge scripts report by themselves: errors of their pages, clicks and signs of life. */

import type { ErrorReport, ErrorReports } from "../base/error-reports.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { type AppClick, pageActivity, pageReports } from "../contract/page-reports.ts";
import type { Sender } from "../platform/desktop.ts";
import { fieldsOf } from "../rules/loose-json.ts";

export interface PageReportParts {
  errors: Pick<ErrorReports, "capture">;
  analytics: {
    /** Somebody is at work: keeps the analytics session open. */
    countInteraction?(): void;
    trackClick(click: AppClick): void;
  };
}

/**
 * Three one-way notices. A click is both a sign of life and an event of its own, while a ping is
 * just the sign of life. `countInteraction` may be absent, and is then skipped.
 */
export function registerPageReports(registry: PageRegistry, parts: PageReportParts): void {
  registry.onNotice(pageReports.members.error, (sender, report) => {
    parts.errors.capture(pageError(sender, report));
  });
  registry.onNotice(pageReports.members.click, (_sender, click) => {
    parts.analytics.countInteraction?.();
    parts.analytics.trackClick(click);
  });
  registry.onNotice(pageActivity.members.ping, () => parts.analytics.countInteraction?.());
}

/**
 * Builds a full report from fields that may all be missing. An empty text falls through like a
 * missing one: `{ kind: "unhandledrejection", reason: "timeout" }` gets the name
 * "UnhandledRejection", and "timeout" as both message and stack.
 */
function pageError(sender: Sender, report: unknown): ErrorReport {
  // The page's id and address are not among these: they are taken from the sender, so a report
  // can't name another page.
  const { kind, name, message, reason, stack, filename, line, column } = fieldsOf(report);
  const isRejection = kind === "unhandledrejection";
  const text = String(message || reason || "Renderer error");
  return {
    source: isRejection ? "renderer-unhandled-rejection" : "renderer-window",
    severity: "error",
    name: String(name || (isRejection ? "UnhandledRejection" : "Error")),
    message: text,
    stack: String(stack || text),
    details: { kind, filename, line, column, pageId: sender.page.id, url: sender.url },
  };
}
