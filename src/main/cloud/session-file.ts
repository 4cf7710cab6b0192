/** `session.json`: for its owner only, with the two tokens encrypted where a key can be had. None of these throws. */
import { chmodSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AccountUser } from "../../common/contract/records/app.ts";
import { fieldsOf, isFields, numberOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { readJsonFile, writeWhole } from "../base/files/whole-file.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";
import { attempt } from "../base/thrown.ts";

export interface AuthSession {
  /** Empty while the secret store is locked. */
  readonly accessToken: string;
  /** Empty when the cloud gave none: the session then ends with its access token. */
  readonly refreshToken: string;
  readonly user: AccountUser | null;
  readonly expires_at: number;
}

export interface SessionFile {
  /** While the secret store is locked it has no tokens; the file stays, for a later try. */
  load(): AuthSession | null;
  /** Returns whether it is on disk. */
  persist(session: AuthSession): boolean;
  clear(): void;
  /** Waits for a secret store that is slow, or asks its user. */
  unlock(): Promise<unknown>;
}

export interface SessionFileParts {
  dataDir: string;
  secrets: Pick<SecretStore, "encrypt" | "decrypt" | "isLocked" | "unlockQuietly">;
  log: Log;
}

export function openSessionFile({ dataDir, secrets, log }: SessionFileParts): SessionFile {
  const file = join(dataDir, "session.json");
  const removeLegacyFile = () => attempt(() => rmSync(join(dataDir, "session.bin")));

  return {
    load() {
      const found = readJsonFile(file);
      if (found.state !== "read") return null;
      // Earlier versions wrote the tokens as they are, and kept whatever rights the file had.
      attempt(() => chmodSync(file, 0o600));
      const record = fieldsOf(found.value);
      const { tokens } = record;
      const text = typeof tokens === "string" ? secrets.decrypt(tokens) : "";
      const plain = typeof tokens === "string" ? fieldsOf(parseJson(text ?? "")) : record;
      const isLocked = typeof tokens === "string" && text === null && secrets.isLocked();
      if (!plain.accessToken && !isLocked) return null;
      return {
        accessToken: textOf(plain.accessToken),
        refreshToken: textOf(plain.refreshToken),
        user: userFrom(record.user),
        expires_at: numberOf(record.expires_at),
      };
    },

    persist({ accessToken, refreshToken, ...rest }) {
      try {
        const tokens = { accessToken, refreshToken };
        // While the store is locked, the tokens are saved as they are: without them the next start would know
        // nobody. The file's rights protect them until the next renewal encrypts them.
        const stored = secrets.isLocked() ? tokens : { tokens: secrets.encrypt(JSON.stringify(tokens)) };
        writeWhole(file, JSON.stringify({ ...rest, ...stored }), { ownerOnly: true });
        removeLegacyFile();
        return true;
      } catch (error) {
        log(`[auth] persist failed: ${messageOf(error)}`);
        return false;
      }
    },

    unlock: secrets.unlockQuietly,

    clear() {
      // The file is emptied first, since its folder may refuse the removal. An empty record signs nobody in.
      attempt(() => writeFileSync(file, "{}", { mode: 0o600 }));
      attempt(() => rmSync(file));
      removeLegacyFile();
    },
  };
}

/** Keeps whatever else the cloud says of the user. */
export function userFrom(sent: unknown): AccountUser | null {
  return isFields(sent) ? { ...sent, sub: textOf(sent.sub), email: textOf(sent.email) } : null;
}
