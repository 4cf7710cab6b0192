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

  // Whether the app has been updated comes as an answer and as a push, in either order.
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

/**
 * A cloud account may have been made on another computer, so the form offers to sign in. Local accounts don't
 * exist before the first set-up, so it offers to create one.
 */
async function firstAuthMode(): Promise<AuthMode> {
  const { zp } = window;
  return zp.cloudIsLocal && !(await zp.isOnboarded().catch(() => true)) ? "signup" : "login";
}

/**
 * Opens the dashboard if this computer has been set up before and that set-up still lacks nothing, and
 * otherwise the setup screen. Answers a sentence for the user when neither can open.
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

/**
 * Saves the choices. If that succeeds, the main process closes this page. Otherwise the answer is a sentence
 * for the user.
 */
async function finishSetup({ dictation } = { dictation: false }): Promise<string> {
  // The wizard doesn't ask about notifications. The user can turn them on in Settings.
  const isSaved = await window.zp.finish({ dictation, notifications: false });
  if (!isSaved) return "Tamsel could not save to its data folder. Is the disk full?";
  // If the user was signed out in the meantime the page is still open, and starts again with the sign-in
  // screen.
  if (!(await window.zp.authStatus()).authenticated) location.reload();
  return "";
}
