/** What the backend's stand-in keeps for the user, in one file beside the account's database. */

import { fieldsOf } from "../../src/common/rules/loose-json.ts";
import { readJsonFile, setAside, writeWhole } from "../../src/main/base/files/whole-file.ts";

export interface KeptList<Row extends { id: number | string }> {
  all(): Row[];
  /** Puts the row before all others. */
  add(row: Row): Row;
  /** Null when no row has that id. */
  change(id: string, changes: Partial<Row>): Row | null;
  remove(id: string): Row | null;
}

export interface KeptLists {
  list<Row extends { id: number | string }>(name: string): KeptList<Row>;
  /** Returns a number that was never given before, also not before a restart. */
  nextId(): number;
}

/** Without a file the lists last only as long as the process. */
export function keepLists(file: string | undefined): KeptLists {
  const lists = new Map<string, { id: number | string }[]>();
  const stored = file ? readJsonFile(file) : null;
  if (file && stored?.state === "damaged") setAside(file);
  const { lastId, ...rows } = stored?.state === "read" ? fieldsOf(stored.value) : { lastId: 0 };
  for (const [name, value] of Object.entries(rows)) if (Array.isArray(value)) lists.set(name, value);
  let last = Number(lastId) || 0;

  function save(): void {
    if (file)
      writeWhole(file, JSON.stringify({ lastId: last, ...Object.fromEntries(lists) }), { ownerOnly: true });
  }

  return {
    list<Row extends { id: number | string }>(name: string): KeptList<Row> {
      const rows = () => (lists.get(name) ?? []) as Row[];
      const indexOf = (id: string) => rows().findIndex((row) => String(row.id) === id);
      function replace(next: Row[]): void {
        lists.set(name, next);
        save();
      }
      return {
        all: rows,
        add(row) {
          replace([row, ...rows()]);
          return row;
        },
        change(id, changes) {
          const at = indexOf(id);
          if (at < 0) return null;
          replace(rows().with(at, { ...rows()[at]!, ...changes }));
          return rows()[at]!;
        },
        remove(id) {
          const row = rows()[indexOf(id)] ?? null;
          if (row) replace(rows().filter((other) => other !== row));
          return row;
        },
      };
    },
    nextId: () => ++last,
  };
}
