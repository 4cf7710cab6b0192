import { zpAgentNotice } from "./agent-notice.ts";
import { zpAgent } from "./agents.ts";
import { zpDash } from "./app.ts";
import { zpBackend } from "./backend.ts";
import { zpCard } from "./card.ts";
import { zpConnectors } from "./connectors.ts";
import { zpCriticalBattery } from "./critical-battery.ts";
import { zpWindowsDictation } from "./dictation.ts";
import { zpMeetingPill } from "./meeting-pill.ts";
import { zpMenu } from "./menubar.ts";
import { zpMicrophone } from "./microphone.ts";
import { zp } from "./onboarding.ts";
import { type BridgeObject, type Member, type Members, membersOf } from "./operations.ts";
import { pallmoor } from "./overlay.ts";
import { pageActivity, pageReports } from "./page-reports.ts";
import { zpPreviewWindow, zpWebView } from "./preview-window.ts";
import { zpRemote } from "./remote.ts";
import { zpScheduler } from "./schedules.ts";
import { zenpodTranscript } from "./transcript.ts";
import { zpVoice } from "./voice.ts";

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
