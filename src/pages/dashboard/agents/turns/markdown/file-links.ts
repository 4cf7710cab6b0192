/** A name in an answer looks like a link only once its file has been found, and then opens that very file. */

import {
  firstLineOf,
  foldersNamedIn,
  mayNameFile,
  plainNamesIn,
  withoutLines,
} from "../../../../../common/rules/answers/file-names.ts";
import { h } from "../../../../design/elements.ts";
import { asItReads } from "../../../../shared/read-first.ts";
import { ownState } from "../../model/own-state.ts";
import { previewColumn } from "../../model/preview/column.ts";
import type { ViewPart } from "../../model/view-part.ts";

/**
 * A file that wasn't found is looked for again after this time, since an answer may name it before it exists.
 */
const PATH_RECHECK_MS = 15_000;

/** Each name costs a request, and a listing of thousands of files is not there to be clicked. */
const MOST_NAMES = 300;

/** How many results are kept, since every answer has names of its own. It is far more than a view draws. */
const KEPT_CHECKS = 2000;

const MAY_BE_PATH = ".t-inline-code, .agent-md-path-block";

/** Where the names of one answer are looked for. */
export interface FilePlaces {
  cwd: string;
  dirs: string[];
}

interface PathCheck {
  startedAt: number;
  /** Absent until the answer comes, and empty when there is no such file. */
  path?: string;
  settled: Promise<void>;
}

/** The names drawn longest ago first. */
const paths = ownState(() => ({ checks: new Map<string, PathCheck>() }));

/** Agents mostly name a file, write it, and name it again. By then, it is no longer missing. */
export const newFiles: ViewPart = {
  hears: {
    "message-added"({ message }) {
      if (message.kind !== "tool") return;
      for (const [key, { path }] of paths.checks) if (path === "") paths.checks.delete(key);
    },
  },
};

export function filePlaces(cwd: string, answer: string): FilePlaces {
  return { cwd, dirs: foldersNamedIn(answer) };
}

/** A path on its own wraps at its folders, where code would scroll. */
export function pathBlock(path: string): HTMLElement {
  const parts = path.split(/(?<=\/)/).flatMap((part) => [part, h("wbr")]);
  return h("div", { class: "agent-md-path-block" }, ...parts);
}

export function linkFileNames(blocks: HTMLElement[], places: FilePlaces): void {
  let room = MOST_NAMES;
  for (const block of blocks) {
    for (const link of block.querySelectorAll<HTMLElement>("[data-local-path]")) {
      if (room-- > 0)
        offerPath(link.dataset.localPath!, places, (path) => link.setAttribute("data-file", path));
    }
    const whole = block.matches(MAY_BE_PATH) ? [block] : block.querySelectorAll<HTMLElement>(MAY_BE_PATH);
    for (const element of whole) {
      if (mayNameFile(element.textContent) && !element.closest("[role=link]") && room-- > 0)
        offerName(element, places);
    }
    for (const text of runningText(block)) {
      const names = plainNamesIn(text.data).slice(0, Math.max(0, room));
      room -= names.length;
      for (const { name, at } of names.reverse()) offerName(enclose(text, at, name), places);
    }
  }
}

function runningText(block: HTMLElement): Text[] {
  const found: Text[] = [];
  const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const apart =
      "a, code, pre, [data-source], .agent-md-ref, .agent-md-path-block, .agent-md-plain, .agent-heavy-text, .t-code__head";
    if (/\.[a-z]/i.test(text.data) && !text.parentElement!.closest(apart)) found.push(text);
  }
  return found;
}

function enclose(text: Text, at: number, name: string): HTMLElement {
  const span = h("span", {}, name);
  const after = text.data.slice(at + name.length);
  text.after(span, ...(after ? [after] : []));
  if (at) text.data = text.data.slice(0, at);
  else text.remove();
  return span;
}

function offerName(element: HTMLElement, places: FilePlaces): void {
  const name = element.textContent;
  // With this attribute, a name that grows in a streamed answer gets a new element. So the result for its
  // beginning can't make a link of it.
  element.dataset.fileName = name;
  const shown = asItReads(name);
  offerPath(withoutLines(name), places, (path) => {
    if (shown !== name) element.textContent = shown;
    element.classList.add("agent-md-path");
    Object.assign(element, { role: "button", tabIndex: 0 });
    Object.assign(element.dataset, { file: path, tip: `Preview ${shown}` });
    element.addEventListener("click", openFile);
    element.addEventListener("keydown", (event) => ["Enter", " "].includes(event.key) && openFile(event));
  });
}

/** Calls `arm` at once for a file that is known, so that a redraw has its links from the first frame. */
function offerPath(name: string, places: FilePlaces, arm: (path: string) => void): void {
  const { checks } = paths;
  const key = [places.cwd, ...places.dirs, name].join("\n");
  const known = checks.get(key);
  const isStale = known?.path === "" && Date.now() - known.startedAt > PATH_RECHECK_MS;
  const check = known && !isStale ? known : lookUp(name, places);
  checks.delete(key);
  checks.set(key, check);
  if (checks.size > KEPT_CHECKS) checks.delete(checks.keys().next().value!);
  if (check.path) arm(check.path);
  else if (check.path === undefined) void check.settled.then(() => check.path && arm(check.path));
}

function lookUp(path: string, places: FilePlaces): PathCheck {
  const check: PathCheck = {
    startedAt: Date.now(),
    settled: window.zpAgent
      .resolvePath({ ...places, path })
      .catch(() => null)
      .then((answer) => {
        check.path = answer?.ok ? answer.path : "";
      }),
  };
  return check;
}

async function openFile(event: Event): Promise<void> {
  event.preventDefault();
  const { file = "", fileName = "" } = (event.currentTarget as HTMLElement).dataset;
  await (await previewColumn()).openPath(file, { line: firstLineOf(fileName) });
}
