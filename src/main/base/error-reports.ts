/** The one way in which the main process files a fault, and the rare box that tells the user of one. */

import { jsonOf } from "../../common/rules/loose-json.ts";
import { sanitizeRecord } from "../../common/rules/reports/scrubbing.ts";
import type { Dialogs } from "../../platform/desktop.ts";
import { messageOf } from "./page-registry.ts";
import type { Log } from "./reporting.ts";

export type Severity = "fatal" | "error" | "warning";

export interface ErrorReport {
  source: string;
  severity: Severity;
  name: string;
  message: string;
  stack: string;
  details: Record<string, unknown>;
}

/** Where reports go. */
export interface ErrorReporter {
  capture(report: ErrorReport): void;
  /** Something that happened, kept to explain a later report. */
  breadcrumb?(event: string, data: Record<string, unknown>): void;
}

/** None of these throws. */
export interface ErrorReports {
  reportError(source: string, error: unknown, details?: Record<string, unknown>, severity?: Severity): void;
  capture(report: ErrorReport): void;
  breadcrumb(event: string, data?: Record<string, unknown>): void;
}

export interface OwnErrorReports extends ErrorReports {
  /** From now on, this reporter hears of every fault too. */
  addReporter(reporter: ErrorReporter): void;
}

export function createErrorReports(first: ErrorReporter): OwnErrorReports {
  const reporters = [first];

  /** An error of a reporter itself is dropped: there is nowhere left to report it. */
  function toAll(tell: (reporter: ErrorReporter) => void): void {
    for (const reporter of reporters) {
      try {
        tell(reporter);
      } catch {}
    }
  }

  return {
    addReporter: (reporter) => void reporters.push(reporter),
    reportError: (source, error, details = {}, severity = "error") =>
      toAll((reporter) => reporter.capture({ source, severity, details, ...describe(error, source) })),
    capture: (report) => toAll((reporter) => reporter.capture(report)),
    breadcrumb: (event, data = {}) => toAll((reporter) => reporter.breadcrumb?.(event, data)),
  };
}

/** Keeps reports on this computer. Of a page's fault only its place is written: its text may hold the user's words. */
export function reporterInLog(log: Log): ErrorReporter {
  return {
    capture({ source, severity, name, message, details }) {
      const { filename, sourceId, url, line, lineNumber, column } = details;
      const isFromScript = source.startsWith("renderer-") && source !== "renderer-process";
      const what = isFromScript
        ? // A built page is one long line.
          `at ${filename || sourceId || url}:${line ?? lineNumber ?? "?"}${column ? `:${column}` : ""}`
        : `${message} ${Object.keys(details).length > 0 ? jsonOf(sanitizeRecord(details, { home: "" })) : ""}`.trimEnd();
      log(`[${severity}] ${source}: ${name} ${what}`);
    },
  };
}

/** Nobody waits for the box: the app goes on while the user reads. */
export function showNonblockingError(
  dialog: Pick<Dialogs, "message">,
  message: string,
  detail: string,
): void {
  dialog
    .message(null, { type: "error", message, detail, buttons: ["OK"] })
    .catch((error) => console.error(`[tamsel] Could not show error: ${messageOf(error)}`));
}

function describe(error: unknown, source: string): Pick<ErrorReport, "name" | "message" | "stack"> {
  const fault = error instanceof Error ? error : new Error(String(error ?? "") || source);
  return { name: fault.name || "Error", message: fault.message, stack: fault.stack ?? fault.message };
}
