import { assert, test } from "../../../test/pages/harness.ts";
import type { InstallBridge } from "../../platform/page-transport.ts";
import { fakeTransport, pageErrors } from "./bridge.fixture.ts";
import { install as installDashboard } from "./dashboard-bridge.ts";
import { install as installOnboarding } from "./onboarding-bridge.ts";
import { install as installSmallWindow } from "./small-windows-bridge.ts";

function objectsOf(install: InstallBridge, kind: string): string[] {
  const { transport, exposed } = fakeTransport({ kind });
  install(transport);
  return Object.keys(exposed).sort();
}

test("every page has its own objects, whatever it was started with", () => {
  const dashboard = [
    "zpAgent",
    "zpBackend",
    "zpConnectors",
    "zpDash",
    "zpMicrophone",
    "zpRemote",
    "zpScheduler",
    "zpVoice",
    "zpWebView",
    "zpWindowsDictation",
  ];
  const cases: [kind: string, install: InstallBridge, objects: string[]][] = [
    ["dashboard", installDashboard, dashboard],
    ["onboarding", installOnboarding, ["zp", "zpBackend"]],
    ["menubar", installSmallWindow, ["zpBackend", "zpMenu"]],
    ["meeting-pill", installSmallWindow, ["zpMeetingPill"]],
    ["critical-battery", installSmallWindow, ["zpCriticalBattery"]],
  ];
  for (const [kind, install, objects] of cases) assert.deepEqual(objectsOf(install, kind), objects, kind);
});

test("an object that can't be exposed costs the dashboard no other", () => {
  const exposed: string[] = [];
  const { transport } = fakeTransport({
    expose(name) {
      if (name === "zpBackend") throw new Error("taken");
      exposed.push(name);
    },
  });
  assert.deepEqual(
    pageErrors(() => installDashboard(transport)),
    ["taken"],
  );
  assert.equal(exposed.length, objectsOf(installDashboard, "dashboard").length - 1);
});

test("the dashboard's objects know the computer, the output modes and where files lie", () => {
  const modes = { modes: [], defaultMode: "build", legacyModes: { plan: "planner" } };
  const { transport, exposed } = fakeTransport({
    os: "win32",
    startArguments: [`--zp-agent-modes=${encodeURIComponent(JSON.stringify(modes))}`],
    pathOfFile: (file) => (file instanceof File ? `/home/${file.name}` : ""),
  });
  installDashboard(transport);
  const { zpDash, zpAgent } = exposed as Pick<Window, "zpDash" | "zpAgent">;

  assert.equal(zpDash.platform, "win32");
  assert.equal(zpDash.filePath(new File([], "notes.md")), "/home/notes.md");
  assert.equal(zpAgent.filePath({}), "");
  assert.equal(zpAgent.defaultMode, "build");
  assert.deepEqual(zpAgent.legacyModes, { plan: "planner" });
});

test("onboarding offers dictation unless an argument says that this computer can't", () => {
  const cases: [startArguments: string[], supported: boolean, installed: boolean][] = [
    [[], true, false],
    [["--zp-dictation-supported=1", "--zp-dictation-assets=1"], true, true],
    [["--zp-dictation-supported=0", "--zp-dictation-assets=10"], false, false],
  ];
  for (const [startArguments, supported, installed] of cases) {
    const { transport, exposed } = fakeTransport({ kind: "onboarding", startArguments });
    installOnboarding(transport);
    const { dictationSupported, dictationAssetsInstalled } = exposed.zp as Window["zp"];
    assert.deepEqual([dictationSupported, dictationAssetsInstalled], [supported, installed]);
  }
});
