/** What turns speech into text on this computer, and whether it can. */
import { readFileSync } from "node:fs";
import type { DesktopApp } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import type { Log } from "../../base/reporting.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import { findSpeechHelper, type ProbeResult, probeSpeechEngine } from "./speech-probe.ts";
import {
  type DictationSupport,
  dictationSupport,
  isWorthProbing,
  type Machine,
  NO_DICTATION,
} from "./support-rules.ts";

export interface SpeechEngine {
  /** Asks the engine once a launch; a second call joins the first. Until it has answered, `support` goes by the computer. */
  probe(): Promise<void>;
  support(): DictationSupport;
  /**
   * From now on an answer that changes `support` is reported, since windows and the backend have gone by the
   * old one.
   */
  launchIsSettled(): void;
}

export interface SpeechEngineParts {
  app: Pick<DesktopApp, "os" | "isPackaged" | "resourcesPath">;
  env: Environment;
  clock: Clock;
  log: Log;
  supportChanged(): void;
  isQuitting(): boolean;
}

/** How often a silent engine is asked. */
const MOST_TRIES = 4;

export function createSpeechEngine(parts: SpeechEngineParts): SpeechEngine {
  const { app, env, clock, log } = parts;
  const machine = readMachine(app, env);
  let answer: ProbeResult | null = null;
  let probing: Promise<void> | undefined;
  let isSettled = false;

  // A working copy may lack the engine, and then no update of the system helps. An installed app always has one.
  const hasEngine = app.isPackaged || findSpeechHelper(app, env) !== "";
  const support = () => (hasEngine ? dictationSupport(machine, answer) : NO_DICTATION);

  /**
   * Asks the engine whether it can run. A busy computer can hold the answer up. So it is asked several times
   * if nothing else tells that there is an engine.
   */
  async function ask(): Promise<ProbeResult> {
    const isAllThereIs = !dictationSupport(machine, null).supported;
    for (let tries = 1; ; tries++) {
      const result = await probeSpeechEngine(findSpeechHelper(app, env), clock, env);
      log(`[tamsel] apple speech probe ${describe(result)}`);
      if (result.outcome !== "failed" || !isAllThereIs || tries === MOST_TRIES || parts.isQuitting())
        return result;
    }
  }

  async function probe(): Promise<void> {
    if (!hasEngine || !isWorthProbing(machine)) return;
    const result = await ask();
    const before = support().supported;
    answer = result;
    if (!isSettled || support().supported === before) return;
    log(`[tamsel] dictation support changed after launch: ${JSON.stringify(support())}`);
    parts.supportChanged();
  }

  return {
    probe() {
      probing ??= probe();
      return probing;
    },
    support,
    launchIsSettled() {
      isSettled = true;
    },
  };
}

function describe(result: ProbeResult): string {
  if (result.outcome !== "answered") return `${result.outcome}: ${result.error}; using the system's version`;
  const { available, locale, locale_supported, assets_installed } = result;
  return `answered: ${JSON.stringify({ available, locale, locale_supported, assets_installed })}`;
}

function readMachine({ os, isPackaged }: SpeechEngineParts["app"], env: Environment): Machine {
  const simulated = (!isPackaged && env.TAMSEL_SIMULATE_MACOS) || "";
  const osVersion = /^\d+(\.\d+)*$/.test(simulated) ? simulated : os === "darwin" ? macosVersion() : "";
  return { os, arch: process.arch, osVersion };
}

/** The kernel's version, which Node knows, counts differently. */
function macosVersion(): string {
  const facts = attempt(() => readFileSync("/System/Library/CoreServices/SystemVersion.plist", "utf8")) ?? "";
  return /<key>ProductVersion<\/key>\s*<string>([\d.]+)/.exec(facts)?.[1] ?? "";
}
