/** Errors of the app's pages, which their bridge scripts report. */

import { pageReports } from "../../common/contract/page-reports.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Sender } from "../../platform/desktop.ts";
import type { ErrorReport, ErrorReports } from "../base/error-reports.ts";
import type { PageRegistry } from "../base/page-registry.ts";

export function registerPageReports(
  registry: PageRegistry,
  { capture }: Pick<ErrorReports, "capture">,
): void {
  registry.onNotice(pageReports.members.error, (sender, report) => capture(pageError(sender, report)));
}

function pageError(sender: Sender, report: unknown): ErrorReport {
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
