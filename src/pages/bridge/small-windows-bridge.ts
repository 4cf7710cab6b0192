import type { BridgeObject, GivenMembers, Members } from "../../contract/operations.ts";
import { zpBackend } from "../../contract/zp-backend.ts";
import { zpCriticalBattery } from "../../contract/zp-critical-battery.ts";
import { zpMeetingPill } from "../../contract/zp-meeting-pill.ts";
import { zpMenu } from "../../contract/zp-menu.ts";
import type { InstallBridge, PageTransport } from "../../platform/page-transport.ts";
import { exposeObject } from "./calls.ts";
import { reportClicks } from "./click-analytics.ts";
import { reportErrors, runEach } from "./start-up.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

type Piece = (transport: PageTransport) => void;

/** What each small window's page has besides the app theme, by its kind. */
const pieces: Record<string, Piece[]> = {
  menubar: [reportErrors, clicksIn("menubar"), followTone, has(zpBackend, {}), has(zpMenu, {})],
  "meeting-pill": [has(zpMeetingPill, {})],
  "critical-battery": [has(zpCriticalBattery, {})],
};

export const install: InstallBridge = (transport) => {
  runEach([followAppTheme, ...(pieces[transport.kind] ?? [])].map((piece) => () => piece(transport)));
};

function clicksIn(surface: string): Piece {
  return (transport) => reportClicks(transport, surface);
}

function has<Group extends Members>(object: BridgeObject<Group>, given: GivenMembers<Group>): Piece {
  return (transport) => exposeObject(transport, object, given);
}
