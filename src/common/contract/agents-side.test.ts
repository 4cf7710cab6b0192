import assert from "node:assert/strict";
import test from "node:test";
import { zpAgent } from "./agents.ts";
import { zpVoice } from "./voice.ts";

test("what a page passes and hears is put into the form the other side expects", () => {
  const { writeTerminal, resizeTerminal, writeShell, resizeShell, setComposerFocus } = zpAgent.members;
  const { previewDetach, previewWindowDrag, previewAttach, previewWindowFocus } = zpAgent.members;
  const voice = zpVoice.members;
  const at = { x: 4, y: 5 };

  const cases: [name: string, actual: unknown[] | null, expected: unknown][] = [
    ["terminal input", writeTerminal.send("t", "ls\r"), { id: "t", data: "ls\r" }],
    ["terminal size", resizeTerminal.send("t", 120, 36), { id: "t", cols: 120, rows: 36 }],
    ["shell input", writeShell.send("s", "ls\r"), { id: "s", data: "ls\r" }],
    ["shell size", resizeShell.send("s", 120, 36), { id: "s", cols: 120, rows: 36 }],

    ["attach", previewAttach.send("p"), { id: "p" }],
    ["window focus", previewWindowFocus.send("p"), { id: "p" }],
    ["detach from the menu", previewDetach.send("p"), { id: "p", at: null }],
    ["detach by dragging", previewDetach.send("p", at), { id: "p", at }],
    ["drag", previewWindowDrag.send("p", at), { id: "p", at, done: false }],
    ["drop without a point", previewWindowDrag.send("p", undefined, 1), { id: "p", at: null, done: true }],
    ["composer left", setComposerFocus.send(""), false],
    ["composer entered", setComposerFocus.send({}), true],

    ["key", voice.setKey.send("k"), { key: "k" }],
    ["sample", voice.sample.send("cedar"), { voice: "cedar" }],
    [
      "call",
      voice.startCall.send("v=0", undefined, "Headset", "notes"),
      { sdp: "v=0", voice: undefined, mic: "Headset", memory: "notes" },
    ],
    ["think", voice.think.send("why?", "chats"), { question: "why?", context: "chats" }],
    ["remember", voice.remember.send("tea"), { text: "tea" }],
    ["usage summary", voice.usageSummary.send(30), { days: 30 }],
    ["live talk", voice.reminders.live.send(true), { live: true }],
    ["voice clips", voice.lock.enroll.send(["a", "b", "c"]), { clips: ["a", "b", "c"] }],
    ["voice lock", voice.lock.setOn.send(false), { on: false }],
    ["voice check", voice.lock.check.send("a"), { pcm: "a" }],
    ["watch the pointer", voice.screen.watch.send(true), { on: true }],
    ["grant", voice.macWorker.grant.send("chat-1"), { chatId: "chat-1" }],
    ["revoke", voice.macWorker.revoke.send("chat-1"), { chatId: "chat-1" }],
    ["end control", voice.control.end.send("talk"), { reason: "talk" }],

    ["app in front", voice.onAppFront.hear({ front: true }), true],
    ["app behind", voice.onAppFront.hear({ front: false }), false],
    ["app front left open", voice.onAppFront.hear({}), false],
    ["app front without a record", voice.onAppFront.hear(undefined), false],
  ];
  for (const [name, actual, expected] of cases) assert.deepEqual(actual, [expected], name);
});
