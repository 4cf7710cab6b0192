/** New words fade in. Positions count drawn characters only, so Markdown's own marks never shift them. */
import { h } from "../../../design/elements.ts";
import { motionScale } from "../../../design/motion.ts";
import type { LiveTurn, StreamFade } from "../model/work/live-turn.ts";

const STREAM_FADE_MS = 200;
const FRESH = "agent-stream-fresh";

/** Further words don't fade in, since a burst of table cells would make thousands of animations. */
const MOST_SPANS = 120;

type Run = StreamFade["parts"][number];

export function streamFadeMs(): number {
  return STREAM_FADE_MS * motionScale();
}

/** Called after a paint. The words that it added start to fade in, and those that were fading in go on. */
export function fadeNewWords(block: HTMLElement, live: LiveTurn): void {
  const now = performance.now();
  const { length } = block.textContent;
  const { shown, parts } = live.fade ?? { shown: 0, parts: [] };
  // When text has gone, the positions no longer mean the same words.
  const runs = length < shown ? [] : [...parts, { from: shown, to: length, at: now }];
  live.fade = { shown: length, parts: runs.filter((run) => isFading(run, now)) };
  wrapFades(block, length, live.fade.parts, now);
}

/** The saved copy carries on the stream's fade, and fades in what the stream had not let out yet. */
export function fadeSavedWords(block: HTMLElement, fade: StreamFade | undefined): void {
  if (!fade) return;
  const now = performance.now();
  fade.rest ??= { from: fade.shown, to: Number.POSITIVE_INFINITY, at: now };
  const runs = [...fade.parts, fade.rest].filter((run) => isFading(run, now));
  if (runs.length) wrapFades(block, block.textContent.length, runs, now);
}

/** Leaves the block as a fresh rendering of its text would be. */
export function settleFades(block: HTMLElement): void {
  for (const span of block.querySelectorAll(`.${FRESH}`)) {
    const parent = span.parentNode;
    span.replaceWith(...span.childNodes);
    parent?.normalize();
  }
}

function isFading({ from, to, at }: Run, now: number): boolean {
  return to > from && now - at < streamFadeMs();
}

/**
 * Walks from the end, where the new words are. So it needn't go through all of a long answer, and splitting a
 * text doesn't move those that are still to come.
 */
function wrapFades(block: HTMLElement, length: number, runs: Run[], now: number): void {
  const oldest = Math.min(...runs.map(({ from }) => from));
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  const texts: { text: Text; start: number }[] = [];
  let start = length;
  for (let text = walker.lastChild(); text instanceof Text && start > oldest; text = walker.previousNode()) {
    start -= text.length;
    if (texts.push({ text, start }) === MOST_SPANS) break;
  }

  const spans: HTMLElement[] = [];
  for (const { text, start } of texts) {
    // Code would need an animation for each of its tokens, which costs more than drawing it.
    if (text.parentElement?.closest("svg, button, .agent-md-code, [data-source], [aria-busy]")) continue;
    for (const run of runs.toReversed()) {
      const from = Math.max(0, run.from - start);
      const to = Math.min(text.length, run.to - start);
      if (from < to) spans.push(wrap(text, from, to, now - run.at));
    }
  }
  // The newest words end last, and settle all. To settle each span alone would lay the text out every time.
  spans[0]?.addEventListener("animationend", () => settleFades(block));
}

/** The animation starts in the past by the run's age, so words wrapped again resume their fade. */
function wrap(text: Text, from: number, to: number, age: number): HTMLElement {
  if (to < text.length) text.splitText(to);
  const words = from ? text.splitText(from) : text;
  const span = h("span", { class: FRESH });
  span.style.animationDelay = `${-Math.round(age)}ms`;
  words.replaceWith(span);
  span.append(words);
  return span;
}
