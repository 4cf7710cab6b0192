/** Which room may import which. Imports of types and `import()` count. Tests and fixtures may import anything. */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join, posix, sep } from "node:path";
import { test } from "node:test";

/**
 * For each room, what it may import from its neighbours: a whole room, one file, or with "*" any one name. The row "*"
 * stands for every room that has no row, and as a room to import, "*" means those rooms only.
 */
type Walls = Record<string, string[]>;

const SHARED = ["contract", "rules"];
/** `platform/*` is the desktop's interface. The host behind it lies one folder deeper, and only `core` chooses it. */
const FLOOR = [...SHARED, "base", "platform/*"];

const SOURCE: Walls = {
  contract: [],
  rules: ["contract"],
  // These files know nothing of the app: shapes, a web view's input and picture, and how values cross to a page.
  platform: ["contract/records/geometry.ts", "contract/records/web-view.ts", "rules/plain-data.ts"],
  base: [...SHARED, "platform/*"],
  // A domain.
  "*": [...FLOOR, "*/index.ts"],
  core: [...FLOOR, "platform", "*/index.ts"],
  design: SHARED,
  pages: [...SHARED, "design", "platform/page-transport.ts"],
};

const AGENTS_VIEW: Walls = {
  model: [],
  turns: ["model"],
  dialogs: ["model"],
  // A feature: conversation, composer, sidebar and every later one.
  "*": ["model", "turns", "dialogs"],
  // The spoken assistant does what clicks do, wherever they fall. Nothing here imports it.
  "voice-host": ["model", "turns", "dialogs", "*"],
  shell: ["model", "turns", "dialogs", "*", "."],
  // The files at the top of the folder.
  ".": ["model", "turns", "dialogs", "*", "shell"],
};

/** The dashboard puts the screens together, so no screen may need it. */
const PAGES: Walls = {
  shared: [],
  bridge: ["shared"],
  // A domain's page half, or a small window's page.
  "*": ["shared", "*"],
  settings: ["shared", "*"],
  dashboard: ["shared", "*", "settings"],
};

interface Arrow {
  from: string;
  to: string;
}

const arrows = readArrows();

test("the rooms of src/ import only what their row allows", () => {
  const outward = arrows.filter(({ to }) => !to.startsWith("src/"));
  assertNone([...outward, ...breaches(inside("src/"), SOURCE)]);
});

test("the rooms of the pages import only what their row allows", () => {
  assertNone(breaches(inside("src/pages/"), PAGES));
});

test("the rooms of the Agents view import only what their row allows", () => {
  assertNone(breaches(inside("src/pages/agents/"), AGENTS_VIEW));
});

test("no two domains need each other, however far round", () => {
  const amongRooms = inside("src/").map(({ from, to }) => ({ from: roomOf(from), to: roomOf(to) }));
  assertNone(findCycle(amongRooms.filter(({ from, to }) => from !== to)));
});

test("no file imports itself, however far round", () => {
  assertNone(findCycle(arrows));
});

/** A domain that another one needs compiles without being listed, and would then never start, answer or stop. */
test("every domain that the app makes is in its list, in the order of making", () => {
  const app = readFileSync(join(import.meta.dirname, "../src/main/app/app.ts"), "utf8");
  const notDomains = ["registry", "services", "shell"];
  const made = [...app.matchAll(/^ {2}const (\w+)(?:: \w+)? = create\w+\(/gm)].map(([, name]) => name!);
  const listed = /const domains = \{(.*?)\}/s.exec(app)?.[1]?.match(/\w+/g);
  assert.deepEqual(
    listed,
    made.filter((name) => !notDomains.includes(name)),
  );
});

function assertNone(found: Arrow[]): void {
  if (found.length > 0) assert.fail(found.map(({ from, to }) => `\n  ${from} -> ${to}`).join(""));
}

function breaches(all: Arrow[], walls: Walls): Arrow[] {
  const rowOf = (file: string) => (Object.hasOwn(walls, roomOf(file)) ? roomOf(file) : "*");

  function allows(permit: string, file: string): boolean {
    const [room, ...path] = permit.split("/");
    const inRoom = file.slice(file.indexOf("/") + 1);
    return room === rowOf(file) && (path.length === 0 || posix.matchesGlob(inRoom, path.join("/")));
  }

  return all.filter(
    ({ from, to }) =>
      roomOf(from) !== roomOf(to) && !walls[rowOf(from)]!.some((permit) => allows(permit, to)),
  );
}

function roomOf(file: string): string {
  return file.includes("/") ? file.slice(0, file.indexOf("/")) : ".";
}

/** The arrows that begin and end in a folder, with their paths from there on. */
function inside(folder: string): Arrow[] {
  const found = arrows.filter(({ from, to }) => from.startsWith(folder) && to.startsWith(folder));
  assert.ok(found.length > 0, `${folder} has moved, so nothing in it is checked`);
  return found.map(({ from, to }) => ({ from: from.slice(folder.length), to: to.slice(folder.length) }));
}

/** The arrows of one cycle, or none. */
function findCycle(all: Arrow[]): Arrow[] {
  const leaving = Map.groupBy(all, ({ from }) => from);
  const cleared = new Set<string>();

  function follow(place: string, way: Arrow[]): Arrow[] {
    const before = way.findIndex(({ from }) => from === place);
    if (before >= 0) return way.slice(before);
    if (cleared.has(place)) return [];
    for (const arrow of leaving.get(place) ?? []) {
      const cycle = follow(arrow.to, [...way, arrow]);
      if (cycle.length > 0) return cycle;
    }
    cleared.add(place);
    return [];
  }

  return [...leaving.keys()].map((place) => follow(place, [])).find((cycle) => cycle.length > 0) ?? [];
}

function readArrows(): Arrow[] {
  const root = join(import.meta.dirname, "..");
  return globSync("src/**/*.ts", { cwd: root })
    .map((file) => file.replaceAll(sep, "/"))
    .filter((file) => !/\.(test|fixture)\.ts$/.test(file))
    .flatMap((from) => {
      const imports = readFileSync(join(root, from), "utf8").matchAll(
        /\b(?:from|import)[\s(]+"(\.\.?\/[^"]+)"/g,
      );
      return [...imports].map(([, path]) => ({ from, to: posix.join(posix.dirname(from), path!) }));
    });
}
