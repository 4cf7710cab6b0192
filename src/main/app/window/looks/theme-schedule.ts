/** Light from sunrise to sunset and a dark theme at night, by the computer's own wall clock. */

import type { AppTheme, ThemeSchedule } from "../../../../common/contract/records/app.ts";
import { getTheme, THEMES } from "../../../../common/rules/looks/agent-appearance.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../../../base/clock.ts";
import type { SettingsStore } from "../../../base/settings-store.ts";
import { attempt } from "../../../base/thrown.ts";
import type { ThemeStore } from "./theme-store.ts";

const DEFAULTS: ThemeSchedule = { enabled: false, sunrise: "06:30", sunset: "18:30", darkTheme: "tamsel" };

/** The schedule is checked at least this often, because a timer misses a change of the clock or the time zone. */
const CLOCK_CHECK_MS = 30_000;

export interface ThemeScheduleParts {
  clock: Clock;
  settings: Pick<SettingsStore, "readSettings" | "writeSettingsOrThrow">;
  theme: Pick<ThemeStore, "get" | "set">;
  publish(schedule: ThemeSchedule): void;
}

export interface ThemeScheduler {
  get(): ThemeSchedule;
  /** Throws a sentence for the user when the result makes no sense, and what the disk answers. */
  set(changes: unknown): ThemeSchedule;
  /** A page has applied a theme. One that the user picked ends the schedule; any other yields to it. */
  report(id: unknown, how: { manual: boolean }): AppTheme;
  /** Applies the theme of this moment. */
  tick(): AppTheme;
  start(): void;
  stop(): void;
}

export function createThemeSchedule({ clock, settings, theme, publish }: ThemeScheduleParts): ThemeScheduler {
  let isRunning = false;
  let cancelTick: CancelTimer | undefined;

  function get(): ThemeSchedule {
    return attempt(() => validateSchedule(settings.readSettings().themeSchedule)) ?? { ...DEFAULTS };
  }

  function set(changes: unknown): ThemeSchedule {
    const schedule = validateSchedule({ ...get(), ...fieldsOf(changes) });
    settings.writeSettingsOrThrow({ themeSchedule: schedule });
    publish(schedule);
    tick();
    return schedule;
  }

  function tick(): AppTheme {
    cancelTick?.();
    const schedule = get();
    if (!schedule.enabled) return theme.get();
    if (isRunning) cancelTick = clock.after(nextDelay(schedule, clock.now()), tick);
    return theme.set(themeAt(schedule, clock.now()));
  }

  return {
    get,
    set,
    tick,
    report(id, { manual }) {
      if (!manual) return get().enabled ? tick() : theme.set(id);
      if (get().enabled) set({ enabled: false });
      // The store's own write would keep a failure to itself, and the user must hear when their choice won't last.
      settings.writeSettingsOrThrow({ agentTheme: getTheme(id).id });
      return theme.set(id);
    },
    start() {
      isRunning = true;
      tick();
    },
    stop() {
      isRunning = false;
      cancelTick?.();
    },
  };
}

function validateSchedule(value: unknown): ThemeSchedule {
  const { enabled, sunrise, sunset, darkTheme } = fieldsOf(value);
  if (typeof enabled !== "boolean") throw new Error("Choose whether automatic switching is on or off.");
  if (!isTime(sunrise) || !isTime(sunset)) throw new Error("Enter both a sunrise time and a sunset time.");
  if (sunrise >= sunset) throw new Error("Set sunset later than sunrise.");
  if (!isDarkTheme(darkTheme)) throw new Error("Choose Default, Ubuntu or Terminal as the dark theme.");
  return { enabled, sunrise, sunset, darkTheme };
}

function isTime(value: unknown): value is string {
  return typeof value === "string" && /^([01]\d|2[0-3]):[0-5]\d$/.test(value);
}

function isDarkTheme(value: unknown): value is ThemeSchedule["darkTheme"] {
  return THEMES.some(({ id, tone }) => id === value && tone === "dark");
}

function themeAt({ sunrise, sunset, darkTheme }: ThemeSchedule, now: number): AppTheme {
  return today(sunrise, now) <= now && now < today(sunset, now) ? "light" : darkTheme;
}

/** Midnight counts too: a sunrise may be set to it. */
function nextDelay({ sunrise, sunset }: ThemeSchedule, now: number): number {
  const midnight = new Date(now).setHours(24, 0, 0, 0);
  const ahead = [today(sunrise, now), today(sunset, now), midnight].filter((time) => time > now);
  return Math.min(CLOCK_CHECK_MS, ...ahead.map((time) => time - now));
}

function today(time: string, now: number): number {
  return new Date(now).setHours(Number(time.slice(0, 2)), Number(time.slice(3)), 0, 0);
}
