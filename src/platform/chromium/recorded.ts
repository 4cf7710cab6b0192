/**
 * What a browser can't do for an app: a tray icon, the Dock, the system's own permissions. The requests are recorded, so
 * the app's rules run as if they had been carried out, and tests read them here.
 */
import type {
  MediaAccess,
  MenuItem,
  NotificationSettings,
  Permissions,
  Rect,
  Tray,
  TrayImage,
  Trays,
} from "../desktop.ts";
import { Signal } from "../signal.ts";

export interface RecordedTray {
  image: TrayImage;
  toolTip: string;
  menu: MenuItem[];
  click(): void;
  rightClick(): void;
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
  notifications: { title: string; body: string; click(): void }[];
  activationPolicy: "regular" | "accessory";
  dockIcon: string;
  userDefaults: Record<string, number>;
  opensAtLogin: boolean;
  hidden: boolean;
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
    activationPolicy: "regular",
    dockIcon: "",
    userDefaults: {},
    opensAtLogin: false,
    hidden: false,
    microphone: "granted",
    screenCapture: "granted",
    notificationSettings: { status: "authorized", allowed: true, banners: true, sound: true },
    dialogs: [],
  };
}

export function recordedTrays(records: Records): Trays {
  const bounds: Rect = { x: 0, y: 0, width: 22, height: 22 };
  return {
    create(image) {
      const clicked = new Signal<[Rect]>();
      const rightClicked = new Signal();
      const entry: RecordedTray = {
        image,
        toolTip: "",
        menu: [],
        click: () => clicked.emit(bounds),
        rightClick: () => rightClicked.emit(),
      };
      records.trays.push(entry);
      const tray: Tray = {
        setToolTip: (text) => {
          entry.toolTip = text;
        },
        bounds: () => bounds,
        popUp: (items) => {
          entry.menu = items;
        },
        destroy: () => {
          records.trays = records.trays.filter((other) => other !== entry);
        },
        onClick: clicked.listen,
        onRightClick: rightClicked.listen,
      };
      return tray;
    },
  };
}

/** The browser asks the user itself when a page first wants the microphone or the screen. */
export function recordedPermissions(records: Records): Permissions {
  return {
    mediaAccess: (media) => (media === "microphone" ? records.microphone : records.screenCapture),
    askForMicrophone: async () => records.microphone === "granted",
  };
}
