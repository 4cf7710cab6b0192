import assert from "node:assert/strict";
import test from "node:test";
import type { ErrorReport } from "../base/error-reports.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerPageReports } from "./page-reports.ts";

test("an error report is complete, however little a page could say", () => {
  const captured: ErrorReport[] = [];
  const { notice } = callsFrom("overlay", (registry) =>
    registerPageReports(registry, { capture: (error) => captured.push(error) }),
  );
  const cases: [report: unknown, name: string, message: string, stack: string][] = [
    [{ kind: "error", name: "TypeError", message: "x", stack: "at y" }, "TypeError", "x", "at y"],
    [{ kind: "unhandledrejection", reason: "gone" }, "UnhandledRejection", "gone", "gone"],
    [null, "Error", "Renderer error", "Renderer error"],
  ];
  for (const [report, name, message, stack] of cases) {
    notice("pageReports.error", report);
    const { details, source, severity: _, ...text } = captured.pop()!;
    assert.deepEqual(text, { name, message, stack });
    assert.equal(source, name === "UnhandledRejection" ? "renderer-unhandled-rejection" : "renderer-window");
    assert.deepEqual([details.pageId, details.url], [7, "app://overlay"]);
  }
});
