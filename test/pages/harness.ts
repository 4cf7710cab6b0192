/**
 * Tests that run inside a real page: a file `<name>.page.test.ts` beside the source imports `test`, `assert` and, where
 * it needs a person's hands, `person`. The runner (`page-runner.ts`) opens each file in a window of its own.
 */

import { changedJustBefore } from "../../src/pages/design/late-change.ts";
import type { Figure } from "../bench/figures.ts";
import type { Person } from "../person.ts";

interface Hands {
  patience(): Promise<number>;
  seeds(): Promise<number[]>;
  hand(action: string, values: unknown[]): Promise<void>;
  resize(width: number, height: number): Promise<void>;
  begin(name: string): void;
  report(name: string, error: string | null): void;
  picture(name: string): Promise<void>;
  record(figure: Figure): void;
  done(): void;
}

const host = (globalThis as unknown as { testHost: Hands }).testHost;
const tests: { name: string; run: () => unknown }[] = [];

export function test(name: string, run: () => unknown): void {
  if (tests.push({ name, run }) === 1) queueMicrotask(runAll);
}

async function runAll(): Promise<void> {
  for (const { name, run } of tests) {
    host.begin(name);
    document.body.replaceChildren();
    let failure: string | null = null;
    try {
      await run();
    } catch (error) {
      failure = error instanceof Error ? (error.stack ?? error.message) : String(error);
    }
    host.report(name, failure);
  }
  host.done();
}

/** For a test that draws lots: the seeds that `TAMSEL_SEED` names, or else `usual`. Awaited before the first `test`. */
export async function seedsOr(usual: readonly number[]): Promise<readonly number[]> {
  const asked = await host.seeds();
  return asked.length > 0 ? asked : usual;
}

type Place = Element | { x: number; y: number };

function placeOf(place: Place): { x: number; y: number } {
  if (!(place instanceof Element)) return place;
  place.scrollIntoView({ block: "nearest", inline: "nearest" });
  const { x, y, width, height } = place.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}

const STILL_FRAMES = 4;

/**
 * Waits until an element has rested for some frames, since nobody clicks at something that still slides into
 * place or that they haven't seen change. It is scrolled into view only afterwards, since scrolling along
 * with it would hide its motion. For somebody who presses sooner, a test gives a point.
 */
async function restingPlaceOf(place: Place): Promise<{ x: number; y: number }> {
  if (!(place instanceof Element)) return place;
  const box = () => JSON.stringify(place.getBoundingClientRect());
  for (let still = 0; still < STILL_FRAMES; ) {
    const before = box();
    await frame();
    const rests = box() === before && !changedJustBefore(performance.now(), place);
    still = rests ? still + 1 : 0;
  }
  return placeOf(place);
}

/** A person's hands on this page. Elements are touched in their middle. */
export const person = {
  press: (keys: string) => host.hand("press", [keys]),
  type: (text: string) => host.hand("type", [text]),
  holdDown: (key: string) => host.hand("holdDown", [key]),
  compose: (text: string) => host.hand("compose", [text]),
  finishComposing: (text: string) => host.hand("finishComposing", [text]),
  click: async (
    place: Place,
    ...options: Parameters<Person["click"]> extends [unknown, ...infer Rest] ? Rest : never
  ) => host.hand("click", [await restingPlaceOf(place), ...options]),
  move: (place: Place) => host.hand("move", [placeOf(place)]),
  drag: (from: Place, to: Place) => host.hand("drag", [placeOf(from), placeOf(to)]),
  wheel: (place: Place, by: { x?: number; y?: number }) => host.hand("wheel", [placeOf(place), by]),
  dropFiles: (place: Place, files: string[]) => host.hand("dropFiles", [placeOf(place), files]),
  dropText: (place: Place, text: string) => host.hand("dropText", [placeOf(place), text]),
  /** Gives the window another size. Resolves when the page has it. */
  resize: (width: number, height: number) => host.resize(width, height),
};

/** Saves what the page shows now, in a run whose TAMSEL_PICTURES names a folder. Does nothing in any other. */
export const picture = (name: string): Promise<void> => host.picture(name);

/** For a `*.page.bench.ts`: one row of the table. */
export const record = (figure: Figure): void => host.record(figure);

/** An element's text as it is seen, without what styles hide. */
// biome-ignore lint/performance/useDomNodeTextContent: the text content has the hidden parts too
export const seenText = ({ innerText }: HTMLElement): string => innerText.trim();

/** The next drawn frame. */
export const frame = (): Promise<void> => new Promise((resolve) => requestAnimationFrame(() => resolve()));

/** Every wait may take this long. Only then is the runner asked whether its patience is over. */
const SURE_MS = 10_000;

/** Waits until something holds, looking once a frame. */
export async function until(holds: () => unknown, what = String(holds)): Promise<void> {
  for (const start = performance.now(); !holds(); await frame()) {
    const waited = performance.now() - start;
    if (waited > SURE_MS && waited > (await host.patience())) throw new Error(`It never happened: ${what}`);
  }
}

/** The part of `node:assert/strict` that page tests need, with its meaning. */
export const assert = {
  ok(value: unknown, message = `${show(value)} is not true`) {
    if (!value) throw new Error(message);
  },
  equal(actual: unknown, expected: unknown, message = "") {
    if (!Object.is(actual, expected)) fail(actual, expected, message);
  },
  notEqual(actual: unknown, unwanted: unknown, message = "") {
    if (Object.is(actual, unwanted))
      throw new Error(`${message} got ${show(actual)}, which it must not be`.trim());
  },
  deepEqual(actual: unknown, expected: unknown, message = "") {
    if (!same(actual, expected)) fail(actual, expected, message);
  },
  match(actual: string, pattern: RegExp, message = "") {
    if (!pattern.test(actual)) fail(actual, pattern, message);
  },
  throws(run: () => unknown, wanted?: Wanted) {
    let thrown: unknown;
    try {
      run();
    } catch (error) {
      thrown = error ?? new Error("nothing");
    }
    checkThrown(thrown, wanted);
  },
  async rejects(running: Promise<unknown> | (() => Promise<unknown>), wanted?: Wanted) {
    let thrown: unknown;
    try {
      await (typeof running === "function" ? running() : running);
    } catch (error) {
      thrown = error ?? new Error("nothing");
    }
    checkThrown(thrown, wanted);
  },
};

/** What a failure has to look like: its text, or its class. */
type Wanted = RegExp | (abstract new (...values: never[]) => unknown);

function checkThrown(thrown: unknown, wanted?: Wanted): void {
  if (thrown === undefined) throw new Error("It should have failed, and didn't.");
  const fits = !wanted || (wanted instanceof RegExp ? wanted.test(String(thrown)) : thrown instanceof wanted);
  if (!fits) fail(String(thrown), wanted, "failed in another way:");
}

function fail(actual: unknown, expected: unknown, message: string): never {
  throw new Error(`${message} got ${show(actual)}, wanted ${show(expected)}`.trim());
}

function show(value: unknown): string {
  if (value instanceof RegExp || typeof value === "function" || typeof value === "undefined")
    return String(value);
  if (value instanceof Element) return value.outerHTML.slice(0, 200);
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

function same(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== "object" || typeof other !== "object" || one === null || other === null) return false;
  if (Object.getPrototypeOf(one) !== Object.getPrototypeOf(other)) return false;
  if (one instanceof Map || one instanceof Set) return same([...one], [...(other as Map<unknown, unknown>)]);
  const keys = Reflect.ownKeys(one);
  if (keys.length !== Reflect.ownKeys(other).length) return false;
  return keys.every((key) => key in other && same((one as never)[key], (other as never)[key]));
}
