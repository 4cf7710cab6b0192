import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../../../test/clock.ts";
import { until } from "../../../../../test/until.ts";
import type { AppWindow, KeyPress, Page, Shortcuts } from "../../../../platform/desktop.ts";
import { Signal } from "../../../../platform/signal.ts";
import { createPageRegistry } from "../../../base/page-registry.ts";
import { freshStores } from "../../../base/settings.fixture.ts";
import { createDictionaryShortcut } from "../../../dictation/dictionary-shortcut.ts";
import { createArrowKeys } from "./arrow-keys.ts";
import { registerChatNavigation } from "./chat-navigation.ts";
import { createChatSwitchKeys } from "./chat-switch-keys.ts";

function windowWithPreview() {
  const keys = { dashboard: new Signal<[KeyPress]>(), preview: new Signal<[KeyPress]>() };
  const blurred = new Signal<[AppWindow]>();
  const told: string[] = [];
  const pageWith = ({ listen }: Signal<[KeyPress]>) =>
    ({
      watchKeys: (_takes, listener) => listen(listener),
      send: (_channel, payload) => void told.push(Object.values(payload as object).join(" ")),
      isDestroyed: () => false,
    }) as Page;
  const pages = [pageWith(keys.dashboard), pageWith(keys.preview)];
  const window = { views: () => pages } as AppWindow;
  const chatSwitch = createChatSwitchKeys({
    os: "darwin",
    windows: { onBlur: blurred.listen },
    mainWindow: { window: () => window, dashboard: () => pages[0]! },
    registry: createPageRegistry(),
  });
  const key = (type: KeyPress["type"], name: string, meta: boolean) =>
    keys.preview.emit({ type, key: name, meta } as KeyPress);
  return { chatSwitch, window, keys, told, key, blur: () => blurred.emit(window) };
}

test("a held switcher ends once, in whichever page the keyboard is, and then no key is watched any more", () => {
  const endings: [end: (made: ReturnType<typeof windowWithPreview>) => void, told: string[]][] = [
    [({ key }) => key("up", "Meta", false), ["release"]],
    [({ key }) => key("down", "a", false), ["release"]],
    [({ key }) => key("down", "Escape", true), ["cancel"]],
    [({ blur }) => blur(), ["cancel"]],
    [({ chatSwitch }) => chatSwitch.chatSwitchDone(), []],
  ];
  for (const [end, expected] of endings) {
    const made = windowWithPreview();
    const { chatSwitch, window, keys, told, key, blur } = made;
    chatSwitch.stepChatSwitch(1, window, true);
    key("up", "`", true);
    chatSwitch.stepChatSwitch(-1, window, true);
    end(made);
    assert.deepEqual([keys.dashboard.hasListeners, keys.preview.hasListeners], [false, false]);
    blur();
    assert.deepEqual(told, ["step 1 true", "step -1 true", ...expected]);
  }
});

test("the mouse holds nothing, and another window in front keeps the key", () => {
  const { chatSwitch, window, keys, told } = windowWithPreview();
  chatSwitch.stepChatSwitch(1, {} as AppWindow, true);
  chatSwitch.stepChatSwitch(1, window, false);
  assert.deepEqual([told, keys.dashboard.hasListeners], [["step 1 false"], false]);
});

test("the menu gets its keys back from a recording that is never ended", async () => {
  const clock = turnedClock();
  const blurred = new Signal<[AppWindow]>();
  const registry = createPageRegistry();
  const ignoring: boolean[] = [];
  const page = { isAppPage: true, setIgnoreMenuShortcuts: (on) => void ignoring.push(on) } as Page;
  const capture = () =>
    registry.receiver.request(
      { page, kind: "dashboard", isTopFrame: true, url: "" },
      "zpDash.setChatNavigationCapture",
      [true],
    );
  registerChatNavigation(registry, {
    os: "linux",
    clock,
    shortcuts: {} as Shortcuts,
    windows: { focused: () => null, onFocus: new Signal<[AppWindow]>().listen, onBlur: blurred.listen },
  });

  await capture();
  await clock.turn(20_000);
  await capture();
  blurred.emit({} as AppWindow);
  assert.deepEqual([ignoring, clock.waiting()], [[true, false, true, false], 0]);
});

test("an arrow key is taken from macOS only while the dashboard has the keyboard and a binding needs it", async () => {
  const signals = { onFocus: new Signal<[AppWindow]>().listen, onLoadStart: new Signal().listen };
  const blurred = new Signal<[AppWindow]>();
  const page = { ...signals, onBlur: new Signal().listen, isFocused: () => true } as unknown as Page;
  const window = { views: () => [page] } as unknown as AppWindow;
  const held = new Map<string, () => void>();
  const told: unknown[] = [];
  let front: AppWindow | null = window;
  let areGlobal = false;
  const keys = createArrowKeys({
    os: "darwin",
    windows: { ...signals, onBlur: blurred.listen, focused: () => front },
    shortcuts: {
      areGlobal: async () => areGlobal,
      register: async (key, pressed) => Boolean(held.set(key, pressed)),
      unregister: (key) => void held.delete(key),
    },
    push: (_page, _operation, ...payload) => void told.push(...payload),
  });
  const previous = {
    kind: "key",
    code: "ArrowLeft",
    ctrl: true,
    alt: false,
    shift: false,
    meta: false,
  } as const;
  const wishes = { enabled: true, prefs: { previous, next: null } };
  assert.deepEqual(await keys.follow(page, wishes), { unavailable: ["ArrowLeft"] });

  areGlobal = true;
  assert.deepEqual(await keys.follow(page, wishes), { unavailable: [] });
  assert.deepEqual([...held.keys()], ["Control+ArrowLeft"]);
  held.get("Control+ArrowLeft")!();
  assert.deepEqual(told, [{ code: "ArrowLeft" }]);

  front = null;
  blurred.emit(window);
  await until(() => held.size === 0);
});

test("the Dictionary shortcut comes back from a recording by itself, and tells when the system refuses it", async (t) => {
  const { settings } = freshStores(t);
  const clock = turnedClock();
  const held = new Set(["Command+Shift+K"]);
  const shortcut = createDictionaryShortcut({
    clock,
    settings,
    shortcuts: {
      register: async (key) => !held.has(key) && Boolean(held.add(key)),
      unregister: async (key) => held.delete(key),
    },
    pressed() {},
    isQuitting: () => false,
  });
  await shortcut.resume();
  assert.equal(shortcut.suspend().registered, false);
  await clock.turn(15_000);
  assert.deepEqual(shortcut.state(), {
    accelerator: "Control+Option+D",
    display: "⌃⌥D",
    enabled: true,
    registered: true,
  });

  settings.writeSettingsOrThrow({ dictionaryShortcut: "Command+Shift+K" });
  assert.equal((await shortcut.resume()).registered, false);
  settings.writeSettingsOrThrow({ dictionaryShortcut: "" });
  assert.deepEqual(await shortcut.resume(), {
    accelerator: "",
    display: "Off",
    enabled: false,
    registered: true,
  });
  assert.deepEqual([...held], ["Command+Shift+K"]);
});
