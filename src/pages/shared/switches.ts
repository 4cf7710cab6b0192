/** The page's copy of the switches, for code that can't wait for an answer. It is read once, and then kept current. */
import {
  changeEventOf,
  getterOf,
  SWITCH_NAMES,
  type SwitchName,
  setterOf,
  switchDefaults,
} from "../../common/contract/switches.ts";
import { guarded } from "./guarded.ts";

/** Each has its default until it has been read, and keeps it when it can't be. Change one with `setSwitch`. */
export const switches = switchDefaults();

/** The values that the main process is known to hold. */
const saved = switchDefaults();
/** The newest write of each switch. Reads and writes from before it no longer change the page's copy. */
const lastWrites = new Map<SwitchName, Promise<unknown>>();
const listeners = new Set<(name: SwitchName) => void>();

/** Runs once, when the page starts. */
export function followSwitches(): void {
  for (const name of SWITCH_NAMES) {
    window.addEventListener(changeEventOf(name), (event) =>
      take(name, (event as CustomEvent<{ enabled?: unknown }>).detail.enabled),
    );
    void read(name);
  }
}

/** The listener hears of real changes only, the first reading's included. */
export function onSwitchChange(listener: (name: SwitchName) => void): void {
  listeners.add(listener);
}

/** Changes the page's copy at once. If the value can't be saved, the copy goes back and the promise fails. */
export async function setSwitch(name: SwitchName, enabled: boolean): Promise<void> {
  announce(name, enabled);
  const write = window.zpDash[setterOf(name)](enabled);
  lastWrites.set(name, write);
  try {
    await write;
    saved[name] = enabled;
  } catch (error) {
    if (lastWrites.get(name) === write) announce(name, saved[name]);
    throw error;
  }
}

async function read(name: SwitchName): Promise<void> {
  const enabled = await window.zpDash[getterOf(name)]().catch(() => null);
  if (typeof enabled !== "boolean") return;
  saved[name] = enabled;
  if (!lastWrites.has(name)) take(name, enabled);
}

function announce(name: SwitchName, enabled: boolean): void {
  window.dispatchEvent(new CustomEvent(changeEventOf(name), { detail: { enabled } }));
}

function take(name: SwitchName, enabled: unknown): void {
  if (typeof enabled !== "boolean" || switches[name] === enabled) return;
  switches[name] = enabled;
  for (const listener of listeners) guarded(() => listener(name));
}
