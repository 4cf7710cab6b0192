/** Who is signed in, the way out, and the way to delete the account. */
import { inlineResult } from "../../../design/hud.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, resultLine, row, rowButton, setDescription } from "../../../shared/settings-rows.ts";
import { showToast } from "../../../shared/toast.ts";
import { confirmDeletion, keepsHistory } from "./delete-account.ts";

export const account: CreateCard = (dashboard) => {
  const leave = rowButton("Sign out", signOut);
  const remove = rowButton("Delete account", askToDelete, "t-btn--destructive");
  const who = row(
    { title: "Logged in as", description: "Loading your account.", words: "email sign out login" },
    leave,
  );
  const deletion = row({ title: "Delete account" }, remove);
  const result = resultLine(deletion);
  /**
   * The saved words that would be deleted with the account, by the names of the features that this computer
   * has.
   */
  function history(): string {
    if (!hasMeetings()) return dictates() ? "Dictation history" : "";
    return dictates() ? "Dictation history and meetings" : "Meetings";
  }
  const dictates = () => dashboard.appFeatures?.dictationOffered !== false;
  const hasMeetings = () => dashboard.appFeatures?.meetings !== false;
  let isSignedIn = true;
  remove.disabled = true;

  async function refreshAccount() {
    const status = await window.zpDash.authStatus().catch(() => null);
    if (!status) return null;
    isSignedIn = status.authenticated;
    setDescription(who, isSignedIn ? status.user?.email || "Your account" : "Not signed in.");
    leave.textContent = isSignedIn ? "Sign out" : "Sign in";
    remove.disabled = !isSignedIn;
    return status;
  }

  /**
   * After a session has lapsed, signing out is also the way to sign in: it ends this page and shows the
   * sign-in screen.
   */
  async function signOut(): Promise<void> {
    if (leave.ariaDisabled) return;
    const label = leave.textContent;
    leave.ariaDisabled = "true";
    leave.textContent = isSignedIn ? "Signing out…" : "Opening…";
    const answer = await window.zpDash.signOut().catch(() => null);
    if (answer?.ok) return;
    leave.ariaDisabled = null;
    leave.textContent = label;
    const failure = isSignedIn ? "Could not sign out. Try again." : "Could not open sign-in. Try again.";
    showToast(answer?.error || failure, "error");
  }

  async function askToDelete(): Promise<void> {
    result.replaceChildren();
    const status = await refreshAccount();
    if (!status) inlineResult(result, "Your account could not be read. Try again.", { error: true });
    else if (status.authenticated && status.user?.sub)
      confirmDeletion(status.user, { history: history(), result });
  }

  return {
    element: group("Account", who, deletion),
    show: refreshAccount,
    featuresChanged: () =>
      setDescription(
        deletion,
        keepsHistory()
          ? "Removes your account and connectors from this Mac. Dictation history and project files stay."
          : `Removes your account${dictates() ? ", history" : ""}${hasMeetings() ? ", meetings" : ""} and connectors from this Mac. Project files stay.`,
      ),
  };
};
