/**
 * Reads a database of the backend program, which may be writing it or may not run at all. An agent's sandbox often
 * lets it read only, so nothing here needs a file to be made.
 */
import { existsSync } from "node:fs";
import type { SQLInputValue } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { Refusal } from "./arguments.ts";

const BUSY_TIMEOUT_MS = 20_000;

/** Every value is bound, so no argument can change a statement. */
export type Query = <Row>(sql: string, ...values: SQLInputValue[]) => Row[];

/** All queries of one `read` see the same state. `what` is for the refusal: "meetings". */
export function readDatabase<Result>(file: string, what: string, read: (query: Query) => Result): Result {
  const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
  const orRefuse = <Value>(step: () => Value): Value => {
    try {
      return step();
    } catch (error) {
      const detail = error instanceof Error ? error.message : "unknown error";
      throw new Refusal(`Could not read the ${what} database: ${detail}`);
    }
  };
  const db = orRefuse(() => new DatabaseSync(addressOf(file), { readOnly: true, timeout: BUSY_TIMEOUT_MS }));
  try {
    orRefuse(() => db.exec("PRAGMA trusted_schema = OFF; BEGIN"));
    return read(<Row>(sql: string, ...values: SQLInputValue[]) =>
      orRefuse(() => db.prepare(sql).all(...values) as Row[]),
    );
  } finally {
    db.close();
  }
}

/** A text that LIKE finds anywhere, or at the beginning, with none of its characters standing for others. */
export const anywhere = (text: string): string => `%${literal(text)}%`;
export const beginningWith = (text: string): string => `${literal(text)}%`;

function literal(text: string): string {
  return text.replaceAll(/[\\%_]/g, "\\$&");
}

/** Without its log nobody writes the file, and SQLite may then read it without making one. */
function addressOf(file: string): string | URL {
  if (existsSync(`${file}-wal`)) return file;
  const address = pathToFileURL(file);
  address.searchParams.set("immutable", "1");
  return address;
}
