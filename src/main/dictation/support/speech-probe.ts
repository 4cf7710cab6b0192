/** Asks the speech engine whether it can run here: its helper is started once, says so in its first line, and ends. */
import { spawn } from "node:child_process";
import { dirname, join } from "node:path";
import { fieldsOf, parseJson } from "../../../common/rules/loose-json.ts";
import type { DesktopApp } from "../../../platform/desktop.ts";
import { isProgram } from "../../../platform/is-program.ts";
import type { Clock } from "../../base/clock.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import type { Environment } from "../../base/system.ts";

const HELPER_NAME = "quenbar-apple-speech";
/** The backend program starts the helper with the same one. */
const LOCALE = "en-US";
/** A first start warms the speech model before it answers. */
const ANSWER_MS = 10_000;
const SHUTDOWN_GRACE_MS = 1500;
const MAX_ERROR_CHARS = 2000;
const MAX_LINE_CHARS = 65_536;

export type ProbeAnswer = {
  outcome: "answered";
  available: boolean;
  macos_ok: boolean;
  locale: string;
  locale_supported: boolean;
  assets_installed: boolean;
};

export type ProbeResult = ProbeAnswer | { outcome: "missing" | "failed"; error: string };

/** Empty when there is none. */
export function findSpeechHelper(
  { isPackaged, resourcesPath }: Pick<DesktopApp, "isPackaged" | "resourcesPath">,
  env: Environment,
): string {
  return helperCandidates({ isPackaged, resourcesPath }, env).find(isProgram) ?? "";
}

function helperCandidates(
  { isPackaged, resourcesPath }: Pick<DesktopApp, "isPackaged" | "resourcesPath">,
  { ZP_APPLE_SPEECH_HELPER }: Environment,
): string[] {
  if (ZP_APPLE_SPEECH_HELPER) return [ZP_APPLE_SPEECH_HELPER];
  if (isPackaged) return [join(resourcesPath, "backend/_internal/apple_speech_helper", HELPER_NAME)];
  const build = join(dirname(resourcesPath), "backend/apple_speech_helper/.build");
  return ["arm64-apple-macosx/release", "release", "debug"].map((kind) => join(build, kind, HELPER_NAME));
}

/** Never rejects, and leaves no process behind. */
export function probeSpeechEngine(helper: string, clock: Clock, env?: Environment): Promise<ProbeResult> {
  if (!helper) return Promise.resolve({ outcome: "missing", error: "Apple speech helper not found" });
  const { promise, resolve } = Promise.withResolvers<ProbeResult>();
  const child = spawn(helper, ["--locale", LOCALE], { env });
  let output = "";
  let errors = "";

  const cancelWait = clock.after(ANSWER_MS, () =>
    settle({ outcome: "failed", error: `no answer within ${ANSWER_MS} ms` }),
  );

  function settle(result: ProbeResult): void {
    cancelWait();
    resolve(result);
    if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
    child.stdin.end('{"type":"shutdown"}\n');
    const cancelKill = clock.after(SHUTDOWN_GRACE_MS, () => {
      child.kill("SIGKILL");
      // A process that the helper started could hold these open.
      child.stdout.destroy();
      child.stderr.destroy();
    });
    child.once("close", cancelKill);
  }

  child.stdin.on("error", () => {});
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-MAX_ERROR_CHARS);
  });
  child.stdout.setEncoding("utf8").on("data", (text: string) => {
    const lines = (output + text).split("\n");
    const begun = lines.pop()!;
    output = begun.length > MAX_LINE_CHARS ? "" : begun;
    const answer = lines.map(readAnswer).find(Boolean);
    if (answer) settle(answer);
  });
  child.on("error", (error) =>
    settle({ outcome: codeOf(error) === "ENOENT" ? "missing" : "failed", error: error.message }),
  );
  // This comes when all output has been read, also that of a helper which answers and exits at once.
  child.on("close", (code, signal) => {
    const last = errors.trim().split("\n").at(-1);
    const how = signal ?? `code ${code}`;
    settle({
      outcome: "failed",
      error: `helper exited before answering (${how})${last && `: ${last}`}`,
    });
  });
  return promise;
}

/** Null for any line that is not the helper's status. */
function readAnswer(line: string): ProbeAnswer | null {
  const { type, locale, ...status } = fieldsOf(parseJson(line));
  if (type !== "ready" && type !== "status") return null;
  return {
    outcome: "answered",
    available: status.available === true,
    macos_ok: status.macos_ok === true,
    locale: typeof locale === "string" ? locale : "",
    locale_supported: status.locale_supported === true,
    assets_installed: status.assets_installed === true,
  };
}
