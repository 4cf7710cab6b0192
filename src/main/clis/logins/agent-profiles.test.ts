import assert from "node:assert/strict";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import type { Os } from "../../../platform/desktop.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { accountFor } from "./agent-account.ts";
import { ProfileStore, RATE_LIMIT_COOLDOWN_MS } from "./agent-profiles.ts";

function setUp(t: TestContext, { content = "", os = "linux" as Os } = {}) {
  const { home, write } = scratchComputer(t);
  const dir = scratchFolder(t);
  const file = join(dir, "agent-profiles.json");
  if (content) writeFileSync(file, content);
  const clock = turnedClock();
  const reports: unknown[] = [];
  const shell = { os, home, loginPath: () => "/user/path" };
  const open = () => new ProfileStore({ dir, shell, clock, report: (_source, error) => reports.push(error) });
  const store = open();
  function add(cli: string, label?: string) {
    const added = store.add(cli, { label });
    assert.ok(added.ok);
    return added.profile;
  }
  return { home, write, dir, file, clock, reports, open, store, add };
}

test("every CLI starts on the login the computer has, which gives a run no variables", (t) => {
  const { store, dir } = setUp(t);
  for (const cli of AGENT_CLIS) {
    assert.deepEqual(
      store.list(cli).map(({ id, label }) => [id, label]),
      [["default", "Default"]],
    );
    assert.deepEqual([store.envFor(cli), store.envFor(cli, "gone")], [{}, {}]);
  }
  assert.deepEqual(readdirSync(dir), []);
});

test("a login that the disk doesn't take is refused before anyone signs in to it", (t) => {
  const { store, dir, file } = setUp(t);
  mkdirSync(file);
  assert.match(JSON.stringify(store.add("codex")), /could not be saved/);
  assert.equal(store.list("codex").length, 1);
  assert.deepEqual(readdirSync(join(dir, "agent-profiles", "codex")), []);
});

test("logins are added, named, made active and removed, and a restart finds them so", (t) => {
  const { store, add, open } = setUp(t);
  const [first, second] = [add("codex"), add("codex", " Work ")];
  assert.deepEqual([first.label, second.label], ["Account 1", "Work"]);
  store.rename("codex", first.id, " Home ");
  store.setActive("codex", second.id);
  assert.deepEqual(
    open()
      .list("codex")
      .map(({ label }) => label),
    ["Default", "Home", "Work"],
  );
  assert.deepEqual(open().envFor("codex"), { CODEX_HOME: second.dir });

  store.remove("codex", second.id);
  assert.deepEqual(
    [store.activeId("codex"), open().list("codex").length, existsSync(second.dir)],
    ["default", 2, false],
  );
});

test("what can't be done is refused with a sentence", (t) => {
  const { store, add } = setUp(t);
  store.setActive("codex", add("codex").id);
  const cases: [answer: object, error: string][] = [
    [store.add("../Claude"), "Unknown agent."],
    [store.rename("codex", "gone", "x"), "That login is gone."],
    [store.rename("codex", "default", " "), "Give the login a name."],
    [store.remove("codex", "default"), "The default login cannot be removed."],
    [store.remove("codex", ""), "That login is gone."],
    [store.failover("claude"), "There is only one login for this agent."],
  ];
  for (const [answer, error] of cases) assert.deepEqual(answer, { ok: false, error });
  assert.equal(store.isSpent("claude"), false);
});

test("a login's variables move all that its CLI keeps credentials in", (t) => {
  const { store, add } = setUp(t);
  const expected: Record<string, (dir: string) => object> = {
    claude: (dir) => ({ CLAUDE_CONFIG_DIR: dir }),
    agy: (dir) => ({ HOME: dir, PATH: "/user/path" }),
    opencode: (dir) => ({ OPENCODE_CONFIG_DIR: dir, XDG_DATA_HOME: `${dir}/data` }),
  };
  for (const [cli, variablesIn] of Object.entries(expected)) {
    const { id, dir } = add(cli);
    assert.deepEqual(store.envFor(cli, id), variablesIn(dir));
  }
  const cursor = add("cursor");
  const { HOME, CURSOR_API_KEY, CURSOR_AUTH_TOKEN } = store.envFor("cursor", cursor.id);
  assert.deepEqual([HOME, CURSOR_API_KEY, CURSOR_AUTH_TOKEN], [cursor.dir, "", ""]);

  const windows = setUp(t, { os: "win32" });
  const agy = windows.add("agy");
  assert.equal(windows.store.envFor("agy", agy.id).USERPROFILE, agy.dir);
});

test("a moved home shares the user's keys and tools, and its removal leaves them alone", (t) => {
  const { store, add, write } = setUp(t);
  const real = [".ssh/id", ".zshrc", ".config/gh/hosts", ".config/muse/auth.json"].map((file) =>
    write(file, "real"),
  );
  const [agy, muse] = [add("agy"), add("muse")];
  assert.deepEqual([readdirSync(agy.dir), readdirSync(muse.dir)], [[".ssh"], ["gh"]]);

  writeFileSync(join(agy.dir, ".npmrc"), "own");
  real.push(write(".npmrc", "real"), write(".gitconfig", "real"));
  store.envFor("agy", agy.id);
  assert.deepEqual(
    [".gitconfig", ".npmrc"].map((name) => readFileSync(join(agy.dir, name), "utf8")),
    ["real", "own"],
  );

  for (const { cli, id, dir } of [agy, muse])
    assert.deepEqual([store.remove(cli, id).ok, existsSync(dir)], [true, false]);
  assert.deepEqual(real.filter(existsSync), real);
});

test("a login's folder that was replaced by a link is removed as a link", (t) => {
  const { store, add, home, write } = setUp(t);
  symlinkSync(write("dotfiles/settings.json", "{}"), `${write(".claude/notes", "")}-link`);
  const { id, dir } = add("claude");
  rmSync(dir, { recursive: true });
  symlinkSync(join(home, ".claude"), dir);

  store.remove("claude", id);
  assert.deepEqual([existsSync(dir), readdirSync(join(home, ".claude"))], [false, ["notes", "notes-link"]]);
});

test("a removed login's folder that its agent wrote anew goes after a crash, and no other does", (t) => {
  const { add, store, open } = setUp(t);
  const [gone, kept] = [add("codex"), add("codex")];
  store.remove("codex", gone.id);
  mkdirSync(gone.dir);
  writeFileSync(join(gone.dir, "auth.json"), "secret");

  open().finishRemovals();
  assert.deepEqual([gone.dir, kept.dir].map(existsSync), [false, true]);
});

test("a limit moves on to the next free login, round the list, until an hour has passed", async (t) => {
  const { store, add, clock, open } = setUp(t);
  const [a] = [add("claude", "A"), add("claude", "B")];
  function failover(fromId?: string) {
    const answer = store.failover("claude", fromId);
    return answer.ok ? `${answer.from.label} > ${answer.to.label}` : answer.error;
  }
  assert.equal(failover(a.id), "A > B");
  await clock.turn(600_000);
  assert.equal(failover(), "B > Default");
  assert.equal(store.isSpent("claude"), false);
  assert.equal(failover(), "Every login for this agent is rate limited.");
  assert.equal(open().isSpent("claude"), true);

  await clock.turn(RATE_LIMIT_COOLDOWN_MS - 600_000);
  assert.equal(store.isSpent("claude"), false);
  assert.equal(failover(), "Default > A");
});

test("an agent is spent once a login has run out and no other is signed in, not when nobody has signed in", (t) => {
  const { store, add } = setUp(t);
  store.noteSignedIn("codex", "default", false);
  assert.equal(store.isSpent("codex"), false);
  store.markRateLimited("codex", add("codex").id);
  assert.equal(store.isSpent("codex"), true);
});

test("a file is mended as it is read, keeps what other versions wrote, and can't point a removal elsewhere", (t) => {
  const elsewhere = scratchFolder(t);
  const profiles = [null, { id: "p_1", dir: elsewhere }, { id: "p_2", colour: "red" }];
  const content = JSON.stringify({
    version: "1",
    clis: { later: { a: 1 }, codex: { activeId: "gone", profiles } },
  });
  const { store, file } = setUp(t, { content });
  assert.deepEqual(
    [store.activeId("codex"), ...store.list("codex").map(({ id }) => id)],
    ["default", "default", "p_1", "p_2"],
  );

  assert.deepEqual([store.remove("codex", "p_1").ok, existsSync(elsewhere)], [true, true]);
  const { clis } = JSON.parse(readFileSync(file, "utf8"));
  assert.deepEqual([clis.later, clis.codex.profiles[1].colour], [{ a: 1 }, "red"]);
});

test("logins outlast their damaged file, so no chat goes on with another account", (t) => {
  const { add, open, file, store } = setUp(t);
  const [work, gone] = [add("claude", "Work"), add("claude")];
  store.remove("claude", gone.id);
  writeFileSync(file, "{");
  const after = open();
  assert.deepEqual(
    after.list("claude").map(({ id, label }) => [id, label]),
    [
      ["default", "Default"],
      [work.id, "Account 1"],
    ],
  );
  assert.deepEqual(after.envFor("claude", work.id), store.envFor("claude", work.id));
});

test("a newer version's file is not read, and not written over", (t) => {
  const content = JSON.stringify({ version: 2, clis: { codex: { profiles: [{ id: "p_1" }] } } });
  const { store, dir, reports } = setUp(t, { content });
  store.markRateLimited("codex");
  const aside = readdirSync(dir).find((name) => name !== "agent-profiles.json");
  assert.deepEqual(
    [store.list("codex").length, reports.length, readFileSync(join(dir, aside!), "utf8")],
    [1, 1, content],
  );
});

test("an account is Claude's own word for it, else the address last seen", (t) => {
  const { store, add, home, write } = setUp(t);
  const config = (emailAddress: string) => JSON.stringify({ oauthAccount: { emailAddress } });
  write(".claude.json", config(" Jo@Home.example "));
  write("moved/.claude.json", config("jo@moved.example"));
  const work = add("claude");
  store.setAccount("claude", work.id, "Jo@Work.example");
  store.setAccount("codex", "default", "api_key");

  const moved = { CLAUDE_CONFIG_DIR: join(home, "moved") };
  assert.equal(accountFor(store.get("claude"), { env: {}, home }), "jo@home.example");
  assert.equal(accountFor(store.get("claude"), { env: moved, home }), "jo@moved.example");
  assert.equal(accountFor(work, { env: moved, home }), "jo@work.example");
  assert.equal(accountFor(store.get("codex"), { env: {}, home }), "");
});
