import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import type { MediaAccess } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { createPermissions } from "./index.ts";

function onMac(t: TestContext) {
  const happened: string[] = [];
  const state = {
    microphone: "denied" as MediaAccess,
    isBackendUp: true,
    openExits: 0,
    dictationState: "idle",
  };
  const [focus, events] = [new Signal<[never]>(), new Signal<[never]>()];
  const never = new Signal<[]>().listen;
  const host = hostIn(scratchFolder(t), {
    os: "darwin",
    desktop: {
      app: { onActivate: never, onDidBecomeActive: never },
      windows: { onFocus: focus.listen },
      shell: { openExternal: async () => void happened.push("shell") },
      permissions: {
        mediaAccess: () => state.microphone,
        askForMicrophone: async () => happened.push("asked") < 0,
      },
    },
  });
  const permissions = createPermissions(host, {
    async run({ args }) {
      happened.push(args[0]!.split("Privacy_")[1]!);
      return { ok: state.openExits === 0, code: state.openExits, stdout: "", stderr: "" };
    },
    backend: {
      activity: () => ({
        dictationState: state.dictationState,
        meetingRecordingId: null,
        modelDownloadInProgress: false,
      }),
      backendPermissionStatus: async () =>
        state.isBackendUp ? { accessibility: false } : assert.fail("down"),
      backendRequest: async () => ({
        status: state.isBackendUp && happened.push("prompt") ? 200 : 0,
        data: null,
      }),
      child: () => ({}) as never,
      ensureBackend: assert.fail,
      restartBackend: () => happened.push("restart"),
      onEvent: events.listen,
    },
  });
  const { request } = callsFrom("dashboard", (registry) => permissions.operations?.(registry));
  return {
    state,
    call: (name: string) => request(`zpDash.${name}`),
    comeBack: () => focus.emit({} as never),
    backendEvent: () => events.emit({} as never),
    happened: () => happened.splice(0),
  };
}

test("the microphone is asked for only where the system still asks, and a refusal leads to its pane", async (t) => {
  const { state, call, happened } = onMac(t);
  const cases: [MediaAccess, openExits: number, string[]][] = [
    ["granted", 0, []],
    ["restricted", 0, ["Microphone"]],
    ["not-determined", 0, ["asked", "Microphone"]],
    ["denied", 1, ["Microphone", "shell"]],
  ];
  for (const [microphone, openExits, wanted] of cases) {
    Object.assign(state, { microphone, openExits });
    assert.deepEqual([await call("requestMic"), happened()], [true, wanted], microphone);
  }
});

test("Accessibility is prompted for once, and a backend that is down is no denial", async (t) => {
  const { state, call, happened } = onMac(t);
  state.isBackendUp = false;
  assert.deepEqual(await call("permStatus"), {
    microphone: "denied",
    screen: "denied",
    accessibility: "unknown",
  });
  await call("openAccessibility");
  state.isBackendUp = true;
  await call("openAccessibility");
  await call("openAccessibility");
  assert.deepEqual(happened(), ["Accessibility", "prompt", "Accessibility"]);
});

test("coming back from a grant restarts the backend once, and never under a dictation", async (t) => {
  const { state, call, comeBack, backendEvent, happened } = onMac(t);
  await call("openMeetingCaptureSettings");
  comeBack();
  await call("openScreenRecordingSettings");
  backendEvent();
  state.dictationState = "recording";
  comeBack();
  assert.deepEqual(happened(), ["ScreenCapture", "ScreenCapture"]);
  state.dictationState = "idle";
  backendEvent();
  comeBack();
  assert.deepEqual(happened(), ["restart"]);
});
