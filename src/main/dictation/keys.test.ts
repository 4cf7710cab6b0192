import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Page } from "../../platform/desktop.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { freshStores } from "../base/settings.fixture.ts";
import type { SettingsStore } from "../base/settings-store.ts";
import { registerDictationKeyOperations } from "./dictation-key-operations.ts";
import { createDictionaryShortcut } from "./dictionary-shortcut.ts";
import { registerDictionaryShortcutOperations } from "./dictionary-shortcut-operations.ts";
import { createQuickAdd } from "./quick-add.ts";

const TAKEN = "Command+Shift+K";

function openSettings(t: TestContext) {
  const store = freshStores(t).settings;
  const world = {
    isDiskFull: false,
    backendAnswer: { status: 200 } as BackendResult,
    listensFor: 63,
    held: new Set<string>(),
  };
  const settings: SettingsStore = {
    ...store,
    writeSettingsOrThrow: (changes) =>
      world.isDiskFull ? assert.fail("ENOSPC") : store.writeSettingsOrThrow(changes),
  };
  const backend = {
    backendRequest: async () => world.backendAnswer,
    async setDictationKey(keycode: number) {
      if (world.backendAnswer.status === 200) world.listensFor = keycode;
      return world.backendAnswer;
    },
  };
  const shortcut = createDictionaryShortcut({
    clock: turnedClock(),
    settings,
    shortcuts: {
      register: async (key) => key !== TAKEN && Boolean(world.held.add(key)),
      unregister: (key) => world.held.delete(key),
    },
    pressed() {},
    isQuitting: () => false,
  });
  const { request } = callsFrom("dashboard", (registry) => {
    registerDictationKeyOperations(registry, { settings, backend });
    registerDictionaryShortcutOperations(registry, shortcut);
  });
  return { store, world, call: (name: string, ...sent: unknown[]) => request(`zpDash.${name}`, ...sent) };
}

test("what can't be saved is not answered as saved, and the keys that work stay the ones shown", async (t) => {
  const { world, call } = openSettings(t);
  world.isDiskFull = true;
  assert.equal(fieldsOf(await call("setDictationHotkey", { code: "F5" })).ok, false);
  assert.equal(
    fieldsOf(await call("setDictionaryShortcut", { code: "KeyJ", ctrlKey: true, altKey: true })).ok,
    false,
  );
  assert.deepEqual([world.listensFor, [...world.held]], [63, ["Control+Option+D"]]);
});

test("a dictation key is one of the table, and is stored only once the backend listens for it", async (t) => {
  const { store, world, call } = openSettings(t);
  const key = async () => Object.values(fieldsOf(fieldsOf(await call("getDictationHotkey")).hotkey)).join();
  for (const [dictationHotkey, read] of [
    [{ keycode: 99, code: "KeyQ" }, "12,KeyQ,Q"],
    [{ code: "CapsLock" }, "63,Fn,Fn"],
    [{ keycode: 63, code: "KeyQ" }, "63,Fn,Fn"],
  ]) {
    store.writeSettingsOrThrow({ dictationHotkey });
    assert.equal(await key(), read);
  }
  for (const [choice, read] of [
    [{ keycode: 0 }, "0,KeyA,A"],
    [{ code: "F20" }, "90,F20,F20"],
    [{ code: "ControlRight" }, "62,ControlRight,Right Control"],
    [{ code: "CapsLock" }, "62,ControlRight,Right Control"],
  ]) {
    await call("setDictationHotkey", choice);
    assert.equal(await key(), read);
  }
  world.backendAnswer = { status: 0, error: "backend not available" };
  assert.match(
    String(fieldsOf(await call("setDictationHotkey", { useFn: true })).error),
    /listener is not ready/,
  );
  assert.match(await key(), /ControlRight/);
});

test("a key capture needs a plain id, and passes the backend's refusal on", async (t) => {
  const { world, call } = openSettings(t);
  for (const id of ["a b", "x".repeat(81), 7]) {
    assert.deepEqual(await call("captureDictationKey", id), { ok: false, error: "Invalid key capture." });
  }
  assert.deepEqual(await call("captureDictationKey", ""), { ok: true });
  world.backendAnswer = { status: 409, data: { detail: "A recording runs." } };
  assert.deepEqual(await call("captureDictationKey", "c-1"), { ok: false, error: "A recording runs." });
});

test("a key press becomes the Dictionary shortcut, or says why not", async (t) => {
  const { world, call } = openSettings(t);
  const cases = [
    [{ key: "Shift", shiftKey: true }, "", "⌃⌥D", []],
    [{ key: "d", code: "KeyD", metaKey: true }, "Use at least two modifier keys.", "⌃⌥D", []],
    [
      { key: "F13", code: "F13", ctrlKey: true, altKey: true },
      "Use a letter, number, or function key.",
      "⌃⌥D",
      [],
    ],
    [
      { key: "K", code: "KeyK", metaKey: true, shiftKey: true },
      "That shortcut is already in use.",
      "⌃⌥D",
      ["Control+Option+D"],
    ],
    [{ key: "∆", code: "KeyJ", altKey: true, metaKey: true }, undefined, "⌘⌥J", ["Command+Option+J"]],
    [null, undefined, "Off", []],
  ] as const;
  for (const [press, ...expected] of cases) {
    await call("suspendDictionaryShortcut");
    const { error, display, pending } = fieldsOf(await call("setDictionaryShortcut", press));
    assert.deepEqual([error, display, [...world.held]], expected);
    assert.equal(pending === true, error === "");
  }
});

test("what is selected in the app in front goes to the Dictionary, and waits for no sign-in", async (t) => {
  const world = {
    user: { sub: "ada" } as object | null,
    isDictating: false,
    answer: { status: 200 } as BackendResult,
  };
  const opened: (string | undefined)[] = [];
  const sent: unknown[] = [];
  const flags = freshStores(t).flags;
  flags.markOnboarded({ dictation: true });
  const { quickAdd } = createQuickAdd(
    {
      flags,
      account: { currentUser: () => world.user } as never,
      mainWindow: {
        window: () => null,
        dashboard: () => ({}) as Page,
        openDashboard: async (view) => opened.push(view) > 0,
      },
      pages: { pushTo: (_: Page, __: unknown, payload: unknown) => void sent.push(payload) } as never,
      quit: { isQuitting: () => false } as never,
    },
    { backend: { backendRequest: async () => world.answer }, isDictating: () => world.isDictating },
  );
  world.answer.data = { text: "Kubernetes", truncated: true };
  await Promise.all([quickAdd(), quickAdd()]);
  world.answer = { status: 0, error: "late" };
  await quickAdd();
  assert.deepEqual(sent, [
    { text: "Kubernetes", truncated: true },
    { text: "", truncated: false },
  ]);

  world.isDictating = true;
  await quickAdd();
  assert.deepEqual(opened, ["dictionary", "dictionary"]);
  world.isDictating = false;
  world.user = null;
  await quickAdd();
  assert.deepEqual([opened.length, sent.length], [3, 2]);
});
