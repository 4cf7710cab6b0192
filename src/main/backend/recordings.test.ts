import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerRecordings } from "./recordings.ts";

test("only what lies in the account's own folder is played", async (t) => {
  const data = scratchFolder(t);
  const folder = join(data, "u-1");
  const files = ["u-1/call.wav", "u-10.wav", "secret.wav"].map((name) => join(data, name));
  mkdirSync(folder);
  for (const file of files) writeFileSync(file, "");
  symlinkSync(files[2]!, join(folder, "link.wav"));
  const { request } = callsFrom("dashboard", (registry) =>
    registerRecordings(registry, { folder: () => folder, files: { allow: (path) => `app:${path}` } }),
  );
  const play = (path: unknown) => request("zpDash.recordingAddress", path) as Promise<{ ok: boolean }>;
  assert.deepEqual(await play(files[0]), { ok: true, url: `app:${files[0]}` });
  const outside = [
    files[1],
    join(folder, "../secret.wav"),
    join(folder, "link.wav"),
    join(folder, "gone.wav"),
    folder,
    null,
  ];
  for (const path of outside) assert.equal((await play(path)).ok, false, String(path));
});
