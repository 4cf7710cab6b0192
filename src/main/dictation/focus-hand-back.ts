/**
 * On macOS a press on a panel can make the app the active one, although no panel takes the keyboard. Somebody who
 * dictates into another app would then type into nothing. Hiding the whole app is the one way to give the other app
 * its place back, and what dictation still shows is put up again right after. No other system needs any of this.
 */
import type { Clock } from "../base/clock.ts";
import type { Host } from "../base/host.ts";

/** An activation lands a little before or after the press that caused it. */
const PRESS_MS = 2500;
const CARD_MS = 5000;
/** How long after a press the app looks whether it is the active one. The click has been dealt with then. */
const AFTER_PRESS_MS = 300;
/** When the panels are shown again: a second time too, in case the app was slow to hide. */
const PANELS_BACK_MS = [120, 450];
const UNDO_MS = [50, 250, 1000];

export interface FocusHandBack {
  pillPressed(): void;
  cardShown(): void;
  cardHidden(): void;
  /**
   * Called when the app has become the active one. Returns true if the user didn't ask for that. Then the
   * other app has the keyboard again.
   */
  takeActivation(): boolean;
}

export interface HandBackParts {
  isDictating(): boolean;
  isPopoverShown(): boolean;
  showPanelsAgain(): void;
}

export function createFocusHandBack(
  {
    os,
    clock,
    log,
    desktop: { app },
    mainWindow,
  }: Pick<Host, "os" | "desktop" | "log" | "mainWindow"> & {
    clock: Clock;
  },
  { isDictating, isPopoverShown, showPanelsAgain }: HandBackParts,
): FocusHandBack {
  const isNeeded = os === "darwin";
  let pressedAt = Number.NEGATIVE_INFINITY;
  let hasAnsweredPress = true;
  let isCardShown = false;
  let cardUsedAt = Number.NEGATIVE_INFINITY;
  let hadWindowBeforeCard = false;

  const hasWindow = () => mainWindow.window()?.isVisible() === true;
  const isCardInUse = () => isCardShown || clock.steady() - cardUsedAt < CARD_MS;

  function handBack(reason: string): void {
    if (!isNeeded || hasWindow() || isPopoverShown()) return;
    log(`[focus] hand-back reason=${reason}`);
    app.hide();
    // Only the panels are shown again. Showing the app would make it the active one, and so on for ever.
    for (const ms of PANELS_BACK_MS) clock.after(ms, showPanelsAgain);
  }

  /**
   * Hands the keyboard back only once for each press. The hand-back activates the app too, which would lead
   * to the next one.
   */
  function answerPress(): void {
    if (hasAnsweredPress || isCardShown) return;
    hasAnsweredPress = true;
    handBack("pill press");
  }

  /** Hides the main window again if it was opened only because the card activated the app. */
  function undoAccidentalOpening(): void {
    if (!isNeeded || hadWindowBeforeCard) return;
    for (const ms of UNDO_MS) {
      clock.after(ms, () => {
        if (!isCardInUse() || !hasWindow()) return;
        log("[focus] main window hidden reason=card-accidental-open");
        mainWindow.window()?.hide();
      });
    }
  }

  return {
    pillPressed() {
      pressedAt = clock.steady();
      hasAnsweredPress = false;
      clock.after(AFTER_PRESS_MS, () => app.isActive() && answerPress());
    },
    cardShown() {
      hadWindowBeforeCard = hasWindow();
      isCardShown = true;
      cardUsedAt = clock.steady();
    },
    cardHidden() {
      isCardShown = false;
      cardUsedAt = clock.steady();
      undoAccidentalOpening();
      handBack("card");
    },
    takeActivation() {
      if (isNeeded && isCardInUse()) handBack("activation by the card");
      else if (isNeeded && clock.steady() - pressedAt < PRESS_MS) answerPress();
      else if (isDictating()) handBack("activation during a dictation");
      else return false;
      return true;
    },
  };
}
