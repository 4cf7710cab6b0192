import { type BridgeObject, type Member, type Members, membersOf } from "./operations.ts";
import {
  pageActivity,
  pageReports,
  zpBackend,
  zpConnectors,
  zpRemote,
  zpScheduler,
  zpWindowsDictation,
} from "./small-objects.ts";
import { zpCriticalBattery, zpMeetingPill, zpMenu } from "./small-windows.ts";
import { zpAgent } from "./zp-agent.ts";
import { zpDash } from "./zp-dash.ts";
import { zp } from "./zp-onboarding.ts";
import { zpVoice } from "./zp-voice.ts";

/** Every object through which a page and the main process talk. One that is missing here is never answered. */
export const bridgeObjects: readonly BridgeObject<Members>[] = [
  zpBackend,
  zpWindowsDictation,
  zpDash,
  zpAgent,
  zpScheduler,
  zpRemote,
  zpVoice,
  zpConnectors,
  zp,
  zpMenu,
  zpMeetingPill,
  zpCriticalBattery,
  pageReports,
  pageActivity,
];

export function operations(): Member[] {
  return bridgeObjects.flatMap((object) => membersOf(object.members));
}
