/** Brings a page back whose process died: after a short wait, and not for ever. */

import type { Page, PageGoneReason } from "../../platform/desktop.ts";
import type { Clock } from "../base/clock.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";

/** A clean exit is a page that closed or went elsewhere. */
const RELOAD_REASONS: readonly PageGoneReason[] = [
  "killed",
  "crashed",
  "oom",
  "abnormal-exit",
  "launch-failed",
  "integrity-failure",
];

/** The wait before each reload that a page gets within `WINDOW_MS`. */
const DELAYS_MS = [500, 2000, 2000];
const WINDOW_MS = 120_000;

export interface RecoveryParts {
  clock: Clock;
  errors: Pick<ErrorReports, "reportError">;
  log: Log;
  isQuitting(): boolean;
}

/** To be called once for each page. Tells the user nothing: a page that came back is a line in the log. */
export function installRendererRecovery(page: Page, { clock, errors, log, isQuitting }: RecoveryParts): void {
  const name = page.kind;
  let reloads: number[] = [];
  let isPending = false;

  page.onGone(({ reason, exitCode }) => {
    const head = `[recover] ${name} page process gone reason=${reason} exit=${exitCode}`;
    if (isQuitting() || !RELOAD_REASONS.includes(reason)) return log(`${head} -> left alone`);
    if (isPending) return log(`${head} -> reload already pending`);

    reloads = reloads.filter((time) => clock.steady() - time < WINDOW_MS);
    const delay = DELAYS_MS[reloads.length];
    if (delay === undefined) {
      log(`${head} -> gave up after ${DELAYS_MS.length} attempts`);
      const error = new Error(`Renderer kept exiting (${reason}); gave up reloading ${name}`);
      return errors.reportError("renderer-process", error, { surface: name, reason }, "fatal");
    }

    reloads.push(clock.steady());
    isPending = true;
    log(`${head} attempt=${reloads.length} -> reload in ${delay} ms`);
    clock.after(delay, () => reload(reason));
  });

  function reload(reason: PageGoneReason): void {
    isPending = false;
    if (isQuitting() || page.isDestroyed()) return;
    try {
      page.reload();
      log(`[recover] ${name} page back after ${reason}`);
    } catch (error) {
      log(`[recover] ${name} reload failed: ${messageOf(error)}`);
    }
  }
}
