/**
 * Deleting the account: its activity stops, the cloud deletes it, and then this computer's data goes. The receipt is
 * the first thing written and the last removed, so the next start can finish whatever a crash cut short.
 */

import type { Done } from "../../../common/contract/answers.ts";
import { zpDash } from "../../../common/contract/app.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Backend } from "../../backend/index.ts";
import { within } from "../../base/clock.ts";
import type { Domain } from "../../base/domain.ts";
import { showNonblockingError } from "../../base/error-reports.ts";
import type { Host } from "../../base/host.ts";
import { messageOf, reasonOf } from "../../base/page-registry.ts";
import { type Cloud, DELETION_FAILED, type DeletionReceipt } from "../../cloud/index.ts";
import type { Gate } from "../gate/index.ts";
import { removeLocalAccountData } from "./account-data.ts";

const BACKEND_STOP_MS = 8000;

export interface DeletionNeeds {
  cloud: Pick<Cloud, "auth" | "deletion" | "forgetAccount" | "resetCaches">;
  backend: Pick<Backend, "ensureBackend" | "stopBackend">;
  gate: Pick<Gate, "signOut">;
  /** A meeting or a dictation. */
  isRecording(): boolean;
  /** Each ends what a domain runs for the user, and leaves it able to start anew. They are waited for in turn. */
  stopWork: (() => unknown)[];
  /** Each removes what a domain keeps for a deleted account, beside others' data. It may be called again. */
  forgetAccount: ((userId: string) => void)[];
}

export function createDeletion(
  host: Host,
  { cloud, backend, gate, isRecording, stopWork, forgetAccount }: DeletionNeeds,
): Domain {
  const { auth, deletion } = cloud;
  const { receipts } = deletion;
  const signedInId = () => auth.currentUser()?.sub ?? "";
  let isRunning = false;
  let hasStarted = false;

  async function deleteAccount({ confirmation, userId }: Record<string, unknown>): Promise<Done> {
    if (isRunning) return { ok: false, error: "Account deletion is already running." };
    const id = signedInId();
    if (confirmation !== "DELETE" || !id || userId !== id)
      return { ok: false, error: "The signed-in account changed. Open Settings again." };
    if (isRecording())
      return { ok: false, error: "Stop the current recording or dictation before deleting your account." };

    isRunning = true;
    try {
      receipts.note(id, { failed: false });
      deletion.begin();
      await stopActivity();
      await deletion.deleteAccount(id);
      // A message that waited in a chat's queue may have begun a turn meanwhile.
      for (const stop of stopWork) await stop();
      if (removeHere(id)) await gate.signOut();
      return { ok: true };
    } catch (error) {
      noteFailure(id);
      backend.ensureBackend();
      host.log(`[account] a deletion failed: ${messageOf(error)}`);
      return { ok: false, error: reasonOf(error) || DELETION_FAILED };
    } finally {
      isRunning = false;
    }
  }

  async function stopActivity(): Promise<void> {
    for (const stop of stopWork) await stop();
    const stopped = backend.stopBackend().then(() => true);
    if (!(await within(host.clock, BACKEND_STOP_MS, stopped, false)))
      throw new Error("The speech engine could not stop. Try again.");
  }

  /** For an account that the cloud has deleted. Returns whether nobody is signed in afterwards. */
  function removeHere(id: string): boolean {
    removeLocalAccountData(host.dataDir, id);
    for (const forget of forgetAccount) forget(id);
    cloud.forgetAccount(id);
    if (signedInId() === id) {
      auth.signOut();
      cloud.resetCaches();
    }
    receipts.remove(id);
    return auth.currentUser() === null;
  }

  function noteFailure(id: string): void {
    try {
      if (receipts.of(id)?.cloudAsked) receipts.note(id, { failed: true });
      else {
        // Where the cloud has done nothing, there is nothing to finish, and the account is used again.
        receipts.remove(id);
        deletion.end();
      }
    } catch (error) {
      host.errors.reportError("account-deletion", error);
    }
  }

  async function finishUnfinished(): Promise<void> {
    const unfinished = receipts.all();
    if (unfinished.length === 0) return;
    const own = unfinished.find(({ userId }) => userId === signedInId());
    // Only the account's own session can ask the cloud. What is known to be gone is removed whoever is signed in.
    for (const { userId } of unfinished) if (userId !== own?.userId) removeIfGone(userId);
    if (own) await resume(own);
    if (!signedInId())
      askAboutUnconfirmed().catch((error) => host.errors.reportError("account-deletion", error));
  }

  async function resume({ userId, failed, cloudDeleted }: DeletionReceipt): Promise<void> {
    deletion.begin();
    isRunning = true;
    const asked = failed && !cloudDeleted ? deletion.checkSession() : deletion.deleteAccount(userId);
    await asked.catch((error) => {
      noteFailure(userId);
      tell("Your account deletion could not finish", `${reasonOf(error)}\nFinish it in Settings > Account.`);
    });
    isRunning = false;
    // The start waits only so long for the cloud, and the dashboard may be open by now.
    const isSignedOut = removeIfGone(userId);
    if (!hasStarted) return;
    if (isSignedOut) await gate.signOut();
    else backend.ensureBackend();
  }

  /**
   * Asks the user whether an account is gone. Without its session the app can't tell, but the user can try to
   * sign in.
   */
  async function askAboutUnconfirmed(): Promise<void> {
    const unconfirmed = receipts.all().filter(({ cloudAsked, cloudDeleted }) => cloudAsked && !cloudDeleted);
    for (const { userId } of unconfirmed) {
      await host.desktop.app.whenReady();
      const choice = await host.desktop.dialog.message(null, {
        type: "question",
        message: "Remove the data of the account you tried to delete?",
        detail:
          "Tamsel could not confirm that the account was deleted. If you can no longer sign in to it, it is gone, and its history and connectors on this computer can go too. Project files stay.",
        buttons: ["Not now", "Remove"],
        defaultId: 0,
        cancelId: 0,
      });
      // A sign-in meanwhile has withdrawn the receipt.
      if (choice !== 1 || !receipts.of(userId)) continue;
      receipts.note(userId, { cloudDeleted: true });
      removeIfGone(userId);
    }
  }

  function removeIfGone(id: string): boolean {
    try {
      return receipts.of(id)?.cloudDeleted === true && removeHere(id);
    } catch (error) {
      tell("Local account cleanup could not finish", `${reasonOf(error)}\nRestart the app to retry cleanup.`);
      return false;
    }
  }

  function tell(message: string, detail: string): void {
    host.log(`[account] ${message}: ${detail}`);
    host.desktop.app.whenReady().then(
      () => showNonblockingError(host.desktop.dialog, message, detail),
      () => {},
    );
  }

  return {
    operations: (registry) =>
      registry.handle(zpDash.members.deleteAccount, (sender, sent) =>
        sender.isTopFrame && sender.page === host.mainWindow.dashboard()
          ? deleteAccount(fieldsOf(sent))
          : { ok: false, error: "Open Settings in the app to delete your account." },
      ),
    startSteps: {
      recover: { "unfinished deletions": finishUnfinished },
      serve: {
        started() {
          hasStarted = true;
        },
      },
    },
  };
}
