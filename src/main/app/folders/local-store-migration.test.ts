import assert from "node:assert/strict";
import test from "node:test";
import { migrateLocalStore, type Store } from "../../../pages/shared/local-store-migration.ts";

const DONE = "tamsel_ls_migrated_v1";

/** A page store over a plain record; a key in `broken` throws when it is read or written. */
function storeOf(values: Record<string, string>, broken: string[] = []): Store {
  const guard = (key: string) => {
    if (broken.includes(key)) throw new Error(`no access to ${key}`);
  };
  return {
    getItem(key) {
      guard(`get ${key}`);
      return values[key] ?? null;
    },
    setItem(key, value) {
      guard(`set ${key}`);
      values[key] = value;
    },
  };
}

const silent = () => {};

test("earlier values fill what is missing or still empty, and stay where they were", () => {
  const earlier = {
    quenbar_agent_spaces: '[{"id":"space-1"}]',
    quenbar_agent_tab_order: '["a"]',
    quenbar_agent_closed_tabs: " {} ",
    quenbar_home_range: "week",
    quenbar_unknown: "x",
  };
  const values: Record<string, string> = {
    ...earlier,
    tamsel_agent_spaces: " [] ",
    tamsel_agent_tab_order: '["mine"]',
  };
  const lines: string[] = [];

  const report = migrateLocalStore(storeOf(values), (line) => lines.push(line));
  assert.deepEqual(report, { migrated: 2, moved: ["agent_spaces", "home_range"], failed: 0 });
  assert.deepEqual(values, {
    ...earlier,
    tamsel_agent_spaces: '[{"id":"space-1"}]',
    tamsel_agent_tab_order: '["mine"]',
    tamsel_home_range: "week",
    [DONE]: "1",
  });
  assert.deepEqual(lines, [
    "[tamsel] restored 2 setting(s) from the previous name: agent_spaces, home_range",
  ]);

  // What the user removes later stays removed.
  values.tamsel_agent_spaces = "[]";
  assert.deepEqual(migrateLocalStore(storeOf(values), silent), { migrated: 0, moved: [], alreadyDone: true });
  assert.equal(values.tamsel_agent_spaces, "[]");
});

test("a value that can't be copied now is copied by a later load", async (t) => {
  const cases = [
    { broken: "set tamsel_life_bar", failed: 1 },
    { broken: "get quenbar_life_bar", failed: 0 },
    { broken: "get tamsel_life_bar", failed: 0 },
  ];
  for (const { broken, failed } of cases) {
    await t.test(broken, () => {
      const values: Record<string, string> = { quenbar_life_bar: "on", quenbar_home_range: "week" };
      const first = migrateLocalStore(storeOf(values, [broken]), silent);
      assert.deepEqual(first, { migrated: 1, moved: ["home_range"], failed });
      assert.equal(values[DONE], undefined);
      assert.deepEqual(migrateLocalStore(storeOf(values), silent).moved, ["life_bar"]);
    });
  }
});

test("a page without a working store or log still starts", () => {
  const skipped = { migrated: 0, moved: [], skipped: true };
  assert.deepEqual(migrateLocalStore(null, silent), skipped);
  assert.deepEqual(migrateLocalStore(storeOf({}, [`get ${DONE}`]), silent), skipped);
  const brokenLog = () => {
    throw new Error("no console");
  };
  assert.equal(
    migrateLocalStore(storeOf({ quenbar_life_bar: "on" }, [`set ${DONE}`]), brokenLog).migrated,
    1,
  );
});
