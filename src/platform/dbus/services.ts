/**
 * What other programs of a Linux session do for the app: show notifications, keep the display on, take a picture of it,
 * read it out.
 */
import { randomUUID } from "node:crypto";
import { fileURLToPath } from "node:url";
import type { SystemNotification } from "../desktop.ts";
import { type Bus, type BusObject, connectToBus, THE_BUS } from "./connection.ts";

const APP_NAME = "Tamsel";
const NOTIFICATIONS: BusObject = {
  destination: "org.freedesktop.Notifications",
  path: "/org/freedesktop/Notifications",
  interface: "org.freedesktop.Notifications",
};
const SCREEN_SAVER: BusObject = {
  destination: "org.freedesktop.ScreenSaver",
  path: "/org/freedesktop/ScreenSaver",
  interface: "org.freedesktop.ScreenSaver",
};
const SCREENSHOTS: BusObject = {
  destination: "org.freedesktop.portal.Desktop",
  path: "/org/freedesktop/portal/desktop",
  interface: "org.freedesktop.portal.Screenshot",
};
const READERS: BusObject = {
  destination: "org.a11y.Bus",
  path: "/org/a11y/bus",
  interface: "org.a11y.Bus",
};
const WHAT_READERS_HEAR: BusObject = {
  destination: "org.a11y.atspi.Registry",
  path: "/org/a11y/atspi/registry",
  interface: "org.a11y.atspi.Registry",
};
const SERVERS_CHOICE = -1;
const LONGEST_PICK_MS = 5 * 60_000;

/** Rejects where no program shows notifications. */
export type Notify = (notification: SystemNotification, onClick: () => void) => Promise<void>;

/** `icon` is the path of a picture. Beyond `limit` open ones, the oldest goes. */
export function createNotifier(bus: Bus, icon: string, limit: number): Notify {
  const open = new Map<number, Map<string, (() => void) | undefined>>();
  const { interface: name } = NOTIFICATIONS;
  bus.onSignal({ interface: name, member: "ActionInvoked" }, (id, action) => open.get(id)?.get(action)?.());
  bus.onSignal({ interface: name, member: "NotificationClosed" }, (id) => open.delete(id));
  onNewOwner(bus, NOTIFICATIONS, () => open.clear());

  return async ({ title, body, silent = false, button }, onClick) => {
    const [abilities] = await bus.call(NOTIFICATIONS, "GetCapabilities");
    // The body may be an agent's words. A program with markup would read links and pictures out of them.
    const text = abilities.includes("body-markup") ? escapeMarkup(body) : body;
    const actions = ["default", "Open", ...(button ? ["button", button.label] : [])];
    const hints = [["suppress-sound", ["b", silent]]];
    const notice = [APP_NAME, 0, icon, title, text, actions, hints, SERVERS_CHOICE];
    const [id] = await bus.call(NOTIFICATIONS, "Notify", "susssasa{sv}i", notice);
    open.set(
      id,
      new Map([
        ["default", onClick],
        ["button", button?.click],
      ]),
    );
    if (open.size <= limit) return;
    const [oldest] = open.keys();
    open.delete(oldest!);
    await bus.call(NOTIFICATIONS, "CloseNotification", "u", [oldest]).catch(() => {});
  };
}

function escapeMarkup(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

/** Keeps the display on until the answer is called or the bus goes. Rejects where no program offers it. */
export async function keepDisplayOn(bus: Bus, reason: string): Promise<() => void> {
  const [cookie] = await bus.call(SCREEN_SAVER, "Inhibit", "ss", [APP_NAME, reason]);
  let isHeld = true;
  const stop = onNewOwner(bus, SCREEN_SAVER, () => {
    isHeld = false;
  });
  return () => {
    stop();
    if (isHeld) void bus.call(SCREEN_SAVER, "UnInhibit", "u", [cookie]).catch(() => {});
  };
}

/**
 * Hears when another program takes over a service. It counts its ids from the start, so an id that the old
 * one gave out may now be another app's.
 */
function onNewOwner(bus: Bus, { destination }: BusObject, listener: () => void): () => void {
  const { interface: name } = THE_BUS;
  return bus.onSignal({ interface: name, member: "NameOwnerChanged", arg0: destination }, listener);
}

/**
 * Lets the user pick a part of the screen in the desktop's own box. Answers null once they cancel. The file
 * is the user's own, among their pictures. Rejects where the desktop has no such box.
 */
export async function pickScreenshot(bus: Bus): Promise<string | null> {
  const token = `tamsel_${randomUUID().slice(0, 8)}`;
  const asker = bus.name.slice(1).replaceAll(".", "_");
  const from = {
    path: `${SCREENSHOTS.path}/request/${asker}/${token}`,
    interface: "org.freedesktop.portal.Request",
    member: "Response",
  };
  const { promise: answer, resolve } = Promise.withResolvers<string | null>();
  const stop = bus.onSignal(from, (_, results: [name: string, value: [type: unknown, [string]]][]) => {
    // After a cancel there is no address.
    const [, [address] = [null]] = results.find(([name]) => name === "uri")?.[1] ?? [];
    resolve(address);
  });
  const limit = setTimeout(resolve, LONGEST_PICK_MS, null);
  void bus.closed.then(() => resolve(null));
  try {
    const options = [
      ["handle_token", ["s", token]],
      ["interactive", ["b", true]],
    ];
    await bus.call(SCREENSHOTS, "Screenshot", "sa{sv}", ["", options]);
    const address = await answer;
    return address && fileURLToPath(address);
  } finally {
    clearTimeout(limit);
    stop();
  }
}

/**
 * Whether a screen reader runs. It is recognised by the events that it has asked for, since a reader that was
 * started by hand sets no switch.
 */
export async function hasScreenReader(bus: Bus): Promise<boolean> {
  // To ask for the readers' own bus would start it.
  const [isThere] = await bus.call(THE_BUS, "NameHasOwner", "s", [READERS.destination]);
  const readers = isThere && (await connectToBus((await bus.call(READERS, "GetAddress"))[0]));
  if (!readers) return false;
  try {
    const [heard] = await readers.call(WHAT_READERS_HEAR, "GetRegisteredEvents");
    return heard.some(([, event]: string[]) => event === "Object:StateChanged:Selected");
  } finally {
    readers.close();
  }
}
