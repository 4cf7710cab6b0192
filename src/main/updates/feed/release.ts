/** A release as the feed names it, and the proof that it is the publisher's. */
import { createPublicKey, verify } from "node:crypto";
import type { UpdateInfo } from "../../../common/contract/records/app.ts";
import { fieldsOf, listOf, textOf } from "../../../common/rules/loose-json.ts";
import { attempt } from "../../base/thrown.ts";

/** What a check found when the feed could be read; it need not be newer than the running version. */
export type Release = Extract<UpdateInfo, { dmg: string }>;

/** Only digits and dots, since a version also becomes part of a file name. */
const VERSION = /^\d{1,9}\.\d{1,9}\.\d{1,9}$/;

/** The publisher's Ed25519 key, as a PEM block or as the one line between its markers. */
function readPublicKey(text: string) {
  const line = text.replaceAll(/-----[A-Z ]+-----|\s/g, "");
  return createPublicKey({ key: Buffer.from(line, "base64"), format: "der", type: "spki" });
}

/** Above 0 when `a` is the later release. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [a, b].map((version) => version.split(".").map(Number)) as [number[], number[]];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** All three are signed as one text, so that neither the address nor the hash can be swapped under a good signature. */
export function manifestMessage(version: string, dmg: string, sha256: string): string {
  return `${version}\n${dmg}\n${sha256.toLowerCase()}`;
}

export function updateInfoFromManifest(sent: unknown, current: string, publicKey: string): UpdateInfo {
  const { version, dmg, sha256, sig, notes } = fieldsOf(sent);
  if (typeof version !== "string" || !VERSION.test(version) || typeof dmg !== "string")
    return { available: false };
  const hash = textOf(sha256).toLowerCase();
  if (!isSigned(manifestMessage(version, dmg, hash), textOf(sig), publicKey))
    return { available: false, error: "unsigned or invalid update signature" };
  return {
    available: compareVersions(version, current) > 0,
    current,
    version,
    dmg,
    sha256: hash,
    notes: listOf(notes).map(textOf),
  };
}

/** Whether the key has signed the message. False for a key that can't be read. */
function isSigned(message: string, signature: string, publicKey: string): boolean {
  const signed = Buffer.from(signature, "base64");
  return attempt(() => verify(null, Buffer.from(message), readPublicKey(publicKey), signed)) ?? false;
}

/** The later of those that are newer than the running version. Between equal ones, the first. */
export function newestUpdateInfo(...found: (UpdateInfo | null)[]): Release | null {
  let newest: Release | null = null;
  for (const one of found) {
    if (!one?.available) continue;
    if (!newest || compareVersions(one.version, newest.version) > 0) newest = one;
  }
  return newest;
}
