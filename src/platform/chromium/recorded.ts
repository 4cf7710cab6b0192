/**
 * What the app has requested of the desktop around it. Tests read it here. For what a browser can't do, such as the Dock
 * and the system's own permissions, the record is all that happens.
 */
import type {
  MediaAccess,
  MenuItem,
  NotificationSettings,
  Permissions,
  Point,
  SystemNotification,
} from "../desktop.ts";

export interface RecordedTray {
  menu: MenuItem[];
  click(at: Point | null): void;
}

export interface RecordedDialog {
  kind: "message" | "open" | "save";
  /** The message, or the title of a box that chooses files. */
  text: string;
  detail: string;
  buttons: string[];
  /** What the box said against the last answer. */
  problem: string;
  answer(answer: string | string[]): void;
}

export interface Records {
  applicationMenu: MenuItem[];
  trays: RecordedTray[];
  /** What was handed to programs outside the app: addresses, files, folders to show. */
  opened: string[];
  notifications: (SystemNotification & { click(): void })[];
  sounds: Uint8Array[];
  /** How many requests keep the computer awake now. */
  keptAwake: number;
  userDefaults: Record<string, number>;
  opensAtLogin: boolean;
  microphone: MediaAccess;
  screenCapture: MediaAccess;
  notificationSettings: NotificationSettings;
  /** The boxes that a user could answer now. */
  dialogs: RecordedDialog[];
}

export function createRecords(): Records {
  return {
    applicationMenu: [],
    trays: [],
    opened: [],
    notifications: [],
    sounds: [],
    keptAwake: 0,
    userDefaults: {},
    opensAtLogin: false,
    microphone: "granted",
    screenCapture: "granted",
    notificationSettings: { status: "authorized", allowed: true, banners: true, sound: true },
    dialogs: [],
  };
}

/** The browser asks the user itself when a page first wants the microphone or the screen. */
export function recordedPermissions(records: Records): Permissions {
  return {
    mediaAccess: (media) => (media === "microphone" ? records.microphone : records.screenCapture),
    askForMicrophone: async () => records.microphone === "granted",
  };
}
