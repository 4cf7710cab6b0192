/** What a bridge script does around its objects: reading the start arguments, reporting errors and activity. */

import type { zpAgent } from "../../common/contract/agents.ts";
import type { PageObject } from "../../common/contract/operations.ts";
import { pageActivity, pageReports } from "../../common/contract/page-reports.ts";
import type { PageTransport } from "../../platform/page-transport.ts";
import { guarded } from "../shared/guarded.ts";
import { pageObject } from "./calls.ts";

/** Runs every step, even after one has failed: a page without its bridge objects would load for ever. */
export function runEach(steps: readonly (() => void)[]): void {
  for (const step of steps) guarded(step);
}

/** Makes and sends a report. If that fails the report is dropped, since it must never disturb the page. */
export function quietly(report: () => void): void {
  try {
    report();
  } catch {}
}

/** What follows the prefix in the first start argument that has it; "" when none does. */
export function startValue(startArguments: readonly string[], prefix: string): string {
  return startArguments.find((argument) => argument.startsWith(prefix))?.slice(prefix.length) ?? "";
}

type OutputModes = Pick<PageObject<typeof zpAgent.members>, "modes" | "defaultMode" | "legacyModes">;

/** The output modes the page was started with. An empty list lets the page fall back to its own. */
export function outputModes(startArguments: readonly string[]): OutputModes {
  const { modes, defaultMode, legacyModes } = sentModes(startArguments);
  return {
    modes: Array.isArray(modes) ? modes : [],
    defaultMode: String(defaultMode || ""),
    legacyModes: typeof legacyModes === "object" && legacyModes ? legacyModes : {},
  };
}

function sentModes(startArguments: readonly string[]): Partial<OutputModes> {
  try {
    return JSON.parse(decodeURIComponent(startValue(startArguments, "--zp-agent-modes="))) ?? {};
  } catch {
    return {};
  }
}

export function reportErrors(transport: PageTransport, page: Window = window): void {
  const reports = pageObject(transport, pageReports, {});
  page.addEventListener("error", ({ error, message, filename, lineno, colno }) =>
    quietly(() =>
      reports.error({
        kind: "error",
        name: error?.name,
        message,
        stack: error?.stack,
        filename,
        line: lineno,
        column: colno,
      }),
    ),
  );
  page.addEventListener("unhandledrejection", ({ reason }) =>
    quietly(() =>
      reports.error({
        kind: "unhandledrejection",
        name: reason?.name,
        message: reason?.message || String(reason),
        stack: reason?.stack,
      }),
    ),
  );
}

const ACTIVITY_INTERVAL_MS = 1000;

/** Tells the main process that the user is using the page, but not how: no key and no place. */
export function reportActivity(
  transport: PageTransport,
  now: () => number = () => performance.now(),
  page: Document = document,
): void {
  const { ping } = pageObject(transport, pageActivity, {});
  let last = Number.NEGATIVE_INFINITY;
  const active = () => {
    const time = now();
    if (time - last < ACTIVITY_INTERVAL_MS) return;
    last = time;
    quietly(ping);
  };
  for (const input of ["pointerdown", "keydown", "wheel"]) {
    page.addEventListener(input, active, { capture: true, passive: true });
  }
}
