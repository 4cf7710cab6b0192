/** What this computer keeps for one account, and for no other. Projects and their chats are no part of it. */
import { createHash } from "node:crypto";
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type Fields, fieldsOf, listOf } from "../../../common/rules/loose-json.ts";
import { accountFolder } from "../../backend/index.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";

const CONNECTOR_LISTS = ["connections", "access", "chats"];

/** Throws when something can't be removed. It may run again after a crash at any point. */
export function removeLocalAccountData(dataDir: string, userId: string): void {
  const folder = accountFolder(dataDir, { sub: userId });
  // An id that names no account would lead to the folder of the signed-out state.
  if (folder === accountFolder(dataDir, null)) throw new Error("The account could not be identified.");
  // A link may lead into a project.
  if ([dirname(folder), folder].some((path) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()))
    throw new Error("The account folder is a symbolic link.");

  removeConnectorRows(join(dataDir, "connectors", "accounts.json"), userId);
  removeDamagedRows(join(dataDir, "connectors"), userId);
  remove(folder);
  // Earlier versions had one database for all accounts. It is this one's if it was copied into its folder.
  if (readRecord(join(dataDir, "account-db-migration.json")).account === basename(folder))
    for (const suffix of ["-wal", "-shm", ""]) remove(join(dataDir, `usage.db${suffix}`));
  remove(join(dataDir, "analytics-spool", createHash("sha256").update(userId).digest("hex")));
}

function removeConnectorRows(file: string, userId: string): void {
  const store = readRecord(file);
  const isOwn = (row: unknown) => fieldsOf(row).ownerId === userId;
  const touched = CONNECTOR_LISTS.filter((list) => listOf(store[list]).some(isOwn));
  if (touched.length === 0) return;
  const rest = touched.map((list) => [list, listOf(store[list]).filter((row) => !isOwn(row))]);
  writeWhole(file, JSON.stringify({ ...store, ...Object.fromEntries(rest) }), {
    ownerOnly: true,
    flush: true,
  });
}

/** Deletes damaged files that were set aside if they have the account's rows, which can't be taken out. */
function removeDamagedRows(folder: string, userId: string): void {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  for (const file of names.filter((name) => name.includes(".damaged-")).map((name) => join(folder, name)))
    if (readFileSync(file, "utf8").includes(userId)) remove(file);
}

/** Empty when the file is missing. The parser's own message would quote it, and it may hold secrets. */
function readRecord(file: string): Fields {
  const found = readJsonFile(file);
  if (found.state === "damaged") throw new Error(`${file} could not be read.`);
  return fieldsOf(found.state === "read" && found.value);
}

function remove(path: string): void {
  rmSync(path, { recursive: true, force: true });
}
