import assert from "node:assert/strict";
import { test } from "node:test";
import type { MediaAccess } from "../../../platform/desktop.ts";
import { unfinishedSetup } from "./unfinished-setup.ts";

const MODEL = { appleSpeech: { macos_ok: true, available: true } };

test("an older set-up lacks only what is surely missing", async () => {
  const cases: [
    facts: { microphone?: MediaAccess; isReady?: boolean; accessibility?: boolean | Error; model?: object },
    lack: string | null,
  ][] = [
    [{ microphone: "denied", isReady: false }, "permissions"],
    [{ isReady: false, accessibility: false }, null],
    [{ accessibility: new Error("It can't say."), model: { ready: true } }, null],
    [{ accessibility: false }, "permissions"],
    [{ model: MODEL }, "speech-model"],
    [{ model: { ...MODEL, present: true } }, null],
    [{ model: { ...MODEL, ready: true } }, null],
    // The speech model can't be had here, so the screen that fetches it would wait for ever.
    [{ model: { appleSpeech: { macos_ok: true, available: false } } }, null],
    [{}, null],
  ];
  for (const [{ microphone = "granted", isReady = true, accessibility = true, model }, lack] of cases) {
    const found = await unfinishedSetup({
      permissions: { mediaAccess: () => microphone },
      backend: {
        waitForBackendPermissionCheck: async () => isReady,
        async backendPermissionStatus() {
          if (accessibility instanceof Error) throw accessibility;
          return { accessibility };
        },
        backendRequest: async () => (model ? { status: 200, data: model } : { status: 0 }),
      },
    });
    assert.equal(found, lack);
  }
});
