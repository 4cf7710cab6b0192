/** Which room may import which. Imports of types and `import()` count. Tests and fixtures may import anything. */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join, posix, sep } from "node:path";
import { test } from "node:test";

/**
 * For each room of a folder, what it may import from the others there: a whole room, or the files that fit a pattern.
 * The row "*" stands for every room that has no row, and as a room to import, "*" means those rooms only. The row "."
 * stands for the files that lie in the folder itself.
 */
type Walls = Record<string, string[]>;

const WINGS: Walls = {
  common: [],
  // These files know nothing of the app: shapes, a web view's input and picture, how values cross to a page, keys and dates.
  platform: [
    "common/contract/records/geometry.ts",
    "common/contract/records/web-view.ts",
    "common/rules/date-locale.ts",
    "common/rules/plain-data.ts",
    "common/rules/strokes.ts",
  ],
  // `platform/*` is the desktop's interface. The host behind it lies one folder deeper, and only `app` chooses it.
  main: ["common", "platform/*"],
  "main/app": ["common", "platform"],
  pages: ["common", "platform/page-transport.ts"],
  "account-service": ["common", "main/base/**", "main/cloud/config.ts", "main/app/folders/data-dir.ts"],
};

const COMMON: Walls = {
  contract: [],
  rules: ["contract"],
};

const CLIS = ["clis/index.ts", "clis/*/index.ts"];
/** The four rooms that every other domain may ask for an agent. */
const AGENTS = ["clis/index.ts", "engine/index.ts", "chats/index.ts", "turns/index.ts"];

const MAIN: Walls = {
  base: [],
  clis: ["base", "projects/index.ts"],
  engine: ["base", ...CLIS],
  chats: ["base", ...CLIS, "projects/index.ts"],
  turns: ["base", ...CLIS, "engine/index.ts", "chats/index.ts", "projects/index.ts"],
  "cloud-workspace": ["base", ...CLIS, "engine/index.ts"],
  // A domain.
  "*": ["base", "*/index.ts", ...AGENTS],
  app: ["base", "*/index.ts", ...AGENTS],
};

const PAGES: Walls = {
  design: [],
  shared: ["design"],
  bridge: ["shared"],
  // A page, or a folder of them.
  "*": ["design", "shared"],
};

/** What other screens may import from the Agents view, and from Wren's tools in it. */
const AGENTS_FACES = ["agents/index.ts", "agents/voice/index.ts", "agents/when-there.ts"];

const DASHBOARD: Walls = {
  // A screen, or a domain's cards and dialogs.
  "*": ["*", ...AGENTS_FACES],
  agents: ["*"],
  // These two put the other screens together, so no screen may need them.
  settings: ["*", ...AGENTS_FACES],
  ".": ["*", "settings", "agents/screen.ts", "agents/when-there.ts"],
};

const AGENTS_VIEW: Walls = {
  model: [],
  turns: ["model"],
  dialogs: ["model"],
  // Each feature: the conversation, the composer, the sidebar and so on.
  "*": ["model", "turns", "dialogs"],
  // The spoken assistant does what clicks do, in every feature. No feature may import it.
  voice: ["model", "turns", "dialogs", "*"],
  shell: ["model", "turns", "dialogs", "*", "."],
  ".": ["model", "turns", "dialogs", "*", "shell"],
};

const AGENTS_MODEL: Walls = {
  // The files that all rooms stand on. For the shapes of two records, they import from the rooms above them.
  ".": ["work/live-turn.ts", "projects/workspace-store.ts"],
  work: ["."],
  projects: ["."],
  chats: [".", "work", "projects"],
  preview: [".", "chats"],
  settings: [".", "work", "chats"],
  sending: [".", "work", "chats", "settings"],
  actions: [".", "work", "projects", "chats", "settings"],
  live: [".", "work", "chats", "sending", "actions"],
};

const FOLDERS: Record<string, Walls> = {
  "src/": WINGS,
  "src/common/": COMMON,
  "src/main/": MAIN,
  "src/pages/": PAGES,
  "src/pages/dashboard/": DASHBOARD,
  "src/pages/dashboard/agents/": AGENTS_VIEW,
  "src/pages/dashboard/agents/model/": AGENTS_MODEL,
};

interface Arrow {
  from: string;
  to: string;
}

const arrows = readArrows();

test("nothing in src/ needs what lies outside", () => {
  assertNone(arrows.filter(({ to }) => !to.startsWith("src/")));
});

for (const [folder, walls] of Object.entries(FOLDERS))
  test(`the rooms of ${folder} import only what their row allows`, () => {
    assertNone(breaches(inside(folder), walls));
  });

test("no two domains need each other, however far round", () => {
  const amongRooms = inside("src/main/").map(({ from, to }) => ({ from: roomOf(from), to: roomOf(to) }));
  assertNone(findCycle(amongRooms.filter(({ from, to }) => from !== to)));
});

test("no file imports itself, however far round", () => {
  assertNone(findCycle(arrows));
});

/**
 * A domain that others need compiles even if it isn't in the list. But then it would never start, answer or
 * stop.
 */
test("every domain that the app makes is in its list, in the order of making", () => {
  const app = readFileSync(join(import.meta.dirname, "../src/main/app/app.ts"), "utf8");
  const notDomains = ["registry", "services"];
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
  /** A room inside another one may have a row of its own. */
  function rowOf(file: string): string {
    const rows = Object.keys(walls).filter((row) => file.startsWith(`${row}/`) || row === roomOf(file));
    return rows.sort((one, other) => other.length - one.length)[0] ?? "*";
  }

  function allows(permit: string, file: string): boolean {
    if (permit.startsWith("*") && rowOf(file) !== "*") return false;
    return permit.includes("/") ? posix.matchesGlob(file, permit) : ["*", roomOf(file)].includes(permit);
  }

  return all.filter(
    ({ from, to }) =>
      roomOf(from) !== roomOf(to) && !walls[rowOf(from)]!.some((permit) => allows(permit, to)),
  );
}

function roomOf(file: string): string {
  return file.includes("/") ? file.slice(0, file.indexOf("/")) : ".";
}

/** The arrows within a folder, with their paths from there on. */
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
