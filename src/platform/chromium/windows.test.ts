import assert from "node:assert/strict";
import { test } from "node:test";
import type { Surface } from "./surface.ts";
import { HostWindow, type OpenWindow, type WindowHost } from "./windows.ts";

test("a window that is late from a browser that has ended closes, and the one that opened anew is the app's", async () => {
  const asked: ((opened: OpenWindow) => void)[] = [];
  const closed: string[] = [];
  const nothing = () => {};
  const host = {
    open: () => new Promise((resolve) => void asked.push(resolve)),
    look: () => ({ background: "#fff" }),
  } as unknown as WindowHost;
  const openedAs = (name: string): OpenWindow => ({
    surface: { draw: nothing, name } as unknown as Surface,
    placement: { setBounds: nothing, setState: nothing, setMinimumSize: nothing, front: nothing },
    close: () => void closed.push(name),
  });

  const window = new HostWindow(1, {}, host);
  window.open();
  window.lose();
  window.open();
  const [late, anew] = asked;
  anew!(openedAs("anew"));
  late!(openedAs("late"));
  await new Promise(setImmediate);
  assert.deepEqual(closed, ["late"]);
  assert.partialDeepStrictEqual(window.surface, { name: "anew" });
});
