/** What each action does. A step answers a note, which is often empty, or fails with a `StepError`. */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import type { Action } from "./actions.ts";
import { clip, quoted } from "./outline/clip.ts";
import { actsOnSelector, hasSelector, type Step, targetWords } from "./request.ts";
import { countMatches, elementOf, pointOf, refOfSelector } from "./tab/elements.ts";
import { chooserOpenedBy, click, moveMouse, press, turnWheel } from "./tab/input.ts";
import { readOutline } from "./tab/read-page.ts";
import { StepError, type TabSession } from "./tab/tab-session.ts";

const MAX_UPLOAD_FILES = 20;
const WAIT_MS = 5000;
const MAX_WAIT_MS = 30_000;
const MAX_PAUSE_MS = 10_000;
const LOOK_MS = 100;
const SCROLL_SHARE = 0.8;
const SCROLL_PAUSE_MS = 120;
const VIEWPORT = { least: 200, most: 3840, height: 900, phoneHeight: 844 };
const MAX_VALUE_CHARS = 4000;
const FIND_LINES = 5000;
const MAX_MATCHES = 25;

/** All but the first step of a chat, which opens its tab. */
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

/** Once the page has settled, the next step can see what this one did. */
const settled =
  (run: Run): Run =>
  async (doing) => {
    const note = await run(doing);
    await doing.tab.settle(doing.since);
    return note;
  };

const RUNS: Record<PageAction, Run> = {
  async click({ tab, step, ref, since }) {
    const point = await pointOf(tab, ref);
    tab.openedAside = "";
    const chooser = await chooserOpenedBy(tab, point.element.session, async () => {
      await click(tab, point, step.double ? 2 : 1);
      await tab.settle(since);
    });
    if (chooser) return "the page asked for a file; send an upload step with this ref and the file paths";
    const { openedAside } = tab;
    return openedAside && `the page asked for a new tab at ${clip(openedAside, 200)}; goto it to see it here`;
  },

  fill: settled(async ({ tab, step, ref }) => {
    const { element } = await pointOf(tab, ref);
    if ((await tab.callOn(element, "prepareToFill")) === "dropdown")
      throw new StepError(`${ref} is a dropdown; use a select step`);
    const text = textOf(step.text);
    if (text) await tab.send("Input.insertText", { text });
    else await press(tab, "Delete");
    return "";
  }),

  type: settled(async ({ tab, step, ref }) => {
    await focusOn(tab, ref);
    await tab.send("Input.insertText", { text: textOf(step.text) });
    return "";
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
    const distance = Math.round(height * SCROLL_SHARE);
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
    return `= ${text.slice(0, MAX_VALUE_CHARS)}`;
  },

  async console({ tab }) {
    const errors = tab.takeErrors().map(({ kind, text }) => `\n   ${kind}: ${text}`);
    return errors.join("") || "no errors";
  },

  async find({ tab, step }) {
    const wanted = textOf(step.text).trim().toLowerCase();
    if (!wanted) throw new StepError("find needs text to look for");
    const lines = (await readOutline(tab))(FIND_LINES, true);
    const found = lines
      .filter((line) => line.toLowerCase().includes(wanted))
      .map((line) => `\n   ${line.trim()}`);
    if (found.length === 0) return `no line mentions ${quoted(wanted, 60)}`;
    const count = `${found.length} ${found.length === 1 ? "match" : "matches"}`;
    const cut = found.length > MAX_MATCHES ? `, first ${MAX_MATCHES}` : "";
    return `${count}${cut}:${found.slice(0, MAX_MATCHES).join("")}`;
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
      const point = await pointOf(tab, ref);
      const chooser = await chooserOpenedBy(tab, element.session, async () => {
        await click(tab, point);
        await tab.settle(since);
      });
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
  const ref = actsOnSelector(step) ? await refOfSelector(tab, step) : textOf(step.ref);
  return (await RUNS[step.action]({ tab, step, ref, since })) ?? "";
}

async function focusOn(tab: TabSession, ref: string): Promise<void> {
  if (ref) await tab.callOn((await pointOf(tab, ref)).element, "focus");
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
    isSelector ? (await countMatches(tab, step)) > 0 : await tab.run<boolean>("pageHas", text);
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
