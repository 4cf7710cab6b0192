import { createHash } from "node:crypto";
import { lstat, readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { type Fields, fieldsOf, isFields, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { type Cloud, fileSha256, HttpError, putPresigned, putPresignedFile } from "../cloud/index.ts";
import type { Bundle } from "./uploader.ts";

const TIMEOUT_MS = 15_000;
const MOST_MANIFEST_BYTES = 16 * 1024 * 1024;

/** Resolves also when the service had the bundle already. Rejects when it did not arrive. */
export async function uploadBundle(
  { auth, cloudFetch, deviceId }: Pick<Cloud, "auth" | "cloudFetch"> & { deviceId(): string },
  bundle: Bundle,
  signal: AbortSignal,
): Promise<void> {
  const { dictationId, audioPath, manifestPath } = bundle;
  const session = await auth.getValidSession();
  if (!session) throw new HttpError("not signed in", 401);
  const [audio, packed, audioSha256] = await Promise.all([
    lstat(audioPath),
    readFile(manifestPath, { signal }),
    fileSha256(audioPath, signal),
  ]);
  if (!audio.isFile()) throw new Error("diagnostic bundle files are missing");
  const { capturedAt } = await readManifest(packed, dictationId);
  const manifestSha256 = createHash("sha256").update(packed).digest("base64");
  const sizes = { audioBytes: audio.size, manifestBytes: packed.length, audioSha256, manifestSha256 };
  const call = { token: session.accessToken, signal, timeoutMs: TIMEOUT_MS };

  const answer = await cloudFetch("POST", "/me/diagnostics/init", {
    ...call,
    body: {
      dictationId,
      deviceId: deviceId(),
      capturedAt: new Date(textOf(capturedAt)).toISOString(),
      ...sizes,
    },
  });
  if (answer.alreadyCompleted === true) return;
  const [audioUrl, manifestUrl] = [textOf(answer.audioUploadUrl), textOf(answer.manifestUploadUrl)];
  if (!audioUrl || !manifestUrl) throw new Error("diagnostic upload URLs are missing");
  await putPresignedFile(
    audioUrl,
    { path: audioPath, bytes: audio.size },
    { headers: { "content-type": "audio/flac", "x-amz-checksum-sha256": audioSha256 }, signal },
  );
  const json = { "content-type": "application/json", "content-encoding": "gzip" };
  await putPresigned(manifestUrl, packed, {
    headers: { ...json, "x-amz-checksum-sha256": manifestSha256 },
    signal,
  });
  await cloudFetch("POST", `/me/diagnostics/${dictationId}/complete`, { ...call, body: sizes });
}

async function readManifest(packed: Buffer, dictationId: string): Promise<Fields> {
  const text = await promisify(gunzip)(packed, { maxOutputLength: MOST_MANIFEST_BYTES }).catch(() => null);
  const manifest = text && parseJson(text.toString());
  if (!manifest) throw new Error("diagnostic manifest is invalid");
  if (!isFields(manifest) || manifest.schemaVersion !== 1)
    throw new Error("diagnostic manifest schema is unsupported");
  if (textOf(manifest.dictationId).toLowerCase() !== dictationId)
    throw new Error("diagnostic manifest identifier mismatch");
  if (Number.isNaN(Date.parse(textOf(manifest.capturedAt))))
    throw new Error("diagnostic manifest timestamp is invalid");
  return fieldsOf(manifest);
}
