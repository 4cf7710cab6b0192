import assert from "node:assert/strict";
import test from "node:test";
import { zpDash } from "./app.ts";
import { zpBackend } from "./backend.ts";
import { zpConnectors } from "./connectors.ts";
import { operations } from "./index.ts";
import { zp } from "./onboarding.ts";
import { zpRemote } from "./remote.ts";

test("what a page passes and hears is put into the form the other side expects", () => {
  const { request, onEvent } = zpBackend.members;
  const { onDictationKeyCaptured, onChatSwitch, onRadioToggle } = zpDash.members;
  const key = { type: "hotkey_capture", id: "c1", keycode: 61 } as const;
  const sent = { method: "POST", path: "/api/active", body: null, timeoutMs: 1500 };

  const cases: [name: string, actual: unknown, expected: unknown][] = [
    ["backend request", request.send("POST", "/api/active", null, 1500), [sent]],
    [
      "connector action alone",
      zpConnectors.members.request.send("state"),
      [{ action: "state", payload: {} }],
    ],
    [
      "phone refused",
      zpRemote.members.approve.send("b1", false, "Phone"),
      [{ browserId: "b1", allow: false, name: "Phone" }],
    ],
    [
      "password reset",
      zp.members.resetPassword.send("a@b.c", "123456", "secret"),
      [{ email: "a@b.c", code: "123456", password: "secret" }],
    ],
    ["set-up choice left open", zp.members.finish.send(), [{ dictation: false, notifications: false }]],
    [
      "set-up choice with values that only look true",
      zp.members.finish.send({ dictation: 1, notifications: 1 }),
      [{ dictation: true, notifications: false }],
    ],
    ["fresh agents", zp.members.agentStatus.send({ fresh: true }), [{ fresh: true }]],
    ["fresh as a text", zp.members.agentStatus.send({ fresh: "true" }), [{ fresh: false }]],

    ["captured key", onDictationKeyCaptured.hear(key), [key]],
    ["another backend event", onDictationKeyCaptured.hear({ type: "state", state: "idle" }), null],
    ["the same event for everyone else", onEvent.hear(key), [key]],
    [
      "chat switch step",
      onChatSwitch.hear({ kind: "step", dir: -1, held: true }),
      ["step", { dir: -1, held: true }],
    ],
    ["chat switch release", onChatSwitch.hear({ kind: "release" }), ["release", {}]],
    ["a push without content", onRadioToggle.hear(undefined), []],
  ];
  for (const [name, actual, expected] of cases) assert.deepEqual(actual, expected, name);
});

test("no two members share a name, and pushes share a channel only where one hears the other's", () => {
  const all = operations();
  const names = all.map((member) => member.name);
  assert.deepEqual(
    names.filter((name, place) => names.indexOf(name) !== place),
    [],
  );

  const sharing = all.flatMap((member) =>
    member.kind === "push" && member.channel !== member.name
      ? [`${member.name} hears ${member.channel}`]
      : [],
  );
  assert.deepEqual(sharing, ["zpDash.onDictationKeyCaptured hears zpBackend.onEvent"]);
});
