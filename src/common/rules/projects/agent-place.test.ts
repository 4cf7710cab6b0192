import assert from "node:assert/strict";
import test from "node:test";
import {
  compactSpaces,
  isPreviewPartition,
  keyBelongsTo,
  LEGACY_PARTITION,
  PARTITION_PREFIX,
  placeFor,
  switchPlace,
} from "./agent-place.ts";

const spaces = [
  {
    id: "app",
    path: "/code/app/",
    workspaces: [
      { id: "fix", path: "/code/app/.worktrees/fix" },
      { id: "away", path: "/code/other/away" },
    ],
  },
  { id: "web", path: "/code/app/web", parentId: "app" },
  { id: "twin", path: "/code/app" },
  { id: "other", path: "/code/other" },
  { id: "default:ab", path: "C:\\Code\\App\\" },
  { id: "drive", path: "D:\\" },
  { id: "ping", path: "/ping", parentId: "pong" },
  { id: "pong", path: "/pong", parentId: "ping" },
];

test("the deepest folder decides the place, and the top of its nest the cookie store", () => {
  const cases: [cwd: string, spaceId: string, key?: string, rootId?: string][] = [
    ["/code/app", "twin", "app", "app"],
    ["/code/app/src", "", "app/dir:src", "app"],
    ["/code/app/.worktrees/fix/src", "", "app/wt:fix", "app"],
    ["/code/other/away", "other", "app/wt:away", "app"],
    ["/code/app/web/x", "", "web/dir:x", "app"],
    ["/code/application", ""],
    ["/elsewhere", "app", "app/dir:/elsewhere", "app"],
    ["code/app/src", "other", "other", "other"],
    ["c:/code/APP/Src", "", "default-ab/dir:src", "default-ab"],
    ["D:\\work", "", "drive/dir:work", "drive"],
    ["/ping", "", "ping", "pong"],
  ];
  // The main process is asked with a list that was compacted already.
  for (const list of [spaces, compactSpaces(spaces)]) {
    for (const [cwd, spaceId, key, rootId] of cases) {
      const place = placeFor({ cwd, spaceId }, list);
      assert.deepEqual([place?.key, place?.partition], [key, rootId && PARTITION_PREFIX + rootId], cwd);
    }
  }
  assert.equal(placeFor({ cwd: "/Users/x" }, [{ id: "all", path: "/" }])?.key, "all/dir:Users/x");
});

test("a damaged list is compacted to what can be used", () => {
  const rows = [
    null,
    { id: "r", path: "/a/r" },
    { id: "r", path: "/a/again" },
    { id: "s", path: "relative" },
  ];
  const list = [
    7,
    { id: "--", path: "/x" },
    { id: "a", path: "/a", workspaces: rows },
    { id: "a", path: "/b" },
  ];
  assert.deepEqual(compactSpaces(list), [
    { id: "a", path: "/a", parentId: "", worktrees: [{ id: "r", path: "/a/r" }] },
  ]);
  assert.deepEqual(compactSpaces({ length: 1 }), []);
  const many = Array.from({ length: 1200 }, (_, index) => ({ id: `p${index}`, path: index % 2 ? "/p" : "" }));
  assert.equal(compactSpaces(many).length, 500);
});

test("only the app's own names pass as a cookie store", () => {
  for (const name of [LEGACY_PARTITION, `${PARTITION_PREFIX}space-1`])
    assert.ok(isPreviewPartition(name), name);
  for (const end of ["", "---", "a".repeat(81), "../a"])
    assert.ok(!isPreviewPartition(PARTITION_PREFIX + end), end);
  for (const name of [null, "persist:tamsel-another-space"]) assert.ok(!isPreviewPartition(name));
});

test("a key belongs to its own project, not to one whose id it begins with", () => {
  assert.ok(keyBelongsTo("default-ab/dir:a/b", "default:ab"));
  assert.ok(!keyBelongsTo("space-10/wt:x", "space-1"));
  assert.ok(!keyBelongsTo("/wt:x", ""));
});

test("what a place showed comes back with it", () => {
  const book = new Map<string, string[]>();
  const tabs = ["docs"];
  const other = switchPlace(book, "a", tabs, "b", () => []);
  assert.deepEqual(other, []);
  assert.equal(
    switchPlace(book, "b", other, "b", () => []),
    other,
  );
  assert.equal(
    switchPlace(book, "b", other, "a", () => []),
    tabs,
  );
  assert.deepEqual([...book.keys()], ["b"]);
});
