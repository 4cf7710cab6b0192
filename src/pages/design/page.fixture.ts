/** What the design system's page tests share. */
import "./index.css";
import { test, until } from "../../../test/pages/harness.ts";
import { dialog } from "./dialog.ts";
import { h } from "./elements.ts";
import { menu } from "./menu.ts";

type Turn = (ms: number) => Promise<void>;

/** A test in which the page's timers stand still until it turns them. It leaves no layer or motion setting behind. */
export function timedTest(name: string, run: (turn: Turn) => unknown): void {
  test(name, async () => {
    const { setTimeout, clearTimeout } = window;
    try {
      await run(stopTimers());
    } finally {
      menu.close(true);
      dialog.close(true);
      delete document.documentElement.dataset.motion;
      Object.assign(window, { setTimeout, clearTimeout });
    }
  });
}

function stopTimers(): Turn {
  const timers = new Map<number, { at: number; run(): void }>();
  let now = 0;
  let lastId = 0;
  Object.assign(window, {
    setTimeout(run: () => void, ms = 0) {
      timers.set(++lastId, { at: now + ms, run });
      return lastId;
    },
    clearTimeout: (id: number) => timers.delete(id),
  });
  return async (ms) => {
    const end = now + ms;
    for (;;) {
      await promisesSettled();
      const [id, next] = [...timers].sort(([, one], [, other]) => one.at - other.at)[0] ?? [];
      if (!id || !next || next.at > end) break;
      timers.delete(id);
      now = next.at;
      next.run();
    }
    now = end;
  };
}

function promisesSettled(): Promise<unknown> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = resolve;
    port2.postMessage(null);
  });
}

export const add = <Kind extends Node>(node: Kind): Kind => document.body.appendChild(node);

/** A button of 100 by 30 pixels. The test window is 1000 by 700. */
export const buttonAt = (left: number, top: number, props: Record<string, string> = {}): HTMLButtonElement =>
  add(
    h("button", {
      ...props,
      style: `position: fixed; left: ${left}px; top: ${top}px; width: 100px; height: 30px`,
    }),
  );

/** Waits until a press on a button that has just changed is no longer dropped (`late-change.ts`). */
export async function timeToSee(ms = 800): Promise<void> {
  const start = performance.now();
  await until(() => performance.now() > start + ms);
}

/** Makes the next press find `change` only just done, even if that press comes late on a busy computer. */
export async function justBeforePress(change: () => unknown): Promise<void> {
  const now = performance.now.bind(performance);
  performance.now = () => now() + 2000;
  await change();
  Reflect.deleteProperty(performance, "now");
}

/** Where an element comes to rest, once its entrance is over. */
export function restingBox(element: Element): DOMRect {
  for (const animation of element.getAnimations()) animation.finish();
  return element.getBoundingClientRect();
}

export const one = <Kind extends Element = HTMLElement>(selector: string): Kind =>
  document.querySelector<Kind>(selector)!;
