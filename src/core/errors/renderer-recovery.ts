/** Brings a page back whose process died: after a short wait, and not for ever. */
import type { Page, PageGoneReason } from "../../platform/desktop.ts";

/** A clean exit is a page that closed or went elsewhere. */
const RELOAD_REASONS: readonly string[] = [
  "killed",
  "crashed",
  "oom",
  "abnormal-exit",
  "launch-failed",
  "integrity-failure",
] satisfies PageGoneReason[];

const DELAYS_MS = [500, 2000, 2000];
const MAX_ATTEMPTS = 3;
const WINDOW_MS = 120_000;

export interface RecoveryParts {
  /** What the logs call the page. */
  name: string;
  reload(why: { reason: string; attempt: number }): void;
  isQuitting(): boolean;
  log(line: string): void;
  /** The page is on its way back. */
  notify?(name: string, reason: string): void;
  /** The page keeps dying and stays blank. */
  gaveUp?(name: string, reason: string): void;
  setTimeout?: (run: () => void, delay: number) => unknown;
  now?(): number;
}

export interface Recovery {
  pending: boolean;
  /** When each reload was decided. */
  readonly history: number[];
}

export function shouldRecover({ reason }: { reason: string }, quitting: boolean): boolean {
  return !quitting && RELOAD_REASONS.includes(reason);
}

/** How long to wait before the next reload; null when there have been enough. */
export function recoveryDelayMs(history: readonly number[], now: number): number | null {
  const recent = recentReloads(history, now);
  return recent < MAX_ATTEMPTS ? DELAYS_MS[recent]! : null;
}

/** Weak, so it says nothing about a page that is gone. */
const installed = new WeakSet<Page>();

/** Null when the page already has it. */
export function installRendererRecovery(page: Page, parts: RecoveryParts): Recovery | null {
  if (installed.has(page)) return null;
  installed.add(page);
  const { name, isQuitting, log, now = Date.now, setTimeout: later = setTimeout } = parts;
  const recovery: Recovery = { pending: false, history: [] };

  page.onGone(({ reason, exitCode }) => {
    const head = `[recover] ${name} page process gone reason=${reason} exit=${exitCode}`;
    if (!shouldRecover({ reason }, isQuitting())) return log(`${head} -> left alone`);
    if (recovery.pending) return log(`${head} -> reload already pending`);
    const delay = recoveryDelayMs(recovery.history, now());
    if (delay === null) {
      log(`${head} -> gave up after ${MAX_ATTEMPTS} attempts`);
      parts.gaveUp?.(name, reason);
      return;
    }
    recovery.history.push(now());
    recovery.pending = true;
    const attempt = recentReloads(recovery.history, now());
    log(`${head} attempt=${attempt} -> reload in ${delay} ms`);
    later(() => {
      recovery.pending = false;
      if (isQuitting()) return;
      try {
        parts.reload({ reason, attempt });
        parts.notify?.(name, reason);
      } catch (error) {
        log(`[recover] ${name} reload failed: ${(error as Error).message}`);
      }
    }, delay);
  });
  return recovery;
}

const recentReloads = (history: readonly number[], now: number) =>
  history.filter((time) => now - time < WINDOW_MS).length;
