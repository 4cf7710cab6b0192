import type { ErrorReports } from "../../base/error-reports.ts";

/** A fault that nobody caught is filed, and the app stays up: agents may be in the middle of their work. */
export function reportUncaughtErrors(
  source: Pick<NodeJS.EventEmitter, "on">,
  { reportError }: Pick<ErrorReports, "reportError">,
): void {
  source.on("uncaughtException", (error) => {
    reportError("main-process", error, { event: "uncaughtException" }, "fatal");
    console.error("[tamsel] uncaught exception:", error);
  });
  source.on("unhandledRejection", (reason) => {
    reportError("main-process", reason, { event: "unhandledRejection" });
    console.error("[tamsel] unhandled rejection:", reason);
  });
  // The terminal may be closed before the app. To tell of that there would fail again, without an end.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
}
