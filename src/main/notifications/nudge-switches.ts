/** The three switches of nudges as they were last heard of. The backend keeps them, or a file where there is no backend. */

import type { NotificationSwitches } from "../../common/contract/records/backend.ts";
import type { Backend } from "../backend/index.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import { platformFeatures } from "../base/platform-features.ts";

const READ_MS = 1500;
const ASK_AGAIN_MS = 5000;
const SAVE_MS = 2000;

export interface NudgeSwitches {
  current(): NotificationSwitches;
  refreshAgentNudgeConfig(): Promise<void>;
  /** Onboarding's choice. One that the backend doesn't take now is sent again when it is ready, in a later run too. */
  choose(enabled: boolean): Promise<void>;
}

export type SwitchBackend = Pick<Backend, "nudgeAwareRequest" | "onNotificationSwitches" | "status">;

export function createNudgeSwitches(
  { os, settings, clock, quit }: Pick<Host, "os" | "settings" | "clock" | "quit">,
  backend: SwitchBackend,
): NudgeSwitches {
  const known = { enabled: !platformFeatures(os).localBackend, popup: true, sound: true };
  backend.onNotificationSwitches((heard) => Object.assign(known, heard));

  let cancelNext: CancelTimer = () => {};
  quit.cancelOnQuit(() => cancelNext());

  /** Asks again after a failure. Until the backend answers, the app may not know its switches. */
  function againUnless(status: number, ask: () => Promise<void>): void {
    if (status !== 200 && backend.status.current() === "ready" && !quit.isQuitting())
      cancelNext = clock.after(ASK_AGAIN_MS, () => void ask());
  }

  async function read(): Promise<void> {
    cancelNext();
    const { status } = await backend.nudgeAwareRequest("GET", "/api/agent-nudge/config", null, READ_MS);
    againUnless(status, read);
  }

  async function choose(enabled: boolean): Promise<void> {
    cancelNext();
    const { status } = await backend.nudgeAwareRequest(
      "POST",
      `/api/agent-nudge?enabled=${enabled}`,
      null,
      SAVE_MS,
    );
    known.enabled = enabled;
    const unsent = status === 200 ? undefined : enabled;
    if (unsent !== settings.readSettings().unsentNotificationChoice)
      settings.writeSettings({ unsentNotificationChoice: unsent });
    againUnless(status, () => choose(enabled));
  }

  return {
    current: () => known,
    choose,
    async refreshAgentNudgeConfig() {
      const { unsentNotificationChoice: unsent } = settings.readSettings();
      if (typeof unsent === "boolean") await choose(unsent);
      else await read();
    },
  };
}
