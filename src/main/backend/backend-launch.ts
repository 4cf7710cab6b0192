/** Where the backend program is, and what it is told at its start. */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { DesktopApp } from "../../platform/desktop.ts";
import type { Environment } from "../base/system.ts";

export interface BackendLaunch {
  command: string;
  args: string[];
  cwd: string;
  env: Environment;
}

export interface BackendLaunchFacts {
  app: Pick<DesktopApp, "os" | "isPackaged" | "execPath" | "resourcesPath" | "regionCode">;
  env: Environment;
  dataDir: string;
  /** Empty when no folder takes logs. */
  logDir: string;
  dbPath: string;
  diagnosticsDir: string;
  deviceId: string;
  keycode: number;
  /** Empty when it isn't installed. */
  agyProgram: string;
  isOnboarded: boolean;
  dictationChosen: boolean;
}

export function backendLaunch(facts: BackendLaunchFacts): BackendLaunch {
  const { app } = facts;
  const env = {
    ...facts.env,
    ZP_DEVICE_ID: facts.deviceId,
    ZP_COUNTRY: app.regionCode(),
    TAMSEL_LOG_DIR: facts.logDir,
    ZP_DB_PATH: facts.dbPath,
    ZP_DIAGNOSTICS_DIR: facts.diagnosticsDir,
    ZP_DICTATION_KEYCODE: String(facts.keycode),
    TAMSEL_AGY_RUNTIME: app.execPath,
    TAMSEL_AGY_WORKER: join(app.resourcesPath, "agy-speech-worker.js"),
    TAMSEL_AGY_BIN: facts.agyProgram,
    TAMSEL_AGY_CWD: join(facts.dataDir, "agy-dictation"),
    ZP_SETUP_COMPLETE: facts.isOnboarded ? "1" : "0",
    // With "0" the backend starts no download of its own.
    TAMSEL_DICTATION: facts.dictationChosen ? "1" : "0",
  };
  return { ...(fromSource(app) ?? builtProgram(app)), env };
}

function builtProgram({ resourcesPath }: BackendLaunchFacts["app"]): Omit<BackendLaunch, "env"> {
  const cwd = join(resourcesPath, "backend");
  return { command: join(cwd, "zenpod-backend"), args: [], cwd };
}

/** In a working copy with the backend's source beside the build, the backend runs from that source. */
function fromSource({
  os,
  isPackaged,
  resourcesPath,
}: BackendLaunchFacts["app"]): Omit<BackendLaunch, "env"> | null {
  const cwd = join(dirname(resourcesPath), "backend");
  const entry = join(cwd, "main.py");
  if (isPackaged || !existsSync(entry)) return null;
  const interpreter = join(cwd, "venv", "bin", "python");
  // Under Rosetta a child would run as x64 like its parent, and the speech engine runs only natively.
  return os === "darwin" && process.arch === "arm64"
    ? { command: "/usr/bin/arch", args: ["-arm64", interpreter, "-u", entry], cwd }
    : { command: interpreter, args: ["-u", entry], cwd };
}
