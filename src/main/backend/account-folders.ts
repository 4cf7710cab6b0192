/** Each account, and the signed-out state, has a folder of its own for the backend program's data. */
import { createHash } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AccountUser } from "../../common/contract/records/app.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";

const SIGNED_OUT = "signed-out";

type User = Partial<Pick<AccountUser, "sub" | "email">> | null;

export function accountKeyFor(user: User): string {
  const name = (user?.sub || user?.email || "").trim().toLowerCase();
  if (!name || name === SIGNED_OUT) return SIGNED_OUT;
  return `u-${createHash("sha256").update(name).digest("hex").slice(0, 32)}`;
}

export function accountFolder(dataDir: string, user: User): string {
  return join(dataDir, "accounts", accountKeyFor(user));
}

export function accountDiagnosticsOutbox(dataDir: string, user: User): string {
  return join(accountFolder(dataDir, user), "diagnostic-outbox");
}

/** Makes the folder of the account's database. Answers the database's path, also when the disk refuses. */
export function prepareAccountDb(dataDir: string, user: User, reportError: ReportError): string {
  const database = join(accountFolder(dataDir, user), "usage.db");
  try {
    mkdirSync(dirname(database), { recursive: true, mode: 0o700 });
    inheritSharedDb(dataDir, accountKeyFor(user), database);
  } catch (error) {
    reportError("account-db", error);
  }
  return database;
}

/** Earlier versions kept one database for everyone. A copy of it goes to the first account that has none. */
function inheritSharedDb(dataDir: string, account: string, database: string): void {
  const shared = join(dataDir, "usage.db");
  const marker = join(dataDir, "account-db-migration.json");
  if (account === SIGNED_OUT || existsSync(database) || !existsSync(shared) || existsSync(marker)) return;

  // The copies get their names only once all are made, and the database gets its own last: as soon as it
  // exists, nothing is copied again.
  const suffixes = ["-wal", "-shm", ""].filter(
    (suffix) => existsSync(shared + suffix) && !existsSync(database + suffix),
  );
  const temporary = (suffix: string) => `${database}${suffix}.tmp`;
  try {
    for (const suffix of suffixes) copyFileSync(shared + suffix, temporary(suffix));
    for (const suffix of suffixes) renameSync(temporary(suffix), database + suffix);
  } finally {
    for (const suffix of suffixes) rmSync(temporary(suffix), { force: true });
  }
  writeWhole(marker, JSON.stringify({ migratedAt: Date.now(), account }));
}
