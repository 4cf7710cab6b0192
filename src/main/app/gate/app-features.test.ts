import assert from "node:assert/strict";
import test from "node:test";
import type { Os } from "../../../platform/desktop.ts";
import type { DictationSupport } from "../../dictation/index.ts";
import { currentAppFeatures } from "./app-features.ts";

const works: DictationSupport = { supported: true, assetsInstalled: true };
const lacks = (reason: "chip" | "macos"): DictationSupport => ({ supported: false, reason, message: "No." });
const all = { meetings: true, wren: true };

test("what is turned on follows from the computer, the onboarding and the account", () => {
  const cases: [Os, DictationSupport, flow: 1 | 2, granted: object, on: string][] = [
    ["darwin", works, 2, all, "meetings dictation dictationOffered wren"],
    ["darwin", works, 2, { meetings: "true", wren: 1 }, "dictation dictationOffered"],
    ["darwin", works, 1, {}, "meetings dictation dictationOffered"],
    ["darwin", lacks("macos"), 1, {}, "meetings"],
    ["darwin", lacks("macos"), 2, all, "wren"],
    ["linux", lacks("chip"), 1, all, "wren"],
    ["win32", lacks("chip"), 1, all, "dictation dictationOffered"],
  ];
  for (const [os, support, flow, granted, on] of cases) {
    const features = currentAppFeatures(
      {
        account: { features: () => ({ ...granted }) },
        flags: { onboardedFlow: () => flow, onboardedWithDictation: () => true },
      },
      support,
      os === "win32" ? { isChosen: () => true } : null,
    );
    const turnedOn = Object.entries(features).flatMap(([name, value]) => (value === true ? [name] : []));
    assert.equal(turnedOn.join(" "), on, JSON.stringify([os, support, flow, granted]));
  }
});
