import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import test, { type TestContext } from "node:test";
import { pathToFileURL } from "node:url";
import { scratchFolder } from "../../../../test/folders.ts";
import { keepToSharesOf } from "../../base/files/network-paths.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerPathOperations } from "./path-operations.ts";

function open(t: TestContext) {
  const home = scratchFolder(t);
  const cwd = join(home, "shop");
  mkdirSync(cwd);
  for (const name of ["a b.md", "c d.md", "c%20d.md"]) writeFileSync(join(cwd, name), "");
  const revealed: string[] = [];
  const clock = { time: 0, now: () => clock.time };
  const shell = {
    openPath: () => Promise.reject(new Error("No app opens it.")),
    reveal: async (path: string) => void revealed.push(path),
  };
  const { request } = callsFrom("dashboard", (registry) =>
    registerPathOperations(registry, {
      home,
      clock,
      shell,
      terminalFolder: (id) => (id === "at-home" ? home : ""),
    }),
  );
  return { home, cwd, clock, revealed, request };
}

test("a printed path is found from the chat's folder, a terminal's, or home", async (t) => {
  const { cwd, request } = open(t);
  const found = (name: string) => ({ ok: true, path: join(cwd, name), isDirectory: name === "" });
  const cases: [object, object][] = [
    [{ path: ' "a b.md" ' }, found("a b.md")],
    [{ path: "a%20b.md" }, found("a b.md")],
    [{ path: "c%20d.md" }, found("c%20d.md")],
    [{ path: "~/shop" }, found("")],
    [{ path: "shop/a b.md", id: "at-home" }, found("a b.md")],
    [{ path: "100%.md" }, { ok: false, path: join(cwd, "100%.md") }],
    [{ path: " " }, { ok: false }],
  ];
  for (const [asked, answer] of cases)
    assert.deepEqual(await request("zpAgent.resolvePath", { cwd, ...asked }), answer);
});

test("a file that no app opens is shown in the file manager, and a missing one is a failure", async (t) => {
  const { cwd, revealed, request } = open(t);
  const file = join(cwd, "a b.md");
  const answers = [
    await request("zpAgent.openPath", pathToFileURL(file).href),
    await request("zpAgent.openPath", join(cwd, "gone")),
  ];
  assert.deepEqual(answers, [
    { ok: true, revealed: true, error: null },
    { ok: false, revealed: false, error: "No app opens it." },
  ]);
  assert.deepEqual(revealed, [file]);
});

test("a loose name is looked for in the folders an answer named, then under the chat's, and never guessed", async (t) => {
  const { home, cwd, clock, request } = open(t);
  const make = (path: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), "");
  };
  const find = async (path: string, more = {}) => {
    const answer = (await request("zpAgent.resolvePath", { cwd, path, ...more })) as {
      ok: boolean;
      path: string;
    };
    return answer.ok ? answer.path.slice(home.length + 1) : undefined;
  };
  const shot = "shop/Shot 9.41.07\u202fPM.png";
  const inShop =
    "app/docs/guide.md site/web/docs/guide.md x/guide.md a/twin.md b/twin.md a/chart.png node_modules/p/dep.js .git/hook.sh a/.env.local .tamsel/proof/done.png";
  for (const path of [
    ...inShop.split(" ").map((name) => `shop/${name}`),
    shot,
    "out/chart.png",
    "secret.txt",
    "Music/song.mp3",
  ])
    make(path);

  const cases: [string, string | undefined, object?][] = [
    ["Shot 9.41.07 PM.png", shot],
    ["docs/guide.md", "shop/app/docs/guide.md"],
    ["./guide.md", "shop/x/guide.md"],
    ["lib/guide.md", "shop/x/guide.md"],
    ["lib/twin.md", undefined],
    ["twin.md", undefined],
    ["done.png", "shop/.tamsel/proof/done.png"],
    ["dep.js", undefined],
    ["hook.sh", undefined],
    [".env.local", undefined],
    ["chart.png", "out/chart.png", { dirs: ["~/out"] }],
    ["chart.png", "shop/a/chart.png", { dirs: [...Array(8).fill("/nowhere"), "~/out"] }],
    ["../../secret.txt", undefined, { dirs: ["~/shop/a"] }],
    ["song.mp3", undefined, { cwd: home }],
  ];
  for (const [path, found, more] of cases) assert.equal(await find(path, more), found, path);

  make("shop/a/late.md");
  assert.equal(await find("late.md"), undefined, "one walk serves for a while");
  clock.time += 10_000;
  assert.equal(await find("late.md"), "shop/a/late.md");
});

test("no name in an answer has another computer asked for it", async (t) => {
  const { cwd, request } = open(t);
  keepToSharesOf(() => []);
  t.after(() => keepToSharesOf(null));
  const cases: [object, boolean][] = [
    [{ path: `${cwd}/a b.md` }, true],
    [{ path: `/${cwd}/a b.md` }, false],
    [{ path: `%2F${cwd}/a b.md` }, false],
    [{ path: "a b.md", cwd: `/${cwd}` }, false],
    [{ path: "a b.md", cwd: "/nowhere", dirs: [cwd] }, true],
    [{ path: "a b.md", cwd: "/nowhere", dirs: [`/${cwd}`] }, false],
  ];
  for (const [asked, isFound] of cases) {
    const answer = (await request("zpAgent.resolvePath", asked)) as { ok: boolean };
    assert.equal(answer.ok, isFound, JSON.stringify(asked));
  }
});
