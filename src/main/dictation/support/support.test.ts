import assert from "node:assert/strict";
import { chmodSync, existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { systemClock } from "../../base/clock.ts";
import { createSpeechEngine } from "./speech-engine.ts";
import { type ProbeAnswer, type ProbeResult, probeSpeechEngine } from "./speech-probe.ts";
import { dictationSupport, type Machine } from "./support-rules.ts";

const ABLE: ProbeAnswer = {
  outcome: "answered",
  available: true,
  macos_ok: true,
  locale: "en-US",
  locale_supported: true,
  assets_installed: false,
};
const MAC: Machine = { os: "darwin", arch: "arm64", osVersion: "26.0.0" };
const READY = JSON.stringify({ type: "ready", ...ABLE });

function helperThat(t: TestContext, script: string): string {
  const helper = join(scratchFolder(t), "helper");
  writeFileSync(helper, `#!/bin/sh\n${script}\n`);
  chmodSync(helper, 0o755);
  return helper;
}

test("only a real reason takes dictation away, and the user is told which", () => {
  const failed: ProbeResult = { outcome: "failed", error: "crashed" };
  const cases: [machine: Partial<Machine>, probe: ProbeResult | null, message: string | null][] = [
    [{}, null, null],
    [{}, failed, null],
    [{ osVersion: "" }, ABLE, null],
    [{ arch: "x64" }, null, "Dictation needs macOS 26 or later on a Mac with Apple silicon."],
    [
      { osVersion: "15.5.0" },
      null,
      "Dictation needs macOS 26 or later. This Mac has macOS 15.5. Update macOS in System Settings to use it.",
    ],
    [
      {},
      { ...ABLE, available: false },
      "Apple's on-device speech is not available on this Mac, so dictation cannot run.",
    ],
    [
      {},
      { ...ABLE, locale: "fr_CA", locale_supported: false },
      "Apple's on-device speech does not support Canadian French on this Mac yet, so dictation cannot run.",
    ],
    [{ os: "linux" }, failed, "Dictation is not available on this computer."],
    [{ os: "linux" }, ABLE, null],
  ];
  for (const [machine, probe, message] of cases) {
    const support = dictationSupport({ ...MAC, ...machine }, probe);
    assert.equal(support.supported ? null : support.message, message);
  }
});

test("the helper's answer is found among its other lines, also when it exits at once", async (t) => {
  const cases: [script: string, outcome: string | RegExp][] = [
    [`echo warming up; echo '${READY}'; cat`, "answered"],
    [`printf '%s\\n' '${READY}'`, "answered"],
    ["echo no model >&2; exit 3", /^helper exited before answering \(code 3\): no model$/],
  ];
  for (const [script, outcome] of cases) {
    const result = await probeSpeechEngine(helperThat(t, script), systemClock);
    if (typeof outcome === "string") assert.equal(result.outcome, outcome);
    else assert.match("error" in result ? result.error : "", outcome);
  }
  assert.equal((await probeSpeechEngine("/nowhere/helper", systemClock)).outcome, "missing");
});

test("a silent helper is given up and killed, and asked again where only its answer tells of an engine", async (t) => {
  const clock = turnedClock();
  const lines: string[] = [];
  let changes = 0;
  const note = join(scratchFolder(t), "was-asked");
  const engine = createSpeechEngine({
    app: { os: "linux", isPackaged: false, resourcesPath: "/nowhere/build" },
    env: {
      ZP_APPLE_SPEECH_HELPER: helperThat(
        t,
        `[ -e ${note} ] && echo '${READY}' && exit; touch ${note}; trap '' TERM; while read line; do :; done; sleep 60`,
      ),
    },
    clock,
    log: (line) => lines.push(line),
    supportChanged: () => changes++,
    isQuitting: () => false,
  });
  engine.launchIsSettled();
  const probes = Promise.all([engine.probe(), engine.probe()]);
  await until(() => existsSync(note));
  assert.equal(engine.support().supported, false);
  await clock.turn(10_000);
  await probes;
  assert.match(lines[0]!, /failed: no answer within 10000 ms/);
  assert.deepEqual([engine.support().supported, changes], [true, 1]);
  // The first helper ignores SIGTERM and would run for a minute. Now it is killed.
  await clock.turn(1500);
});

test("a Mac without the speech engine is offered no dictation, nor told to update its system for it", () => {
  for (const version of ["15.5", "26.0"]) {
    const engine = createSpeechEngine({
      app: { os: "darwin", isPackaged: false, resourcesPath: "/nowhere/build" },
      env: { TAMSEL_SIMULATE_MACOS: version },
      clock: systemClock,
      log: () => {},
      supportChanged: () => {},
      isQuitting: () => false,
    });
    assert.partialDeepStrictEqual(engine.support(), {
      supported: false,
      message: "Dictation is not available on this computer.",
    });
  }
});
