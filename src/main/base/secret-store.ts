/**
 * Encrypts the short secrets the app keeps in its files, under one random key made on this computer. The system's
 * own secret store holds that key; where there is none, a file that only its owner can read does.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { type Clock, systemClock } from "./clock.ts";
import { openStoreFile } from "./files/store-file.ts";
import { setAside } from "./files/whole-file.ts";
import type { ReportError } from "./reporting.ts";
import type { Vault } from "./system-vault.ts";

/** Only `unlock` and `unlockQuietly` wait for the system's store, which may ask the user for a password. */
export interface SecretStore {
  /**
   * Has the key at hand, and makes one when there is none yet. False while the system's store is locked, which is then
   * left alone for a moment.
   */
  unlock(): Promise<boolean>;
  /** The same for what nobody has just asked for: a store that has refused is left alone for a minute. */
  unlockQuietly(): Promise<boolean>;
  isLocked(): boolean;
  /** Returns base64 text. Throws without the key. */
  encrypt(text: string): string;
  /** Null without the key, and for a text that was changed or made under another. */
  decrypt(encrypted: string): string | null;
  /** Fires when the key can't be had, and not again before it was there. */
  readonly onRefused: Listen<[]>;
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
/**
 * How long a store that has refused is left alone. It may ask the user each time, and the app reads many
 * secrets in a row. But a user who has just unlocked the store, and now saves something, must not have to
 * wait.
 */
const READ_AGAIN_AFTER_MS = 60_000;
const ASK_AGAIN_AFTER_MS = 2_000;
const LOCKED = "The system's secret store is locked or missing.";

export function createSecretStore({
  folder,
  vault,
  report,
  clock = systemClock,
}: SecretStoreParts): SecretStore {
  const keyPath = join(folder, "secret-key.json");
  const file = openStoreFile({ file: keyPath, field: "secretKey", report });
  const refused = new Signal();
  let record: KeyRecord | undefined;
  let key: Buffer | null = null;
  let asking: Promise<boolean> | undefined;
  let refusedAt = -Infinity;

  function readRecord(): KeyRecord {
    if (record) return record;
    const read = file.read();
    const found = { ticket: textOf(read.ticket), key: textOf(read.key) };
    if (!file.isRefused()) record = found;
    return found;
  }

  /** The key, if it is there without asking the system's store: it was read before, or lies in the file. */
  const held = () => (key ??= keyFrom(readRecord().key ?? ""));

  const fromVault = (ticket: string) => vault.get(ticket).then(keyFrom, () => null);

  /** Empty unless the vault took the key and gives it back. */
  async function intoVault(made: Buffer): Promise<string> {
    const ticket = await vault.put(made.toString("hex")).catch(() => "");
    return (await fromVault(ticket))?.equals(made) ? ticket : "";
  }

  async function fetchKey(): Promise<Buffer | null> {
    const { ticket } = readRecord();
    if (file.isRefused()) return null;
    const stored = ticket && (await fromVault(ticket));
    if (stored) return stored;

    const made = randomBytes(KEY_BYTES);
    const newTicket = await intoVault(made);
    // The earlier key is given up only once a vault that works turns out not to have it.
    if (ticket && !newTicket) return null;
    const earlier = ticket && (await fromVault(ticket));
    if (earlier) return earlier;
    if (existsSync(keyPath))
      report("secret-store", new Error(`The key for secrets is lost; its file is now ${setAside(keyPath)}.`));

    const fresh = newTicket ? { ticket: newTicket } : { key: made.toString("hex") };
    if (!file.write(fresh)) return null;
    record = fresh;
    return made;
  }

  async function ask(): Promise<boolean> {
    const wasRefused = refusedAt > -Infinity;
    key = await fetchKey().catch((error) => {
      report("secret-store", error);
      return null;
    });
    asking = undefined;
    refusedAt = key ? -Infinity : clock.steady();
    if (!key && !wasRefused) refused.emit();
    return key !== null;
  }

  function unlock(againAfterMs: number): Promise<boolean> {
    if (held()) return Promise.resolve(true);
    if (clock.steady() - refusedAt < againAfterMs) return Promise.resolve(false);
    asking ??= ask();
    return asking;
  }

  return {
    unlock: () => unlock(ASK_AGAIN_AFTER_MS),
    unlockQuietly: () => unlock(READ_AGAIN_AFTER_MS),
    isLocked: () => !held(),

    encrypt(text) {
      const ready = held();
      if (!ready) throw new Error(LOCKED);
      return seal(text, ready);
    },

    decrypt(encrypted) {
      const ready = held();
      if (!ready) void unlock(READ_AGAIN_AFTER_MS);
      return ready && unseal(encrypted, ready);
    },

    onRefused: refused.listen,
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
