import type { Environment } from "../../base/system.ts";
import type { Variables } from "./session-markers.ts";
import type { VersionManagers } from "./version-managers.ts";

/** The front of a launch line: what stands before the CLI's own arguments. */
export interface Launcher {
  command: string;
  args: string[];
  /** Where the CLI was found; empty when it was not. */
  resolved: string;
  /** Why it must not be started, in words for the user. */
  error?: string;
}

/** What the user's own set-up gives to a program. */
export interface LoginSetup {
  /** The user's PATH, with the folders into which agent CLIs are installed. */
  path: string;
  /** The user's variables. Left out on Windows, where the app itself is started with them. */
  variables?: Variables;
}

/** What differs between starting a program on Windows and everywhere else. */
export interface LaunchRules {
  pathOf(env: Environment): string;
  isPathName(name: string): boolean;
  /** The first one's entries stay in front. Empty entries and repeats go. */
  mergePath(first: string, second: string): string;
  /** Reads the user's set-up as it is now. Null when it can't be learnt. */
  readLogin(signal: AbortSignal): Promise<LoginSetup | null>;
  managers?: Pick<VersionManagers, "ask" | "isOutdated">;
  withAgentDirs(pathValue: string): string;
  /** Empty when there is no such program. */
  resolveExecutable(name: string, pathValue: string): string;
  launcherFor(name: string, pathValue: string): Launcher;
  /** Whether the folder in which it starts decides what runs by that name. */
  isChosenByFolder?(name: string, pathValue: string): boolean;
}

/** A program that starts as itself. One that wasn't found keeps its name, so the failure names it. */
export function directLauncher(name: string, resolved: string): Launcher {
  return { command: resolved || name, args: [], resolved };
}
