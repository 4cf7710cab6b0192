/**
 * Sends dictation bundles, one at a time and only while nobody uses the computer. Any sign of use ends the upload, which
 * begins anew the next time.
 */
import { lstat, readdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fieldsOf, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";

const LEAST_IDLE_SECONDS = 120;
const FIRST_RETRY_MS = 30_000;
const MOST_DOUBLINGS = 8;
const MANIFEST = ".json.gz";
const UUID_V4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

/** What the service asks for, and until when. */
export interface Campaign {
  enabled: boolean;
  campaignId: string | null;
  enabledUntil: string | null;
  idleSeconds: number;
}

export interface Bundle {
  dictationId: string;
  manifestPath: string;
  audioPath: string;
  createdAt: number;
}

export interface UploaderParts {
  clock: Clock;
  log: Log;
  upload(bundle: Bundle, signal: AbortSignal): Promise<unknown>;
  /** 0 where that can't be known. */
  idleSeconds(): number;
  /** Dictation has nothing to do. */
  isPipelineIdle(): boolean;
  /** An update, a download or the quit goes first. */
  isBlocked(): boolean;
}

export type Outcome = "closed" | "gated" | "empty" | "uploaded" | "aborted" | "retry";

export type Uploader = ReturnType<typeof createUploader>;

export function campaignFrom(sent: unknown, now: number): Campaign {
  const { enabled, campaignId, enabledUntil, idleSeconds } = fieldsOf(sent);
  const end = Date.parse(textOf(enabledUntil));
  const isOn = enabled === true && typeof campaignId === "string" && campaignId !== "" && end > now;
  return {
    enabled: isOn,
    campaignId: isOn ? campaignId : null,
    enabledUntil: isOn ? new Date(end).toISOString() : null,
    idleSeconds: Math.max(LEAST_IDLE_SECONDS, numberOf(Number(idleSeconds))),
  };
}

export function createUploader(parts: UploaderParts) {
  const { clock, log } = parts;
  const retries = new Map<string, { attempts: number; nextAttemptAt: number }>();
  /** The bundles that were sent. One that can't be deleted would else be sent again every second. */
  const finished = new Set<string>();
  let campaign = campaignFrom(null, 0);
  let folder = "";
  let running: { abort: AbortController; outcome: Promise<Outcome> } | undefined;
  let isClosed = false;

  const isActive = () =>
    campaign.enabled && Date.parse(campaign.enabledUntil!) > clock.now() && folder !== "";
  const canUpload = () =>
    isActive() && !parts.isBlocked() && parts.isPipelineIdle() && parts.idleSeconds() >= campaign.idleSeconds;

  /** Ends the upload at work. False when there was none. */
  function abort(): boolean {
    running?.abort.abort();
    return running !== undefined;
  }

  async function tick(): Promise<Outcome> {
    if (isClosed) return "closed";
    if (!canUpload()) {
      abort();
      return "gated";
    }
    if (running) return running.outcome;
    const abortion = new AbortController();
    const own = { abort: abortion, outcome: sendNext(abortion.signal) };
    running = own;
    return own.outcome.finally(() => {
      if (running === own) running = undefined;
    });
  }

  async function sendNext(signal: AbortSignal): Promise<Outcome> {
    const bundle = (await bundlesIn(folder)).find(
      ({ dictationId: id }) => !finished.has(id) && (retries.get(id)?.nextAttemptAt ?? 0) <= clock.steady(),
    );
    if (!bundle) return "empty";
    const { dictationId, audioPath, manifestPath } = bundle;
    try {
      signal.throwIfAborted();
      await parts.upload(bundle, signal);
    } catch (error) {
      if (signal.aborted) return "aborted";
      const attempts = Math.min((retries.get(dictationId)?.attempts ?? 0) + 1, 20);
      const wait = FIRST_RETRY_MS * 2 ** Math.min(attempts - 1, MOST_DOUBLINGS);
      retries.set(dictationId, { attempts, nextAttemptAt: clock.steady() + wait });
      log(`[tamsel] diagnostic upload retry ${dictationId}: ${messageOf(error)}`);
      return "retry";
    }
    finished.add(dictationId);
    retries.delete(dictationId);
    for (const path of [audioPath, manifestPath]) await rm(path, { force: true }).catch(() => {});
    log(`[tamsel] diagnostic upload completed: ${dictationId}`);
    return "uploaded";
  }

  return {
    isActive,
    abort,
    tick,
    /** Another folder means another account, which was not asked to take part. So the campaign ends. */
    setFolder(next: string): void {
      const path = next && resolve(next);
      if (path === folder) return;
      abort();
      campaign = campaignFrom(null, 0);
      folder = path;
      retries.clear();
    },
    setCampaign(sent: unknown): Campaign {
      campaign = campaignFrom(sent, clock.now());
      if (!campaign.enabled) abort();
      return { ...campaign };
    },
    close(): void {
      isClosed = true;
      abort();
    },
  };
}

/** The folder's bundles, the oldest first. A bundle counts only when both of its files are there. */
async function bundlesIn(folder: string): Promise<Bundle[]> {
  const found: Bundle[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const dictationId = name.slice(0, -MANIFEST.length).toLowerCase();
    if (!name.endsWith(MANIFEST) || !UUID_V4.test(dictationId)) continue;
    const manifestPath = join(folder, dictationId + MANIFEST);
    const audioPath = join(folder, `${dictationId}.flac`);
    // A link could lead to any file of the user's.
    const files = await Promise.all([manifestPath, audioPath].map((path) => lstat(path).catch(() => null)));
    if (!files.every((file) => file?.isFile())) continue;
    const createdAt = Math.min(...files.map((file) => file!.mtimeMs));
    found.push({ dictationId, manifestPath, audioPath, createdAt });
  }
  return found.sort((one, other) => one.createdAt - other.createdAt);
}
