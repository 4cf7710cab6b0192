/** What an agent gets to see of its page. */

import { oneLine } from "../../../common/rules/one-line.ts";
import type { Observation } from "../actions.ts";
import { passage, quoted } from "../outline/clip.ts";
import { outlineDiff } from "../outline/outline-diff.ts";
import {
  type AxNode,
  cutOutline,
  type FrameTree,
  firstLines,
  MAX_OUTLINE_LINES,
  type OutlineLine,
  type OutlineOptions,
  wholeOutline,
} from "../outline/outline-lines.ts";
import { type Answer, StepError, type TabSession, withLimit } from "./tab-session.ts";

/** A plain read of a new page should cost about 2,000 tokens. */
const FIRST_LINES = 200;
const MAX_FRAMES = 8;
const PICTURE_MS = 5000;
/** How many characters a find step answers in all, and how many it shows of each match at least. */
const MOST_TEXT = 6000;
const LEAST_PASSAGE = 240;

/** Turns what was read of the page into lines. */
type Outliner = (options: Omit<OutlineOptions, "frames">) => OutlineLine[];

async function readOutline(tab: TabSession): Promise<Outliner> {
  const { nodes }: { nodes: AxNode[] } = await tab.send("Accessibility.getFullAXTree");
  const frames = new Map<number | undefined, FrameTree>();
  const elements = nodes.filter(({ role, backendDOMNodeId }) => role?.value === "Iframe" && backendDOMNodeId);
  for (const { backendDOMNodeId } of elements.slice(0, MAX_FRAMES)) {
    // A frame that still loads or has gone is told as not read.
    const tree = await readFrame(tab, backendDOMNodeId).catch(() => null);
    if (tree) frames.set(backendDOMNodeId, tree);
  }
  return (options) => wholeOutline(nodes, { ...options, frames });
}

async function readFrame(tab: TabSession, backendNodeId: number | undefined): Promise<FrameTree | null> {
  const { node }: Answer = await tab.send("DOM.describeNode", { backendNodeId });
  if (!node.frameId) return null;
  const foreign = tab.frames.get(node.frameId);
  const { nodes } = foreign
    ? await tab.send("Accessibility.getFullAXTree", {}, foreign.session)
    : await tab.send("Accessibility.getFullAXTree", { frameId: node.frameId });
  return { nodes, prefix: foreign ? `f${foreign.number}` : "" };
}

/** When a read fails half way, the answer still has what was read before. */
export async function readPage(tab: TabSession, observe: Observation) {
  const lines: string[] = [];
  let image: string | undefined;
  try {
    lines.push("", await pageLine(tab));
    if (observe === "outline" || observe === "full" || observe === "both")
      lines.push(...(await outlineSection(tab, observe)));
    if (observe === "screenshot" || observe === "both") {
      const startedAt = Date.now();
      image = await takePicture(tab);
      lines.push(`Screenshot attached (${Date.now() - startedAt} ms).`);
    }
    return { lines, image, ok: true };
  } catch (error) {
    return { lines: [...lines, `Reading the page failed: ${(error as Error).message}`], image, ok: false };
  }
}

/** After the first time, a plain read tells only what has changed. */
async function outlineSection(tab: TabSession, observe: Observation): Promise<string[]> {
  const startedAt = Date.now();
  const isPlain = observe === "outline";
  const before = tab.lastOutline;
  const outline = await readOutline(tab);
  // Only plain outlines are compared, or each address would count as a change.
  const plain = outline({ urls: false });
  tab.lastOutline = plain.map(({ text }) => text);
  tab.linesRead = tab.lastOutline;
  const lines = cutOutline(isPlain ? plain : outline({ urls: true }), MAX_OUTLINE_LINES);
  const took = `${Date.now() - startedAt} ms`;
  const total = lines.length;

  const changes = isPlain ? outlineDiff(before, tab.lastOutline) : null;
  if (changes?.length === 0) return [`Outline: no change since the last read (${took}).`];
  if (changes) return [`Outline changes since the last read (${changes.length} lines, ${took}):`, ...changes];
  if (!isPlain || total <= FIRST_LINES) return [`Outline (${total} lines, ${took}):`, ...lines];
  return [
    `Outline, first ${FIRST_LINES} of ${total} lines (${took}). Use a find step for the rest, or observe "full":`,
    ...firstLines(plain, FIRST_LINES),
  ];
}

/** The lines of the page that hold some words, each with as much around them as there is room for. */
export async function linesWith(tab: TabSession, wanted: string): Promise<string[]> {
  // A sentence with a link or a word in bold is several texts in the outline, and one line to the user.
  const drawn = new Set((await tab.runInFrames<string[]>("linesWith", wanted)).flat().map(oneLine));
  const outline = await readOutline(tab);
  const whole = outline({ quote: (text) => quoted(text, Number.POSITIVE_INFINITY) });
  const written = oneLine(wanted).toLowerCase().replaceAll('"', '\\"');
  const found = [...whole.keys()].filter((index) => whole[index]!.text.toLowerCase().includes(written));
  const room = roomFor(found.length + drawn.size);
  const show = (text: string) => quoted(passage(text, wanted, room), room + 6);

  const shown = outline({ quote: show });
  tab.linesRead = shown.map(({ text }) => text);
  const said = new Set<string>();
  const lines = found.map((index) => {
    const text = whole[index]!.text.trim().replaceAll('\\"', '"');
    const words = /^- text "(.*)"$/.exec(text)?.[1];
    const line = [...drawn].find((one) => (words ? one.includes(words) : text.includes(one)));
    if (line) said.add(line);
    return (words && line ? `- text ${show(line)}` : shown[index]!.text.trim()) + wayIn(shown, index);
  });
  const others = [...drawn].filter((line) => !said.has(line)).map((line) => `- text ${show(line)}`);
  return [...lines.filter((line, index) => line !== lines[index - 1]), ...others];
}

const roomFor = (matches: number) => Math.max(LEAST_PASSAGE, Math.floor(MOST_TEXT / (matches || 1)));

/** For a line without a ref: the ref of the element around it, such as a card that can be clicked. */
function wayIn(lines: OutlineLine[], index: number): string {
  const text = lines[index]!.text;
  const parent = lines[index - 1]?.text ?? "";
  const isInside = !/\[ref=/.test(text) && parent.search(/\S/) < text.search(/\S/);
  const [, ref] = (isInside && /^ *- generic \[ref=(\w+)\]$/.exec(parent)) || [];
  return ref ? ` (in generic [ref=${ref}])` : "";
}

/** The visible part of the page, as a JPEG in base 64. */
async function takePicture(tab: TabSession): Promise<string> {
  const picture = await withLimit(Promise.resolve(tab.capture()), PICTURE_MS, "screenshot");
  if (!picture) throw new StepError("the tab has not been drawn yet, so there is nothing to capture");
  return picture;
}

/** After a failed load the browser shows its own page, so the line names the address that was asked for. */
async function pageLine(tab: TabSession): Promise<string> {
  const { title, url } = await tab.run<{ title: string; url: string }>("whereItIs");
  const address = url.startsWith("chrome-error:") ? tab.page.view.state().url : url;
  return `Page: ${quoted(title || "untitled")} at ${address}`;
}
