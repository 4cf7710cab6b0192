import assert from "node:assert/strict";
import test from "node:test";
import type { UpdateInfo } from "../../common/contract/records/app.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerUpdateOperations } from "./update-operations.ts";

const release = (version: string): UpdateInfo => ({
  available: true,
  current: "1.0.0",
  version,
  dmg: "",
  sha256: "",
  notes: [],
});

/** The feed offers `published`; the install goes on until `finish` is called. */
function makeUpdater(published: UpdateInfo, known: UpdateInfo | null = null) {
  const state = { newest: known, installing: false, downloaded: false, log: [] as string[] };
  const { promise: installed, resolve: finish } = Promise.withResolvers<void>();
  const { request } = callsFrom("dashboard", (registry) =>
    registerUpdateOperations(registry, {
      version: "1.0.0",
      updater: {
        check: async () => {
          state.newest = published;
          return published;
        },
        newest: () => state.newest,
        isInstalling: () => state.installing,
        isDownloadComplete: () => state.downloaded,
        showStage: (stage, version) => state.log.push(`${stage} ${version}`),
        install: async (update) => {
          state.installing = true;
          state.log.push(`install ${update.version}`);
          await installed;
          return { ok: true };
        },
      },
    }),
  );
  return { state, finish, start: () => request("zpDash.startUpdate") };
}

test("an update installs the newest release, not the one that was announced", async () => {
  const { state, finish, start } = makeUpdater(release("1.3.0"), release("1.2.0"));
  finish();
  assert.deepEqual(await start(), { ok: true });
  assert.deepEqual(state.log, ["install 1.3.0"]);
});

test("nothing on offer is nothing to install", async () => {
  const { state, start } = makeUpdater({ available: false });
  assert.deepEqual(await start(), { ok: false, error: "no update available" });
  assert.deepEqual(state.log, []);
});

test("more clicks never start a second install", async () => {
  const { state, finish, start } = makeUpdater(release("1.3.0"));
  const clicks = [start(), start()];
  await new Promise(setImmediate);
  clicks.push(start());
  state.downloaded = true;
  clicks.push(start());
  finish();
  assert.deepEqual(await Promise.all(clicks), [
    { ok: true },
    { ok: true, inProgress: true },
    { ok: true, inProgress: true, restartRequested: true, downloadComplete: false },
    { ok: true, inProgress: true, restartRequested: true, downloadComplete: true },
  ]);
  assert.deepEqual(state.log, ["install 1.3.0", "preparing 1.3.0"]);
});
