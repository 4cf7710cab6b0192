import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { createSecretStore } from "./secret-store.ts";
import { systemVault, type Vault } from "./system-vault.ts";

const SECRET = "sk-é🙂\nsecond line";

function computer(t: TestContext, { locked }: { locked: boolean }) {
  const folder = scratchFolder(t);
  const clock = turnedClock();
  const state = { locked, keys: new Map<string, string>(), made: 0, tries: 0, reports: [] as unknown[] };
  const vault: Vault = {
    put(key) {
      state.tries++;
      assert.ok(!state.locked);
      state.keys.set(`ticket-${++state.made}`, key);
      return `ticket-${state.made}`;
    },
    get(ticket) {
      state.tries++;
      return (!state.locked && state.keys.get(ticket)) || assert.fail("not to be had");
    },
  };
  const open = () =>
    createSecretStore({
      folder,
      vault,
      clock,
      report: (_source, error) => state.reports.push(error),
    });
  return { folder, keyFile: join(folder, "secret-key.json"), clock, state, open };
}

test("the system's store holds the key, and no file does", (t) => {
  const { keyFile, state, open } = computer(t, { locked: false });
  const encrypted = open().encrypt(SECRET);
  assert.deepEqual([open().decrypt(encrypted), open().protection()], [SECRET, "system"]);
  assert.ok(!readFileSync(keyFile, "utf8").includes(state.keys.get("ticket-1")!));
  assert.notEqual(open().encrypt(SECRET), encrypted);
});

test("without one an owner-only file does, with a key that no other computer has", (t) => {
  const { keyFile, state, open } = computer(t, { locked: true });
  const encrypted = open().encrypt(SECRET);
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
  state.locked = false;
  assert.deepEqual([open().decrypt(encrypted), open().protection()], [SECRET, "key-file"]);

  const other = computer(t, { locked: true }).open();
  other.encrypt("its own");
  assert.equal(other.decrypt(encrypted), null);
});

test("a text that was changed or cut short reads as nothing", (t) => {
  const store = computer(t, { locked: true }).open();
  const bytes = Buffer.from(store.encrypt(SECRET), "base64");
  const flipped = Buffer.from(bytes.map((byte, at) => (at === 14 ? byte ^ 1 : byte)));
  for (const damaged of [flipped, bytes.subarray(0, 20), Buffer.alloc(0)]) {
    assert.equal(store.decrypt(damaged.toString("base64")), null);
  }
});

test("while the system's store is locked nothing is encrypted, and nothing is lost", async (t) => {
  const { clock, state, open } = computer(t, { locked: false });
  const encrypted = open().encrypt(SECRET);
  state.locked = true;
  const store = open();
  assert.equal(store.decrypt(encrypted), null);
  assert.throws(() => store.encrypt("new"), /locked/);

  state.locked = false;
  await clock.turn(60_000);
  assert.equal(store.decrypt(encrypted), SECRET);
});

test("a locked store is not asked for each of many secrets, and is again once the user had time to unlock it", async (t) => {
  const { clock, state, open } = computer(t, { locked: false });
  const earlier = open().encrypt(SECRET);
  state.locked = true;
  const store = open();
  assert.throws(() => store.encrypt("first"), /locked/);
  const { tries } = state;
  for (const text of ["second", "third"]) assert.throws(() => store.encrypt(text), /locked/);
  assert.equal(state.tries, tries);

  state.locked = false;
  await clock.turn(3_000);
  assert.deepEqual([store.decrypt(store.encrypt("new")), store.decrypt(earlier)], ["new", SECRET]);
});

test("a key that is gone or damaged gives way to a new one, and its file is kept", (t) => {
  for (const loss of ["gone", "damaged"]) {
    const { folder, keyFile, state, open } = computer(t, { locked: false });
    open().encrypt(SECRET);
    if (loss === "gone") state.keys.clear();
    else writeFileSync(keyFile, "{");

    const encrypted = open().encrypt("new");
    assert.deepEqual(
      [open().decrypt(encrypted), readdirSync(folder).length, state.reports.length],
      ["new", 2, 1],
    );
  }
});

test("a key that can't be saved is not used", (t) => {
  const { keyFile, open } = computer(t, { locked: true });
  mkdirSync(`${keyFile}.${process.pid}.tmp`);
  assert.throws(() => open().encrypt(SECRET), /could not be saved/);
});

test("on no system does the key stand on a command line", () => {
  const key = Buffer.alloc(32, 7);
  const holdsKey = (text = "") => text.includes(key.toString("hex")) || text.includes(key.toString("base64"));
  for (const os of ["darwin", "linux", "win32"] as const) {
    const seen: boolean[] = [];
    systemVault(os, {}, (_command, args, input) => {
      seen.push(holdsKey(args.join(" ")), holdsKey(input));
      return "";
    }).put(key.toString("hex"));
    assert.deepEqual(seen, [false, true], os);
  }
});
