import type { PageObject } from "../../contract/operations.ts";
import type { zpAgent } from "../../contract/zp-agent.ts";
import type { zpBackend } from "../../contract/zp-backend.ts";
import type { zpConnectors } from "../../contract/zp-connectors.ts";
import type { zpCriticalBattery } from "../../contract/zp-critical-battery.ts";
import type { zpDash } from "../../contract/zp-dash.ts";
import type { zpMeetingPill } from "../../contract/zp-meeting-pill.ts";
import type { zpMenu } from "../../contract/zp-menu.ts";
import type { zp } from "../../contract/zp-onboarding.ts";
import type { zpRemote } from "../../contract/zp-remote.ts";
import type { zpScheduler } from "../../contract/zp-scheduler.ts";
import type { zpVoice } from "../../contract/zp-voice.ts";
import type { zpWindowsDictation } from "../../contract/zp-windows-dictation.ts";

type Exposed<Bridge extends { members: object }> = PageObject<Bridge["members"]>;

declare global {
  /** A page has only the objects that the contract gives it. */
  interface Window {
    readonly zp: Exposed<typeof zp>;
    readonly zpAgent: Exposed<typeof zpAgent>;
    readonly zpBackend: Exposed<typeof zpBackend>;
    readonly zpConnectors: Exposed<typeof zpConnectors>;
    readonly zpCriticalBattery: Exposed<typeof zpCriticalBattery>;
    readonly zpDash: Exposed<typeof zpDash>;
    readonly zpMeetingPill: Exposed<typeof zpMeetingPill>;
    readonly zpMenu: Exposed<typeof zpMenu>;
    readonly zpRemote: Exposed<typeof zpRemote>;
    readonly zpScheduler: Exposed<typeof zpScheduler>;
    readonly zpVoice: Exposed<typeof zpVoice>;
    readonly zpWindowsDictation: Exposed<typeof zpWindowsDictation>;
  }
}
