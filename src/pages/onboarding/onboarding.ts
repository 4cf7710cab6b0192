/** The wizard: signing in, which so far is all of set-up, or the wait for a speech model after an update. */
import { h } from "../../design/elements.ts";
import { openModelsScreen } from "./models-screen.ts";
import { createSignInScreen } from "./sign-in.ts";
import { createStepAnalytics } from "./step-analytics.ts";

/** Fills the page's body. */
export async function startOnboarding(): Promise<void> {
  const { zp } = window;
  const stage = h("main");
  let isUpdateMode = false;
  document.body.append(stage);

  // The answer and the push can both come, in either order.
  zp.onUpdateMode(enterUpdateMode);
  if (await zp.isUpdateMode().catch(() => false)) enterUpdateMode();
  if (!isUpdateMode) beginSetup();

  function beginSetup(): void {
    const reportStep = createStepAnalytics();
    const signIn = createSignInScreen({ proceedAfterSignIn });
    stage.replaceChildren(signIn.element);
    reportStep("signin", 0);
    signIn.enter();
  }

  function enterUpdateMode(): void {
    if (isUpdateMode) return;
    isUpdateMode = true;
    stage.replaceChildren(openModelsScreen());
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
