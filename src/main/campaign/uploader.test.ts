import assert from "node:assert/strict";
import { existsSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { type Bundle, campaignFrom, createUploader } from "./uploader.ts";

const id = (digit: number) => `0b0e7f0c-0000-4000-8000-00000000000${digit}`;

function open(t: TestContext) {
  const clock = turnedClock();
  const folder = scratchFolder(t);
  const computer = { idleSeconds: 600, isPipelineIdle: true, isBlocked: false };
  const offered: string[] = [];
  const upload = { send: (_bundle: Bundle, _signal: AbortSignal): Promise<unknown> => Promise.resolve() };
  const uploader = createUploader({
    clock,
    log() {},
    upload(bundle, signal) {
      offered.push(bundle.dictationId);
      return upload.send(bundle, signal);
    },
    idleSeconds: () => computer.idleSeconds,
    isPipelineIdle: () => computer.isPipelineIdle,
    isBlocked: () => computer.isBlocked,
  });
  const until = new Date(clock.now() + 3_600_000).toISOString();
  uploader.setFolder(folder);
  uploader.setCampaign({ enabled: true, campaignId: "c", enabledUntil: until, idleSeconds: 300 });
  function dictate(digit: number, age = digit) {
    for (const ending of ["flac", "json.gz"]) {
      const file = join(folder, `${id(digit)}.${ending}`);
      writeFileSync(file, "sound");
      utimesSync(file, 1000 - age, 1000 - age);
    }
  }
  return { uploader, clock, folder, computer, offered, upload, dictate };
}

test("a campaign is on only while it names itself and its end lies ahead", () => {
  const soon = new Date(2000).toISOString();
  const cases: [sent: object | null, isOn: boolean][] = [
    [{ enabled: true, campaignId: "c", enabledUntil: soon }, true],
    [{ enabled: "yes", campaignId: "c", enabledUntil: soon }, false],
    [{ enabled: true, campaignId: "", enabledUntil: soon }, false],
    [{ enabled: true, campaignId: "c", enabledUntil: new Date(0).toISOString() }, false],
    [null, false],
  ];
  for (const [sent, isOn] of cases) assert.equal(campaignFrom(sent, 1000).enabled, isOn);
  assert.equal(campaignFrom({ idleSeconds: 30 }, 0).idleSeconds, 120);
});

test("only whole bundles go, the oldest first, and nothing while somebody is at work", async (t) => {
  const { uploader, folder, computer, offered, dictate } = open(t);
  dictate(1, 5);
  dictate(2, 9);
  writeFileSync(join(folder, `${id(3)}.json.gz`), "half");
  writeFileSync(join(folder, "notes.json.gz"), "not a bundle");
  symlinkSync("/etc/hostname", join(folder, `${id(3)}.flac`));

  for (const [fact, value] of Object.entries({ idleSeconds: 299, isPipelineIdle: false, isBlocked: true })) {
    const before = { ...computer };
    Object.assign(computer, { [fact]: value });
    assert.equal(await uploader.tick(), "gated", fact);
    Object.assign(computer, before);
  }
  const outcomes = [await uploader.tick(), await uploader.tick(), await uploader.tick()];
  assert.deepEqual(
    [outcomes, offered],
    [
      ["uploaded", "uploaded", "empty"],
      [id(2), id(1)],
    ],
  );
  assert.equal(readdirSync(folder).length, 3);
});

test("a sign of use ends the upload, which begins anew, and a refusal is tried ever more seldom", async (t) => {
  const { uploader, clock, folder, offered, upload, dictate } = open(t);
  dictate(1);
  upload.send = (_, signal) =>
    new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  const running = uploader.tick();
  await until(() => offered.length === 1);
  assert.equal(uploader.abort(), true);
  assert.equal(await running, "aborted");

  upload.send = async () => Promise.reject(new Error("HTTP 503"));
  const outcomes = [];
  for (const wait of [0, 29_999, 1, 59_999, 1]) {
    await clock.turn(wait);
    outcomes.push(await uploader.tick());
  }
  assert.deepEqual(outcomes, ["retry", "empty", "retry", "empty", "retry"]);
  assert.ok(existsSync(join(folder, `${id(1)}.flac`)));
});

test("a campaign asks one account, and ends for whoever signs in next", async (t) => {
  const { uploader, folder, offered, dictate } = open(t);
  uploader.setFolder(scratchFolder(t));
  uploader.setFolder(folder);
  dictate(1);
  assert.deepEqual([await uploader.tick(), offered], ["gated", []]);
});

test("a bundle that is still there after its upload is offered once", async (t) => {
  const { uploader, dictate } = open(t);
  dictate(1);
  assert.equal(await uploader.tick(), "uploaded");
  dictate(1);
  assert.equal(await uploader.tick(), "empty");
});
