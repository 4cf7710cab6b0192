/** How far each unfinished deletion of an account has got. A receipt is there to outlast a crash, so it is flushed. */
import { createHash } from "node:crypto";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { codeOf, readJsonFile, setAside, writeWhole } from "../base/files/whole-file.ts";
import type { Log } from "../base/reporting.ts";

export interface DeletionReceipt {
  userId: string;
  /** The account is gone from the cloud, and only this computer's data is left. */
  cloudDeleted: boolean;
  /** The request may have reached the cloud. */
  cloudAsked: boolean;
  /** The user was told that it failed, so it goes on only when they ask again. */
  failed: boolean;
}

/** All of these throw what the disk answers. */
export interface DeletionReceipts {
  all(): DeletionReceipt[];
  of(userId: string): DeletionReceipt | undefined;
  /** Makes the receipt when there is none. */
  note(userId: string, changes: Partial<DeletionReceipt>): void;
  remove(userId: string): void;
}

const FIRST = "account-deletion.json";
const NAME = /^account-deletion(-[\da-f]+)?\.json$/;

export function openDeletionReceipts(dataDir: string, log: Log): DeletionReceipts {
  function read(): { name: string; receipt: DeletionReceipt }[] {
    return namesIn(dataDir).flatMap((name) => {
      const found = readJsonFile(join(dataDir, name));
      if (found.state === "missing") return [];
      if (found.state === "damaged" && codeOf(found.error)) throw found.error;
      const { userId, cloudDeleted, cloudAsked, failed } = fieldsOf(found.state === "read" && found.value);
      if (typeof userId !== "string" || !userId) {
        log(`[account] a deletion receipt names nobody and is kept as ${setAside(join(dataDir, name))}`);
        return [];
      }
      // Earlier versions wrote only the first two fields, and left it to the user to ask again.
      const receipt = {
        userId,
        cloudDeleted: cloudDeleted === true,
        cloudAsked: cloudAsked !== false,
        failed: failed !== false,
      };
      return { name, receipt };
    });
  }

  const entryOf = (userId: string) => read().find(({ receipt }) => receipt.userId === userId);

  return {
    all: () => read().map(({ receipt }) => receipt),
    of: (userId) => entryOf(userId)?.receipt,
    note(userId, changes) {
      const own = `account-deletion-${createHash("sha256").update(userId).digest("hex").slice(0, 32)}.json`;
      const { name, receipt } = entryOf(userId) ?? {
        name: namesIn(dataDir).includes(FIRST) ? own : FIRST,
        receipt: { userId, cloudDeleted: false, cloudAsked: false, failed: false },
      };
      writeWhole(join(dataDir, name), JSON.stringify({ ...receipt, ...changes }), {
        ownerOnly: true,
        flush: true,
      });
    },
    remove(userId) {
      const entry = entryOf(userId);
      if (entry) rmSync(join(dataDir, entry.name));
    },
  };
}

function namesIn(dataDir: string): string[] {
  try {
    return readdirSync(dataDir).filter((name) => NAME.test(name));
  } catch (error) {
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  }
}
