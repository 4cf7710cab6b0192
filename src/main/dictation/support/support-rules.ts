/** Whether a computer can dictate, and the sentence that says why not. Only a real reason takes the feature away. */
import type { Os } from "../../../platform/desktop.ts";
import { attempt } from "../../base/thrown.ts";
import type { ProbeAnswer, ProbeResult } from "./speech-probe.ts";

const MIN_MACOS_MAJOR = 26;

/** A fact that could not be read is empty, and then counts as passing. */
export interface Machine {
  os: Os;
  arch: string;
  osVersion: string;
}

export type DictationSupport =
  | { supported: true; assetsInstalled: boolean }
  /** `message` is a sentence for Settings. */
  | { supported: false; reason: UnsupportedReason; message: string };

/** "chip" stands for the whole computer: its system or its processor. */
export type UnsupportedReason = "chip" | "macos" | "engine";

export function dictationSupport(machine: Machine, probe: ProbeResult | null): DictationSupport {
  const answer = probe?.outcome === "answered" ? probe : null;
  const obstacle = machineObstacle(machine) ?? (answer && engineObstacle(answer));
  if (obstacle) return { supported: false, ...obstacle };
  // Linux has no engine of its own, so there only one that has answered can be counted on.
  if (machine.os === "linux" && !answer) return NO_DICTATION;
  return { supported: true, assetsInstalled: answer?.assets_installed === true };
}

/** Whether asking the speech engine can change anything. */
export function isWorthProbing(machine: Machine): boolean {
  return !machineObstacle(machine);
}

interface Obstacle {
  reason: UnsupportedReason;
  message: string;
}

const ELSEWHERE: Obstacle = { reason: "chip", message: "Dictation is not available on this computer." };
export const NO_DICTATION: DictationSupport = { supported: false, ...ELSEWHERE };

function machineObstacle({ os, arch, osVersion }: Machine): Obstacle | null {
  if (os === "linux") return null;
  if (os !== "darwin") return ELSEWHERE;
  if (arch && arch !== "arm64") {
    return {
      reason: "chip",
      message: `Dictation needs macOS ${MIN_MACOS_MAJOR} or later on a Mac with Apple silicon.`,
    };
  }
  const major = Number.parseInt(osVersion, 10) || 0;
  if (major === 0 || major >= MIN_MACOS_MAJOR) return null;
  const version = shownVersion(osVersion);
  const present = version && ` This Mac has macOS ${version}.`;
  return {
    reason: "macos",
    message: `Dictation needs macOS ${MIN_MACOS_MAJOR} or later.${present} Update macOS in System Settings to use it.`,
  };
}

/** Language assets that are missing count for nothing: set-up installs them. */
function engineObstacle(answer: ProbeAnswer): Obstacle | null {
  const fails = (what: string): Obstacle => ({
    reason: "engine",
    message: `${what}, so dictation cannot run.`,
  });
  if (!answer.macos_ok || !answer.available)
    return fails("Apple's on-device speech is not available on this Mac");
  if (!answer.locale_supported)
    return fails(`Apple's on-device speech does not support ${languageName(answer.locale)} on this Mac yet`);
  return null;
}

/** As the system's own About window writes it: "15.5.0" reads 15.5, and "26.0.0" reads 26. */
function shownVersion(version: string): string {
  return /^\d+(\.\d+)*$/.test(version.trim()) ? version.trim().replace(/(\.0+)+$/, "") : "";
}

function languageName(locale: string): string {
  const tag = locale.replaceAll("_", "-");
  if (!tag) return "your language";
  return attempt(() => new Intl.DisplayNames("en", { type: "language" }).of(tag)) ?? tag;
}
