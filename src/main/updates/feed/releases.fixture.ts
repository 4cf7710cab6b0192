/** A publisher with a key, and what it signs. */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { manifestMessage } from "./release.ts";

export const sha256 = (content: string | Buffer): string =>
  createHash("sha256").update(content).digest("hex");

export function createPublisher() {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  return {
    key: publicKey.export({ type: "spki", format: "pem" }).toString(),
    manifest(version: string, dmg = "https://host/app.dmg", hash = sha256(version)) {
      const sig = sign(null, Buffer.from(manifestMessage(version, dmg, hash)), privateKey).toString("base64");
      return { version, dmg, sha256: hash, sig, notes: [`New in ${version}`] };
    },
  };
}
