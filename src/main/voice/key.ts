/** The user's OpenAI key. It never leaves the main process: a page learns its last four characters. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { cleanKey, NOT_A_KEY } from "../../common/rules/voice/voice-choices.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import { readJsonFile } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";

export interface KeyStore {
  /** The key's last four characters, by which the user knows it, or empty. Doesn't open the secret store. */
  ending(): string;
  /** Empty when there is none, or while the system's secret store is locked. */
  read(): string;
  /** Throws a sentence for a text that is no key, and when it can't be kept. */
  save(text: unknown): void;
  clear(): void;
}

export interface KeyParts {
  folder: string;
  secrets: SecretStore;
  report: ReportError;
}

export function openKeyStore({ folder, secrets, report }: KeyParts): KeyStore {
  const path = join(folder, "voice-agent-key.json");
  const file = openStoreFile({ file: path, field: "openai", report });
  /** Where earlier versions kept the key, unencrypted. */
  const older = join(folder, "voice-agent.json");

  function save(text: unknown): void {
    const key = cleanKey(text);
    if (!key) throw new PlainError(NOT_A_KEY);
    if (!file.write({ encrypted: secrets.encrypt(key), ending: key.slice(-4) }))
      throw new PlainError("The key could not be saved.");
    rmSync(older, { force: true });
  }

  function takeOlder(): string {
    const found = readJsonFile(older);
    const key = found.state === "read" ? cleanKey(fieldsOf(found.value).apiKey) : "";
    try {
      if (key) save(key);
    } catch (error) {
      report("voice", error);
    }
    return key;
  }

  return {
    ending: () => textOf(file.read().ending) || takeOlder().slice(-4),
    read() {
      const encrypted = textOf(file.read().encrypted);
      return encrypted ? cleanKey(secrets.decrypt(encrypted)) : takeOlder();
    },
    save,
    clear() {
      rmSync(path, { force: true });
      rmSync(older, { force: true });
    },
  };
}
