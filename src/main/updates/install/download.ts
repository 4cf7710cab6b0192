/**
 * Brings a release's disk image to the disk. What has arrived outlasts a cut connection and a quit, and the next
 * attempt goes on from there, but only with the bytes of the very same file. The signed hash has the last word.
 */
import { createHash } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { type Clock, sleep } from "../../base/clock.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import type { Release } from "../feed/release.ts";

const DOWNLOAD_ATTEMPTS = 4;
const RETRY_BACKOFF_MS = [1000, 3000, 7000];
const IDLE_MS = 120_000;

export interface DownloadParts {
  clock: Clock;
  folder: string;
  /** In bytes, with what came in earlier attempts and earlier runs. `total` is 0 while it is unknown. */
  onProgress(received: number, total: number): void;
  idleMs?: number;
  /** The pause between attempts, in place of growing ones. */
  retryMs?: number | undefined;
}

/** What the bytes on disk belong to. */
interface ResumeRecord {
  url: string;
  sha256: string;
  etag: string;
  total: number;
}

/** The download gave the wrong file, so trying again can't help. */
export class WrongFile extends Error {}

/** Answers the path of the image, whose hash is the signed one. Rejects with the last failure. */
export async function downloadDmg(release: Release, parts: DownloadParts): Promise<string> {
  const { clock, folder, onProgress, retryMs } = parts;
  const name = `quenbar-v${release.version}.dmg`;
  await mkdir(folder, { recursive: true });
  await removeStaleDownloads(folder, name);

  let failure: unknown;
  for (let attempt = 0; attempt < DOWNLOAD_ATTEMPTS; attempt++) {
    if (attempt > 0) await sleep(clock, retryMs ?? RETRY_BACKOFF_MS[attempt - 1]!);
    try {
      const received = await fillAndVerify(release, join(folder, name), parts);
      onProgress(received, received);
      return join(folder, name);
    } catch (error) {
      if (error instanceof WrongFile) throw error;
      failure = error;
    }
  }
  throw failure;
}

async function fillAndVerify(release: Release, image: string, parts: DownloadParts): Promise<number> {
  const part = `${image}.part`;
  const record = `${image}.json`;
  const known = readResumeState(record);
  const before = await sizeOf(part);
  // All bytes may have come before the app was closed, and a range past the end would be refused.
  const isWhole = known !== null && before === known.total && canResume(known, release, before);
  const total = isWhole ? known.total : await downloadAttempt(release, { part, record, ...parts });

  const received = await sizeOf(part);
  if (received < total) throw new Error(`incomplete download (${received} of ${total} bytes)`);
  await verifyImage(part, release).catch(async (error) => {
    if (error instanceof WrongFile) await forget(part, record);
    throw error;
  });
  await rename(part, image);
  await rm(record, { force: true });
  return received;
}

/** Whether the bytes on disk are part of this very file. Another host's, or a new one, starts over. */
function canResume(known: ResumeRecord | null, { dmg, sha256 }: Release, bytes: number): boolean {
  if (!known || bytes === 0 || known.url !== dmg || known.sha256 !== sha256) return false;
  return known.total === 0 || bytes <= known.total;
}

/** One request. Whatever of its answer has arrived is on disk when it fails. Answers the image's whole size, or 0. */
async function downloadAttempt(
  release: Release,
  { part, record, onProgress, idleMs = IDLE_MS }: DownloadParts & { part: string; record: string },
): Promise<number> {
  const stored = await sizeOf(part);
  const known = readResumeState(record);
  const resumed = canResume(known, release, stored) ? known : null;
  const { response, failed } = await get(release.dmg, idleMs, {
    ...(resumed && { range: `bytes=${stored}-` }),
    ...(resumed?.etag && { "if-range": resumed.etag }),
  });

  const { statusCode: status = 0, headers } = response;
  if (status !== 200 && status !== 206) {
    response.resume();
    if (status !== 416) throw new Error(`HTTP ${status}`);
    await forget(part, record);
    throw new Error("HTTP 416 (stale partial discarded)");
  }

  // A whole answer to a request for the rest means that the file has changed: it starts over.
  const start = status === 206 && resumed ? stored : 0;
  const length = Number(headers["content-length"]) || 0;
  const total = Number(/\/(\d+)\s*$/.exec(headers["content-range"] ?? "")?.[1] ?? (length && start + length));
  const etag = headers.etag ?? resumed?.etag ?? "";
  try {
    writeWhole(record, JSON.stringify({ url: release.dmg, sha256: release.sha256, etag, total }));
  } catch {
    // The next attempt then starts over.
    await rm(record, { force: true });
  }

  let received = start;
  response.on("data", (chunk: Buffer) => {
    received += chunk.length;
    onProgress(received, total);
  });
  await save(response, part, start > 0 ? "a" : "w");
  if (!response.complete) throw failed() ?? new Error("connection closed early");
  return total;
}

interface Answer {
  response: IncomingMessage;
  /** Why the connection failed after the answer had begun, if it did. */
  failed(): Error | undefined;
}

function get(url: string, idleMs: number, headers: Record<string, string>): Promise<Answer> {
  const { get } = url.startsWith("https:")
    ? process.getBuiltinModule("node:https")
    : process.getBuiltinModule("node:http");
  return new Promise((resolve, reject) => {
    let failure: Error | undefined;
    const request = get(url, { headers, timeout: idleMs, agent: false }, (response) =>
      resolve({ response, failed: () => failure }),
    );
    request.on("timeout", () => request.destroy(new Error("download timeout")));
    request.on("error", (error) => {
      failure ??= error;
      reject(error);
    });
  });
}

/** A cut connection ends the file too: its last bytes are those that the next attempt goes on from. */
function save(response: IncomingMessage, file: string, flags: "a" | "w"): Promise<void> {
  return new Promise((resolve, reject) => {
    const stream = createWriteStream(file, { flags });
    stream.on("error", (error) => {
      response.destroy();
      reject(error);
    });
    stream.on("finish", resolve);
    response.on("error", () => {});
    response.on("close", () => stream.end());
    response.pipe(stream);
  });
}

/** Rejects unless the file is the one that the publisher signed. */
export async function verifyImage(file: string, { sha256 }: Release): Promise<void> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(file), hash);
  if (hash.digest("hex") !== sha256) throw new WrongFile("checksum mismatch");
}

/** An image takes hundreds of megabytes, and only the newest is of use. */
async function removeStaleDownloads(folder: string, keep: string): Promise<void> {
  const entries = await readdir(folder).catch(() => []);
  const stale = entries.filter(
    (name) => /\.dmg(\.part|\.json)?$/.test(name) && name.replace(/\.(part|json)$/, "") !== keep,
  );
  await forget(...stale.map((name) => join(folder, name)));
}

function readResumeState(file: string): ResumeRecord | null {
  const found = readJsonFile(file);
  if (found.state !== "read") return null;
  const { url, sha256, etag, total } = fieldsOf(found.value);
  return { url: textOf(url), sha256: textOf(sha256), etag: textOf(etag), total: numberOf(total) };
}

const sizeOf = (file: string): Promise<number> =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  );

async function forget(...files: string[]): Promise<void> {
  for (const file of files) await rm(file, { force: true, recursive: true }).catch(() => {});
}
