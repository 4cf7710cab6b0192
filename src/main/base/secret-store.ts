/**
 * Encrypts the short secrets the app keeps in its files, under one random key made on this computer. The system's
 * own secret store holds that key; where there is none, a file that only its owner can read does.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { textOf } from "../../common/rules/loose-json.ts";
import { type Clock, systemClock } from "./clock.ts";
import type { ReportError } from "./reporting.ts";
import { openStoreFile } from "./store-file.ts";
import type { Vault } from "./system-vault.ts";
import { setAside } from "./whole-file.ts";

export type Protection = "system" | "key-file";

/** The first call that needs the key fetches it, and blocks while the system's tool runs. */
export interface SecretStore {
  /** Returns base64 text. Throws when no key can be had, as while the system's store is locked. */
  encrypt(text: string): string;
  /** Null for a text that was changed, made under another key, or whose key can't be had now. */
  decrypt(encrypted: string): string | null;
  /** What holds the key. Asking makes one when there is none yet. */
  protection(): Protection;
}

export interface SecretStoreParts {
  /** The app's data folder. */
  folder: string;
  vault: Vault;
  report: ReportError;
  clock?: Clock;
}

/** One of the two is set, or none before the first secret. */
interface KeyRecord {
  ticket?: string;
  key?: string;
}

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** A locked store may ask the user each time it is tried, and a run reads many secrets in a row. */
const READ_AGAIN_AFTER_MS = 60_000;
/**
 * The pause before a write tries again is shorter: an import writes many secrets in a row, but a user who has just
 * unlocked the store must not have to wait.
 */
const WRITE_AGAIN_AFTER_MS = 2_000;
const LOCKED = "The system's secret store is locked or missing.";

export function createSecretStore({
  folder,
  vault,
  report,
  clock = systemClock,
}: SecretStoreParts): SecretStore {
  const keyPath = join(folder, "secret-key.json");
  const file = openStoreFile({ file: keyPath, field: "secretKey", report });
  let record: KeyRecord | undefined;
  let key: Buffer | null = null;
  let refusedAt = -Infinity;

  const wasRefusedWithin = (ms: number) => !key && clock.now() - refusedAt < ms;

  function readRecord(): KeyRecord {
    if (!record) {
      const read = file.read();
      record = { ticket: textOf(read.ticket), key: textOf(read.key) };
    }
    return record;
  }

  function fromVault(ticket: string): Buffer | null {
    try {
      return keyFrom(vault.get(ticket));
    } catch {
      return null;
    }
  }

  /** Empty unless the vault took the key and gives it back. */
  function intoVault(made: Buffer): string {
    try {
      const ticket = vault.put(made.toString("hex"));
      return fromVault(ticket)?.equals(made) ? ticket : "";
    } catch {
      return "";
    }
  }

  function fetchKey(): Buffer | null {
    const { ticket, key: written = "" } = readRecord();
    key ??= ticket ? fromVault(ticket) : keyFrom(written);
    if (!key && ticket) refusedAt = clock.now();
    return key;
  }

  function makeKey(): Buffer {
    const made = randomBytes(KEY_BYTES);
    const ticket = intoVault(made);
    if (readRecord().ticket) {
      // The earlier key is given up only once a vault that works turns out not to have it.
      if (!ticket) {
        refusedAt = clock.now();
        throw new Error(LOCKED);
      }
      const earlier = fetchKey();
      if (earlier) return earlier;
    }
    if (existsSync(keyPath)) {
      report("secret-store", new Error(`The key for secrets is lost; its file is now ${setAside(keyPath)}.`));
    }

    const fresh = ticket ? { ticket } : { key: made.toString("hex") };
    if (!file.write(fresh)) throw new Error("The key for secrets could not be saved.");
    record = fresh;
    key = made;
    return made;
  }

  return {
    encrypt(text) {
      if (wasRefusedWithin(WRITE_AGAIN_AFTER_MS)) throw new Error(LOCKED);
      return seal(text, fetchKey() ?? makeKey());
    },

    decrypt(encrypted) {
      if (!wasRefusedWithin(READ_AGAIN_AFTER_MS)) fetchKey();
      return key && unseal(encrypted, key);
    },

    protection() {
      if (!readRecord().ticket && !fetchKey()) {
        try {
          makeKey();
        } catch (error) {
          report("secret-store", error);
        }
      }
      return readRecord().ticket ? "system" : "key-file";
    },
  };
}

function keyFrom(hex: string): Buffer | null {
  const key = Buffer.from(hex, "hex");
  return key.length === KEY_BYTES ? key : null;
}

function seal(text: string, key: Buffer): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce);
  return Buffer.concat([nonce, cipher.update(text, "utf8"), cipher.final(), cipher.getAuthTag()]).toString(
    "base64",
  );
}

function unseal(encrypted: string, key: Buffer): string | null {
  const bytes = Buffer.from(encrypted, "base64");
  try {
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
    return Buffer.concat([
      decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES)),
      decipher.final(),
    ]).toString();
  } catch {
    return null;
  }
}
