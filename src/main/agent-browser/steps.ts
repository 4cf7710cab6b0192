/** What each action does. A step answers a note, which is often empty, or fails with a `StepError`. */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import type { Action } from "./actions.ts";
import { clip, quoted } from "./outline/clip.ts";
import { actsOnSelector, hasSelector, type Step, targetWords } from "./request.ts";
import {
  countMatches,
  elementOf,
  GoneError,
  pointOf,
  refOfSelector,
  type TargetPoint,
} from "./tab/elements.ts";
import { chooserOpenedBy, click, moveMouse, press, turnWheel, typeText } from "./tab/input.ts";
import { linesWith } from "./tab/read-page.ts";
import { type Answer, type PageElement, StepError, type TabSession } from "./tab/tab-session.ts";

/** How often a click that missed its element is repeated, each time at another place of the view. */
const MOST_MISSES = 4;
const REPLACED_MS = 3000;
const MAX_UPLOAD_FILES = 20;
const WAIT_MS = 5000;
const MAX_WAIT_MS = 30_000;
const MAX_PAUSE_MS = 10_000;
const LOOK_MS = 100;
const SCROLL_SHARE = 0.8;
const SCROLL_PAUSE_MS = 120;
const VIEWPORT = { least: 200, most: 3840, height: 900, phoneHeight: 844 };
const MAX_VALUE_CHARS = 4000;
const MAX_MATCHES = 25;

/** Every action but `goto`, which may have to open the chat's tab first. */
export type PageAction = Exclude<Action, "goto">;

interface Doing {
  tab: TabSession;
  step: Step;
  /** Empty for a step that names no element. */
  ref: string;
  /** When the step began. A page may have loaded before anybody waits for it. */
  since: number;
}

type Run = (doing: Doing) => Promise<string | undefined>;

/** Waits after the step until the page has settled, so that the next step sees what this one did. */
const settled =
  (run: Run): Run =>
  async (doing) => {
    const note = await run(doing);
    await doing.tab.settle(doing.since);
    return note;
  };

const RUNS: Record<PageAction, Run> = {
  async click({ tab, step, ref, since }) {
    tab.openedAside = "";
    const chooser = await clickOn(tab, ref, since, step.double ? 2 : 1);
    if (chooser) return "the page asked for a file; send an upload step with this ref and the file paths";
    const { openedAside } = tab;
    return openedAside && `the page asked for a new tab at ${clip(openedAside, 200)}; goto it to see it here`;
  },

  fill: settled(async ({ tab, step, ref }) => {
    const text = textOf(step.text);
    const { element } = await pointOf(tab, ref, { reach: "keys" });
    const { problem, isDone, before } = await tab.callOn(element, "prepareToFill", { value: text });
    if (problem) throw new StepError(`${ref} ${problem}`);
    if (isDone) return "";
    if (text) await tab.send("Input.insertText", { text });
    else await press(tab, "Delete");
    // The page may have taken the field away when it was filled.
    const held: string | null = await tab.callOn(element, "heldBy").catch(() => null);
    if (held === null || sameWords(held, text)) return "";
    if (held === before) throw new StepError(`${ref} did not take the text; it still holds ${quoted(held)}`);
    return `it now holds ${quoted(held)}`;
  }),

  type: settled(async ({ tab, step, ref }) => {
    const text = textOf(step.text);
    const element = await focusOn(tab, ref);
    const { problem, isDone, isHeard } = element
      ? await tab.callOn(element, "prepareToType", { value: text })
      : await tab.run<Answer>("prepareToType", null, text);
    if (problem) throw new StepError(`${ref || "the field"} ${problem}`);
    if (!isDone) await typeText(tab, text);
    return isHeard ? "" : "nothing on the page had the keyboard; click a field first";
  }),

  press: settled(async ({ tab, step, ref }) => {
    await focusOn(tab, ref);
    await press(tab, textOf(step.key));
    return "";
  }),

  select: settled(async ({ tab, step, ref }) => {
    const problem = await tab.callOn(await elementOf(tab, ref), "choose", { value: textOf(step.value) });
    if (problem) throw new StepError(`${ref}: ${problem}`);
    return "";
  }),

  async hover({ tab, ref }) {
    await moveMouse(tab, await pointOf(tab, ref));
    return "";
  },

  async scroll({ tab, step, ref }) {
    const { cssVisualViewport, cssLayoutViewport } = await tab.send("Page.getLayoutMetrics");
    const { clientWidth: width = 800, clientHeight: height = 600 } =
      cssVisualViewport ?? cssLayoutViewport ?? {};
    const at = ref ? await pointOf(tab, ref) : { x: width / 2, y: height / 2 };
    const room: number = ref ? await tab.callOn((at as TargetPoint).element, "roomAround") : height;
    const distance = Math.round(room * SCROLL_SHARE);
    await turnWheel(tab, at, step.direction === "up" ? -distance : distance);
    await sleep(SCROLL_PAUSE_MS);
    return "";
  },

  wait: ({ tab, step }) => wait(tab, step),
  back: settled((doing) => travel(doing, -1)),
  forward: settled((doing) => travel(doing, 1)),

  reload: settled(async ({ tab, since }) => {
    tab.page.view.reload();
    await tab.untilNavigating(since);
    return "";
  }),

  async eval({ tab, step }) {
    const { result, exceptionDetails } = await tab.send("Runtime.evaluate", {
      expression: textOf(step.expression),
      returnByValue: true,
      awaitPromise: true,
      userGesture: true,
    });
    if (exceptionDetails)
      throw new StepError(clip(exceptionDetails.exception?.description ?? exceptionDetails.text, 400));
    const { value, description } = result;
    const text = typeof value === "string" ? value : (JSON.stringify(value) ?? description ?? "undefined");
    const rest = text.length - MAX_VALUE_CHARS;
    const isCut = rest > 0 ? `\n   (cut here; ${rest} more characters. Use slice() to read on)` : "";
    return `= ${text.slice(0, MAX_VALUE_CHARS)}${isCut}`;
  },

  async console({ tab }) {
    const errors = tab.takeErrors().map(({ kind, text }) => `\n   ${kind}: ${text}`);
    return errors.join("") || "no errors";
  },

  async find({ tab, step }) {
    const wanted = textOf(step.text).trim();
    if (!wanted) throw new StepError("find needs text to look for");
    const found = await linesWith(tab, wanted);
    if (found.length === 0) return `no line mentions ${quoted(wanted, 60)}`;
    const count = `${found.length} ${found.length === 1 ? "match" : "matches"}`;
    const cut = found.length > MAX_MATCHES ? `, first ${MAX_MATCHES}` : "";
    const lines = found.slice(0, MAX_MATCHES).map((line) => `\n   ${line}`);
    return `${count}${cut}:${lines.join("")}`;
  },

  viewport: settled(async ({ tab, step }) => {
    if (step.reset) {
      await tab.layOut(null);
      return "back to the tab's own size";
    }
    const mobile = Boolean(step.mobile);
    const width = Math.round(Number(step.width));
    const height = Math.round(Number(step.height || (mobile ? VIEWPORT.phoneHeight : VIEWPORT.height)));
    if (![width, height].every((side) => side >= VIEWPORT.least && side <= VIEWPORT.most))
      throw new StepError(`viewport needs a width and height between ${VIEWPORT.least} and ${VIEWPORT.most}`);
    await tab.layOut({ width, height, mobile });
    await tab.send("Emulation.setTouchEmulationEnabled", { enabled: mobile });
    const share = tab.scale();
    const shrunk = share < 1 ? `, shown at ${Math.round(share * 100)}% to fit the tab` : "";
    return `${width} by ${height}${mobile ? ", mobile" : ""}${shrunk}`;
  }),

  upload: settled(async ({ tab, step, ref, since }) => {
    const files = filesOf(step);
    const element = await elementOf(tab, ref);
    let input = { node: element.node, session: element.session };
    if (!(await tab.callOn(element, "isFileInput"))) {
      const chooser = await clickOn(tab, ref, since);
      if (!chooser)
        throw new StepError(`${ref} did not ask for a file; use the page's file input or its upload button`);
      input = chooser;
    }
    await tab.send("DOM.setFileInputFiles", { files, backendNodeId: input.node }, input.session);
    return files.length === 1 ? "1 file chosen" : `${files.length} files chosen`;
  }),
};

export async function runStep(
  tab: TabSession,
  step: Step & { action: PageAction },
  since: number,
): Promise<string> {
  const run = (ref: string) =>
    tab.hold(async () => (await RUNS[step.action]({ tab, step, ref, since })) ?? "");
  if (!actsOnSelector(step)) return run(textOf(step.ref));
  for (;;)
    try {
      return await run(await refOfSelector(tab, step));
    } catch (error) {
      // Many pages replace their elements when they redraw. The selector then finds the new one.
      if (!(error instanceof GoneError) || Date.now() - since > REPLACED_MS) throw error;
    }
}

/**
 * Clicks the element, and tries again when the click missed it. Answers the file input for which the page
 * then asked to open a chooser, if it did.
 */
async function clickOn(
  tab: TabSession,
  ref: string,
  since: number,
  count = 1,
): Promise<TabSession["chooser"]> {
  const { session } = await elementOf(tab, ref);
  return chooserOpenedBy(tab, session, async () => {
    for (let misses = 0; ; misses++) {
      const point = await pointOf(tab, ref, { misses, reach: "click" });
      if (point.isDrawnBox) {
        if (!(await tab.callOn(point.element, "clickBox"))) throw new StepError(`${ref} did not change`);
        return tab.settle(since);
      }
      const end = await tab.watch(point.element, "watchPress");
      await click(tab, point, count);
      const [met] = await Promise.all([end(), tab.settle(since)]);
      const isReached =
        !point.isUnderPart || met === null || (await tab.callOn(point.element, "hasKeyboard"));
      if (!isReached) throw new StepError(`${ref} is covered by a part that does not pass the click on`);
      if (!met && met !== undefined) return;
      if (misses === MOST_MISSES)
        throw new StepError(met ? `${ref} is covered by ${clip(met, 80)}` : `the click did not reach ${ref}`);
    }
  });
}

async function focusOn(tab: TabSession, ref: string): Promise<PageElement | null> {
  if (!ref) return null;
  const { element } = await pointOf(tab, ref, { reach: "keys" });
  if (!(await tab.callOn(element, "focus")))
    throw new StepError(`${ref} does not take the keyboard; click it first, or name the field in it`);
  return element;
}

/** Compares without line breaks and blanks, which editors change. */
function sameWords(held: string, text: string): boolean {
  const words = (one: string) => one.replaceAll(/\s+/g, "");
  return words(held) === words(text);
}

async function travel({ tab, since }: Doing, way: -1 | 1): Promise<string> {
  const { canGoBack, canGoForward } = tab.page.view.state();
  if (!(way < 0 ? canGoBack : canGoForward))
    throw new StepError(`there is no page to go ${way < 0 ? "back" : "forward"} to`);
  tab.page.view.go(way);
  await tab.untilNavigating(since);
  return "";
}

async function wait(tab: TabSession, step: Step): Promise<string> {
  const { ms, gone } = step;
  const text = textOf(step.text);
  const isSelector = hasSelector(step);
  const asked = Number(ms) || 0;
  if (!isSelector && !text) {
    await sleep(Math.min(MAX_PAUSE_MS, Math.max(0, asked)));
    return "";
  }

  const limit = Math.min(MAX_WAIT_MS, Math.max(0, asked || WAIT_MS));
  const isThere = async () =>
    isSelector
      ? (await countMatches(tab, step)) > 0
      : (await tab.runInFrames("pageHas", text)).includes(true);
  const what = isSelector ? targetWords(step) : quoted(text, 60);
  const until = Date.now() + limit;
  while ((await isThere()) === Boolean(gone)) {
    if (Date.now() < until) {
      await sleep(LOOK_MS);
      continue;
    }
    const late = `${Math.round(limit / 1000)} s`;
    if (gone) throw new StepError(`${what} was still on the page after ${late}`);
    const near = isSelector ? [] : await tab.run<string[]>("textsNear", text);
    const instead = near.length > 0 ? `; the page has ${near.map((line) => quoted(line)).join(", ")}` : "";
    throw new StepError(`${what} did not appear within ${late}${instead}`);
  }
  return "";
}

function filesOf(step: Step): string[] {
  const files = listOf(step.paths).map(textOf);
  if (files.length === 0) throw new StepError('upload needs "paths": a list of absolute file paths');
  if (files.length > MAX_UPLOAD_FILES) throw new StepError(`at most ${MAX_UPLOAD_FILES} files per upload`);
  for (const file of files) {
    if (!isAbsolute(file)) throw new StepError(`${quoted(file, 80)} is not an absolute path`);
    if (!statSync(file, { throwIfNoEntry: false })?.isFile())
      throw new StepError(`no file at ${clip(file, 120)}`);
  }
  return files;
}
