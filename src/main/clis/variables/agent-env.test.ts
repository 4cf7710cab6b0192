import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { openSecrets } from "../../base/host.fixture.ts";
import type { SecretStore } from "../../base/secret-store.ts";
import { EnvStore } from "./agent-env.ts";
import { chatScopes } from "./env-scopes.ts";

const project = { repoPath: "/my repo", worktreeId: "" };
const row = { repoPath: "/my repo", worktreeId: "wt-1" };
const chat = { repoPath: "/my repo", worktreeId: "wt-1", chatId: "chat-1" };
const ofChat = chatScopes("/my repo", "wt-1", "chat-1");

function setUp(t: TestContext, content?: string | object) {
  const dir = scratchFolder(t);
  const file = join(dir, "agent-env.json");
  if (content)
    writeFileSync(
      file,
      typeof content === "string" ? content : JSON.stringify({ version: 1, scopes: content }),
    );
  const state = { locked: false, reports: [] as string[] };
  const secrets: SecretStore = {
    ...openSecrets,
    encrypt: (text) => (state.locked ? assert.fail("locked") : `enc:${btoa(text)}`),
    decrypt: (text) => (!state.locked && text.startsWith("enc:") ? atob(text.slice(4)) : null),
  };
  const open = () =>
    new EnvStore({ dir, secrets, report: (_source, error) => state.reports.push(String(error)) });
  const written = () => readFileSync(file, "utf8");
  return {
    dir,
    file,
    state,
    open,
    written,
    keys: () => Object.keys(JSON.parse(written()).scopes),
    store: open(),
  };
}

test("a chat gets the variables of every level above it, the nearest winning, also after a restart", (t) => {
  const { store, open } = setUp(t);
  for (const name of ["A", "B", "C"]) store.set(project, name, "of-project");
  for (const name of ["B", "C"])
    store.set({ repoPath: "/my repo", workspaceId: "wt-1" }, name, "of-row", { secret: false });
  store.set(chat, "C", "of-chat");

  assert.deepEqual(open().resolve(ofChat), { A: "of-project", B: "of-row", C: "of-chat" });
  assert.deepEqual(new Set(open().secretValues(ofChat)), new Set(["of-project", "of-chat"]));
  assert.equal(open().resolve(chatScopes("/my repo", "", "chat-2")).C, "of-project");
  assert.deepEqual(open().resolve(chatScopes("/my repo/nested", "wt-1", "chat-1")), {});
});

test("a secret is in no list and no file, and comes out only when asked for", (t) => {
  const { store, file, written } = setUp(t);
  store.set(project, " KEY ", "first");
  store.set(project, "PORT", "3000", { secret: false });
  assert.deepEqual(store.set(project, "KEY", "hunter22"), { ok: true, replaced: true });
  assert.deepEqual(store.list(project), [
    { name: "KEY", secret: true, value: "" },
    { name: "PORT", secret: false, value: "3000" },
  ]);
  assert.deepEqual([written().includes("hunter22"), statSync(file).mode & 0o777], [false, 0o600]);
  assert.equal(store.reveal(project, "KEY"), "hunter22");

  store.setSecret(project, "KEY", false);
  store.setSecret(project, "PORT", true);
  assert.deepEqual(
    store.list(project).map(({ value }) => value),
    ["hunter22", ""],
  );
  assert.ok(!written().includes("3000"));
});

test("what can't be set is refused with a sentence", (t) => {
  const { store, dir } = setUp(t);
  const cases: [answer: object, error: string][] = [
    [
      store.set(project, "1A", "x"),
      "A name is letters, digits and underscores, and cannot start with a digit.",
    ],
    [store.set(project, " path", "x"), "path is managed by Tamsel and cannot be set here."],
    [store.set(project, "GROK_HOME", "x"), "GROK_HOME is managed by Tamsel and cannot be set here."],
    [store.set(project, "A", ""), "A value is needed."],
    [store.set(project, "A", "a\0b"), "A value cannot hold a null character."],
    [store.set({ chatId: "chat-1" }, "A", "x"), "No project to attach this to."],
    [store.setSecret(project, "A", true), "That variable is gone."],
    [store.remove(project, "A"), "That variable is gone."],
  ];
  for (const [answer, error] of cases) assert.deepEqual(answer, { ok: false, error });
  assert.deepEqual(readdirSync(dir), []);
});

test("a change that the disk doesn't take is in force, and is not reported as saved", (t) => {
  const { store, file } = setUp(t);
  store.set(project, "OLD", "1");
  rmSync(file);
  mkdirSync(file);
  const answers = [
    store.set(project, "PORT", "3000", { secret: false }),
    store.setSecret(project, "PORT", true),
    store.importDotenv(project, "HOST=here"),
    store.remove(project, "OLD"),
  ];
  for (const answer of answers) assert.match(answer.ok ? "" : answer.error, /only until you quit/);
  assert.deepEqual(store.resolve([project]), { PORT: "3000", HOST: "here" });
});

test("while the secret store is locked no secret is written in clear, and none is lost", (t) => {
  const { store, state, open, written } = setUp(t);
  store.set(project, "KEY", "broad", { secret: false });
  store.set(chat, "KEY", "hunter22");
  state.locked = true;

  const answers = [
    store.set(chat, "NEW", "in-clear"),
    store.setSecret(project, "KEY", true),
    store.setSecret(chat, "KEY", false),
  ];
  assert.deepEqual(
    answers.map(({ ok }) => ok),
    [false, false, false],
  );
  store.set(chat, "PORT", "1", { secret: false });
  assert.deepEqual(store.resolve(ofChat), { KEY: "broad", PORT: "1" });
  assert.ok(!written().includes("in-clear"));

  state.locked = false;
  assert.deepEqual(open().resolve(ofChat), { KEY: "hunter22", PORT: "1" });
});

test("an import guesses by the name, keeps what the user chose, and names what it skipped", (t) => {
  const { store, open } = setUp(t);
  store.set(project, "CHOSEN", "old", { secret: false });
  const answer = store.importDotenv(project, "db_port=5432\nTOKEN=abc\nCHOSEN=new\nHOME=/x\nEMPTY=");
  assert.deepEqual(answer, { ok: true, added: 2, updated: 1, skipped: ["HOME", "EMPTY"] });
  assert.deepEqual(
    open()
      .list(project)
      .map(({ value }) => value),
    ["new", "5432", ""],
  );
  assert.equal(store.importDotenv(project, "# nothing").ok, false);
});

test("an earlier version's key wins and is kept in step, and its secrets in clear get protected", (t) => {
  const [oldKey, newKey] = ['["ws","/my repo","wt-1"]', '["wt","/my repo","wt-1"]'];
  const bucket = (value: string) => ({ vars: [{ name: "KEY", value }] });
  for (const order of [
    [oldKey, newKey],
    [newKey, oldKey],
  ]) {
    const { store, written, keys } = setUp(
      t,
      Object.fromEntries(order.map((key) => [key, bucket(key === oldKey ? "latest" : "stale")])),
    );
    store.set(chat, "OTHER", "x");
    const { scopes } = JSON.parse(written());
    assert.deepEqual([store.reveal(row, "KEY"), written().includes("latest")], ["latest", false]);
    assert.deepEqual(scopes[oldKey], scopes[newKey]);

    store.remove(row, "KEY");
    assert.deepEqual(keys(), ['["chat","/my repo","chat-1"]']);
  }
});

test("variables move with their project, and no other's do", (t) => {
  const { store, open } = setUp(t);
  for (const scope of [project, row, chat, { repoPath: "/my repo 2" }]) store.set(scope, "A", "x");
  assert.equal(store.moveRepoPath("/my repo", "/moved"), 5);
  const counts = (repoPath: string) =>
    chatScopes(repoPath, "wt-1", "chat-1").map((scope) => open().list(scope).length);
  assert.deepEqual(["/moved", "/my repo", "/my repo 2"].map(counts), [
    [1, 1, 1],
    [0, 0, 0],
    [1, 0, 0],
  ]);
});

test("a file that is damaged or from a newer version is kept aside, and reported without its content", (t) => {
  for (const content of ['{"value": hunter22', '{"version": 2, "scopes": {"hunter22": {}}}']) {
    const { store, dir, state } = setUp(t, content);
    store.set(project, "A", "b");
    const aside = readdirSync(dir).find((name) => name !== "agent-env.json");
    assert.equal(readFileSync(join(dir, aside!), "utf8"), content);
    assert.deepEqual(
      state.reports.map((report) => report.includes("hunter22")),
      [false],
    );
  }
});
