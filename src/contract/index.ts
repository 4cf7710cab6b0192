import { type BridgeObject, type Member, type Members, membersOf } from "./operations.ts";
import { pageActivity, pageReports } from "./page-reports.ts";
import { pallmoor } from "./pallmoor.ts";
import { zenpodTranscript } from "./zenpod-transcript.ts";
import { zpAgent } from "./zp-agent.ts";
import { zpAgentNotice } from "./zp-agent-notice.ts";
import { zpBackend } from "./zp-backend.ts";
import { zpCard } from "./zp-card.ts";
import { zpConnectors } from "./zp-connectors.ts";
import { zpCriticalBattery } from "./zp-critical-battery.ts";
import { zpDash } from "./zp-dash.ts";
import { zpMeetingPill } from "./zp-meeting-pill.ts";
import { zpMenu } from "./zp-menu.ts";
import { zpMicrophone } from "./zp-microphone.ts";
import { zp } from "./zp-onboarding.ts";
import { zpPreviewWindow, zpWebView } from "./zp-preview-window.ts";
import { zpRemote } from "./zp-remote.ts";
import { zpScheduler } from "./zp-scheduler.ts";
import { zpVoice } from "./zp-voice.ts";
import { zpWindowsDictation } from "./zp-windows-dictation.ts";

/** The objects that pages find on their window. Each page has those that name it, and their types follow from here. */
export const windowObjects = [
  zpBackend,
  zpWindowsDictation,
  zpDash,
  zpAgent,
  zpWebView,
  zpPreviewWindow,
  zpScheduler,
  zpRemote,
  zpVoice,
  zpConnectors,
  zp,
  zpMenu,
  zpAgentNotice,
  zpMeetingPill,
  zpCriticalBattery,
  pallmoor,
  zenpodTranscript,
  zpCard,
  zpMicrophone,
] as const;

/** The members of each of those objects, by its name on the window. */
export type WindowMembers = {
  [Entry in (typeof windowObjects)[number] as Entry["objectName"]]: Entry["members"];
};

/** Every object through which a page and the main process talk. */
const bridgeObjects: readonly BridgeObject<Members>[] = [...windowObjects, pageReports, pageActivity];

export function operations(): Member[] {
  return bridgeObjects.flatMap((object) => membersOf(object.members));
}
