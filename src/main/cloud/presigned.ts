/** Uploads to storage. The address carries its own signature, so neither the API key nor a token goes there. */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { abortError, type Exchange, exchange, HttpError } from "./exchange.ts";

const IDLE = { ms: 120_000, text: "upload timeout" };

export interface UploadOptions {
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

export function putPresigned(url: string, data: Uint8Array, options: UploadOptions = {}): Promise<void> {
  return put(url, data, data.byteLength, options);
}

/** For what may be large: the file is streamed. `bytes` is the length the address was signed for. */
export function putPresignedFile(
  url: string,
  file: { path: string; bytes: number },
  options: UploadOptions = {},
): Promise<void> {
  return put(url, () => createReadStream(file.path), file.bytes, options);
}

/** In base64, as storage wants a checksum. */
export async function fileSha256(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash("sha256");
  try {
    signal?.throwIfAborted();
    for await (const chunk of createReadStream(path, { signal })) hash.update(chunk);
  } catch (error) {
    throw signal?.aborted ? abortError() : error;
  }
  return hash.digest("base64");
}

async function put(
  url: string,
  body: Exchange["body"],
  bytes: number,
  options: UploadOptions,
): Promise<void> {
  const headers = { ...options.headers, "content-length": bytes };
  const { ok, status } = await exchange(url, {
    method: "PUT",
    headers,
    body,
    idle: IDLE,
    signal: options.signal,
  });
  if (!ok) throw new HttpError(`upload HTTP ${status}`, status);
}
