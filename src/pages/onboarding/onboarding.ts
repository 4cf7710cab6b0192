/** The wizard: its screens in order, of which one shows. Signing in is the only one so far, so it also ends set-up. */
import { h } from "../../design/elements.ts";
import { createSignInScreen } from "./sign-in.ts";
import { createStepAnalytics } from "./step-analytics.ts";

interface Screen {
  /** As analytics knows it. */
  name: string;
  element: HTMLElement;
  /** Runs each time the screen is shown. */
  enter(): void;
}

/** Fills the page's body. */
export function startOnboarding(): void {
  const screens: Screen[] = [createSignInScreen({ proceedAfterSignIn })];
  const reportStep = createStepAnalytics();
  document.body.append(h("main", {}, ...screens.map(({ element }) => element)));
  show(0);

  function show(step: number): void {
    const shown = screens[step]!;
    for (const screen of screens) screen.element.hidden = screen !== shown;
    reportStep(shown.name, step);
    shown.enter();
  }
}

/** When all goes well the main process closes this page. Otherwise the answer says what is in the way. */
async function proceedAfterSignIn(): Promise<string> {
  const { zp } = window;
  if (await zp.isOnboarded()) {
    const { enteredDashboard } = await zp.enterDashboard();
    return enteredDashboard ? "" : "Tamsel could not open. Sign in again.";
  }
  // Nobody has been asked, so both stay as Settings has them by default.
  await zp.finish({ dictation: false, notifications: true });
  return (await zp.isOnboarded()) ? "" : "Tamsel could not save to its data folder. Is the disk full?";
}
