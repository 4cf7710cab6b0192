import type { Page } from "../../platform/desktop.ts";
import type { ErrorReports } from "../base/error-reports.ts";

/**
 * Files what goes wrong in a page. Of another site's page only its end is told: its address can hold tokens, and its
 * console is none of the app's business.
 */
export function attachPageDiagnostics(
  page: Page,
  { reportError }: Pick<ErrorReports, "reportError">,
  isQuitting: () => boolean,
): void {
  const about = () => ({ pageId: page.id, type: page.kind, url: page.isAppPage ? page.url : "" });

  page.onGone(({ reason, exitCode }) => {
    if (reason === "killed" && isQuitting()) return;
    const error = new Error(`Renderer process exited: ${reason}`);
    reportError(
      "renderer-process",
      error,
      { ...about(), reason, exitCode },
      reason === "crashed" ? "fatal" : "error",
    );
  });
  if (!page.isAppPage) return;

  page.onUnresponsive(() =>
    reportError("renderer-process", new Error("Renderer became unresponsive"), about(), "warning"),
  );
  page.onBridgeError((script, error) => reportError("page-bridge", error, { ...about(), script }));
  page.onConsole(({ level, message, lineNumber, sourceId }) => {
    if (level !== "error") return;
    const error = new Error(message || "Renderer console error");
    reportError("renderer-console", error, { ...about(), lineNumber, sourceId });
  });
}
