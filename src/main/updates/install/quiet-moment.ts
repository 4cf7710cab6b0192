/**
 * Waits for a moment in which a restart cuts nothing off. It has to last, because words that were just
 * dictated are still on their way into another app.
 */
import { type Clock, sleep } from "../../base/clock.ts";

const AUTO_INSTALL_IDLE_GRACE_MS = 5000;
const AUTO_INSTALL_POLL_MS = 250;

export interface QuietParts {
  clock: Clock;
  /** Anything that a restart would cut short. */
  isBusy(): boolean;
  isClosing(): boolean;
}

/** Resolves once nothing has run for a while without a break. */
export async function waitForAutomaticInstallWindow({ clock, isBusy, isClosing }: QuietParts): Promise<void> {
  let idleSince: number | null = null;
  while (!isClosing()) {
    idleSince = isBusy() ? null : (idleSince ?? clock.steady());
    if (idleSince !== null && clock.steady() - idleSince >= AUTO_INSTALL_IDLE_GRACE_MS) return;
    await sleep(clock, AUTO_INSTALL_POLL_MS);
  }
  throw new Error("app quit before automatic update installation");
}
