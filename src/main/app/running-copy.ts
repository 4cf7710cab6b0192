/** The copy of the app that runs already. Scripts look for it before they replace what it runs on. */
import { homedir } from "node:os";
import { reaches } from "../../platform/chromium/app.ts";
import type { Os } from "../../platform/desktop.ts";
import { createLocalSocketPath } from "../base/sockets/local-socket-path.ts";
import { hostOs } from "../base/system.ts";
import { resolveUserDataDir } from "./folders/data-dir.ts";

const QUIT_KEYS = hostOs() === "darwin" ? "Cmd+Q" : "Ctrl+Q";
export const RUNS_ALREADY = `Tamsel runs already. Its window comes forward. For a newer version, quit it with ${QUIT_KEYS} and start it again.`;

export function instanceSocket(dataDir: string, os: Os): string {
  return createLocalSocketPath({ dataDir, os })("instance.sock");
}

/** Has the running copy show its window. False when none runs. */
export function callRunningCopy(): Promise<boolean> {
  return reaches(instanceSocket(resolveUserDataDir(homedir()), hostOs()));
}
