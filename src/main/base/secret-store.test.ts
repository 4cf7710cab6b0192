import assert from "node:assert/strict";
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { createSecretStore } from "./secret-store.ts";
import { hostOs } from "./system.ts";
import { systemVault, type Vault } from "./system-vault.ts";

const SECRET = "sk-é🙂\nsecond line";

function computer(t: TestContext, { locked }: { locked: boolean }) {
  const folder = scratchFolder(t);
  const clock = turnedClock();
  const state = {
    locked,
    keys: new Map<string, string>(),
    made: 0,
    tries: 0,
    refusals: 0,
    reports: [] as unknown[],
  };
  const vault: Vault = {
    async put(key) {
      state.tries++;
      assert.ok(!state.locked);
      state.keys.set(`ticket-${++state.made}`, key);
      return `ticket-${state.made}`;
    },
    async get(ticket) {
      state.tries++;
      return (!state.locked && state.keys.get(ticket)) || assert.fail("not to be had");
    },
  };
  async function open() {
    const store = createSecretStore({
      folder,
      vault,
      clock,
      report: (_source, error) => state.reports.push(error),
    });
    store.onRefused(() => void state.refusals++);
    await store.unlock();
    return store;
  }
  return { folder, keyFile: join(folder, "secret-key.json"), clock, state, open };
}

test("the system's store holds the key, and no file does", async (t) => {
  const { keyFile, state, open } = computer(t, { locked: false });
  const encrypted = (await open()).encrypt(SECRET);
  assert.equal((await open()).decrypt(encrypted), SECRET);
  assert.ok(!readFileSync(keyFile, "utf8").includes(state.keys.get("ticket-1")!));
  assert.notEqual((await open()).encrypt(SECRET), encrypted);
});

test("without one an owner-only file does, with a key that no other computer has", async (t) => {
  const { keyFile, state, open } = computer(t, { locked: true });
  const encrypted = (await open()).encrypt(SECRET);
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
  state.locked = false;
  assert.deepEqual([(await open()).decrypt(encrypted), state.made], [SECRET, 0]);

  const other = await computer(t, { locked: true }).open();
  other.encrypt("its own");
  assert.equal(other.decrypt(encrypted), null);
});

test("a text that was changed or cut short reads as nothing", async (t) => {
  const store = await computer(t, { locked: true }).open();
  const bytes = Buffer.from(store.encrypt(SECRET), "base64");
  const flipped = Buffer.from(bytes.map((byte, at) => (at === 14 ? byte ^ 1 : byte)));
  for (const damaged of [flipped, bytes.subarray(0, 20), Buffer.alloc(0)]) {
    assert.equal(store.decrypt(damaged.toString("base64")), null);
  }
});

test("a locked store loses nothing, is not asked for each of many secrets, and is told of once", async (t) => {
  const { clock, state, open } = computer(t, { locked: false });
  const encrypted = (await open()).encrypt(SECRET);
  state.locked = true;
  const store = await open();
  const { tries } = state;
  for (let secret = 0; secret < 3; secret++) {
    assert.equal(store.decrypt(encrypted), null);
    assert.throws(() => store.encrypt("new"), /locked/);
    assert.equal(await store.unlock(), false);
  }
  assert.deepEqual([store.isLocked(), state.tries, state.refusals], [true, tries, 1]);
  await clock.turn(60_000);
  assert.equal(store.decrypt(encrypted), null);
  assert.equal(await store.unlock(), false);
  assert.deepEqual([state.tries > tries, state.refusals], [true, 1]);

  state.locked = false;
  await clock.turn(2_000);
  assert.equal(await store.unlock(), true);
  assert.deepEqual([store.decrypt(encrypted), store.decrypt(store.encrypt("new"))], [SECRET, "new"]);
});

test("while the key's file can't be opened, no other key takes its place", {
  skip: hostOs() === "win32",
}, async (t) => {
  const { keyFile, open } = computer(t, { locked: true });
  const encrypted = (await open()).encrypt(SECRET);
  const key = readFileSync(keyFile);
  rmSync(keyFile);
  symlinkSync(keyFile, keyFile);
  const store = await open();
  assert.deepEqual([store.isLocked(), readlinkSync(keyFile)], [true, keyFile]);
  rmSync(keyFile);
  writeFileSync(keyFile, key);
  assert.equal(store.decrypt(encrypted), SECRET);
});

test("a key that is gone or damaged gives way to a new one, and its file is kept", async (t) => {
  for (const loss of ["gone", "damaged"]) {
    const { folder, keyFile, state, open } = computer(t, { locked: false });
    (await open()).encrypt(SECRET);
    if (loss === "gone") state.keys.clear();
    else writeFileSync(keyFile, "{");

    const encrypted = (await open()).encrypt("new");
    assert.deepEqual(
      [(await open()).decrypt(encrypted), readdirSync(folder).length, state.reports.length],
      ["new", 2, 1],
    );
  }
});

test("a key that can't be saved is not used", async (t) => {
  const { keyFile, open } = computer(t, { locked: true });
  mkdirSync(`${keyFile}.${process.pid}.tmp`);
  assert.equal((await open()).isLocked(), true);
});

test("on no system does the key stand on a command line", async () => {
  const key = Buffer.alloc(32, 7);
  const holdsKey = (text = "") => text.includes(key.toString("hex")) || text.includes(key.toString("base64"));
  for (const os of ["darwin", "linux", "win32"] as const) {
    const seen: boolean[] = [];
    await systemVault(os, {}, async (_command, args, input) => {
      seen.push(holdsKey(args.join(" ")), holdsKey(input));
      return "";
    }).put(key.toString("hex"));
    assert.deepEqual(seen, [false, true], os);
  }
});
