/** Sends the logs to the support team. It never rejects. */
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import type { CloudAnswer } from "../../common/contract/records/app.ts";
import { logFolders } from "../base/files/log-tail.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { statusOf } from "../cloud/index.ts";
import { buildLogBundle } from "./log-bundle.ts";
import { ask, remainingIn, type SupportCloud, upload } from "./support-calls.ts";

/** The largest packed bundle that the cloud takes. */
const SEND_LOGS_MAX_BYTES = 8 * 1024 * 1024;
/** The cloud reads the bundle and talks to its mail provider before it answers. */
const MAIL_MS = 30_000;
const SYSTEMS = { darwin: "macOS", win32: "Windows", linux: "Linux" };

type Sent = CloudAnswer<{ remainingToday: number | null; files: number; bytes: number }>;

export async function sendLogs(host: Host, cloud: SupportCloud): Promise<Sent> {
  const { app } = host.desktop;
  const about = {
    appVersion: app.version,
    osVersion: app.osVersion(),
    architecture: process.arch,
    releaseEnvironment: cloud.config.env,
  };
  const facts = {
    Created: new Date(host.clock.now()).toISOString(),
    "App version": about.appVersion,
    Release: about.releaseEnvironment,
    [SYSTEMS[host.os]]: about.osVersion,
    Architecture: about.architecture,
    Browser: app.shellVersion(),
  };
  const failed = (step: string) => (error: unknown) =>
    void host.errors.reportError(`support.send-logs.${step}`, error, {}, "warning");

  const bundle = await buildLogBundle({
    logFolders: logFolders(host),
    places: { home: host.home, app: app.resourcesPath },
    facts,
  }).catch(failed("build"));
  if (!bundle) return { ok: false, error: "Could not read the log files." };
  if (bundle.files === 0) return { ok: false, error: "No log files found on this Mac." };
  const packed = await promisify(gzip)(bundle.text, { level: 9 }).catch(failed("gzip"));
  if (!packed) return { ok: false, error: "Could not pack the log files." };
  if (packed.length > SEND_LOGS_MAX_BYTES)
    return { ok: false, error: "The log files are too large to send. Restart Tamsel and try again." };

  try {
    const key = await upload(cloud, "/support/logs/attachment", packed, "application/gzip");
    const answer = await ask(cloud, "/support/logs", { key, ...about }, MAIL_MS);
    const sizes = { files: bundle.files, bytes: packed.length };
    host.analytics.track("support_logs_sent", sizes);
    return { ok: true, remainingToday: remainingIn(answer), ...sizes };
  } catch (error) {
    const status = statusOf(error);
    host.log(`[send-logs] failed: HTTP ${status} ${messageOf(error)}`);
    return { ok: false, status, error: whyNotSent(status, messageOf(error)) };
  }
}

function whyNotSent(status: number, said: string): string {
  if (status === 401) return "Sign in to send logs.";
  // The cloud has its own sentences for the daily limit and for its mail.
  if (status === 429 || status === 502) return said.startsWith("HTTP ") ? "Could not send the logs." : said;
  return status >= 400
    ? "Could not send the logs. Please try again."
    : "Could not reach Tamsel. Check your connection and try again.";
}
