/** The wizard: signing in, the agents and dictation, or the wait for a speech model after an update. */
import { h } from "../design/elements.ts";
import { openModelsScreen } from "./models-screen.ts";
import { type AuthMode, createSignInScreen } from "./sign-in.ts";
import { createStepAnalytics } from "./step-analytics.ts";

/** Fills the page's body. */
export async function startOnboarding(): Promise<void> {
  const { zp } = window;
  const stage = h("main");
  let isUpdateMode = false;
  document.body.append(stage);

  // The answer and the push can both come, in either order.
  zp.onUpdateMode(enterUpdateMode);
  const [isUpdate, firstMode] = await Promise.all([zp.isUpdateMode().catch(() => false), firstAuthMode()]);
  if (isUpdate) enterUpdateMode();
  if (!isUpdateMode) beginSetup();

  function beginSetup(): void {
    const reportStep = createStepAnalytics();
    const signIn = createSignInScreen({ proceedAfterSignIn: () => proceedAfterSignIn(showSetupScreen) });
    stage.replaceChildren(signIn.element);
    reportStep("signin", 0);
    signIn.enter(firstMode);

    async function showSetupScreen(): Promise<void> {
      const { openSetupScreen } = await import("./setup-screen.ts");
      if (isUpdateMode || !signIn.element.isConnected) return;
      openSetupScreen(stage, window.zp.dictationSupported ? showDictationScreen : finishSetup);
      reportStep("setup", 1);
    }

    async function showDictationScreen(): Promise<string> {
      const { openDictationScreen } = await import("./dictation-screen.ts");
      if (!isUpdateMode) {
        openDictationScreen(stage, finishSetup);
        reportStep("dictation", 2);
      }
      return "";
    }
  }

  function enterUpdateMode(): void {
    if (isUpdateMode) return;
    isUpdateMode = true;
    stage.replaceChildren(openModelsScreen());
  }
}

/** With a real service an account may come from any computer. The local one has none before the first set-up here. */
async function firstAuthMode(): Promise<AuthMode> {
  const { zp } = window;
  return zp.cloudIsLocal && !(await zp.isOnboarded().catch(() => true)) ? "signup" : "login";
}

/**
 * Somebody who has set this computer up before goes straight to the dashboard, unless that set-up lacks something by
 * now. Answers what is in the way.
 */
async function proceedAfterSignIn(showSetupScreen: () => Promise<void>): Promise<string> {
  const { zp } = window;
  if (await zp.isOnboarded()) {
    const { enteredDashboard } = await zp.enterDashboard();
    if (enteredDashboard) return "";
    if (!(await zp.authStatus()).authenticated) return "Tamsel could not open. Sign in again.";
  }
  await showSetupScreen();
  return "";
}

/** When all goes well the main process closes this page. Otherwise the answer says what is in the way. */
async function finishSetup({ dictation } = { dictation: false }): Promise<string> {
  // Nobody has been asked about notifications. Settings turns them on.
  const isSaved = await window.zp.finish({ dictation, notifications: false });
  if (!isSaved) return "Tamsel could not save to its data folder. Is the disk full?";
  // Whoever was signed out meanwhile is still here, and signs in on the first screen.
  if (!(await window.zp.authStatus()).authenticated) location.reload();
  return "";
}
