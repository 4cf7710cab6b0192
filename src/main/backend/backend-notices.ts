/**
 * Tells the user about trouble with the backend. Only by notifications: a dialog would hold up the retries
 * while nobody is at the computer.
 */
import type { DashboardView } from "../../common/contract/records/app.ts";
import type { Notifications } from "../../platform/desktop.ts";

export type OutageKind = "crash" | "audio";

export interface BackendNotices {
  /** Tells the user only once for each outage. */
  notifyBackendDown(kind: OutageKind): void;
  outageEnded(): void;
  notifyRecordingInterrupted(): void;
}

export interface BackendNoticeParts {
  notifications: Pick<Notifications, "isSupported" | "show">;
  /** The address of the product's download page, where the build has one. */
  downloadPage: string | undefined;
  openDashboard(view: DashboardView | undefined, how: { userAsked: true; reason: string }): unknown;
}

export function createBackendNotices({
  notifications,
  downloadPage,
  openDashboard,
}: BackendNoticeParts): BackendNotices {
  const reinstall = downloadPage ? `, or reinstall from ${downloadPage}` : "";
  const outageTexts: Record<OutageKind, string> = {
    audio:
      "The microphone stopped responding. Tamsel keeps retrying in the background. If dictation does not come back in a few minutes, quit and reopen Tamsel.",
    crash: `The dictation engine keeps stopping. Tamsel keeps retrying in the background. If it does not come back, quit and reopen Tamsel${reinstall}.`,
  };
  let hasToldOfOutage = false;

  function notify(text: { title: string; body: string }, reason: string, view?: DashboardView): void {
    if (!notifications.isSupported()) return;
    notifications.show({ ...text, silent: true }, () => openDashboard(view, { userAsked: true, reason }));
  }

  return {
    notifyBackendDown(kind) {
      if (hasToldOfOutage) return;
      hasToldOfOutage = true;
      notify(
        { title: "Tamsel dictation paused", body: outageTexts[kind] },
        "backend-down-notification-click",
      );
    },
    outageEnded() {
      hasToldOfOutage = false;
    },
    notifyRecordingInterrupted() {
      const body = "Open Meetings to check the saved recording and start again.";
      notify({ title: "Tamsel recording interrupted", body }, "meeting-notification-click", "meetings");
    },
  };
}
