/** New words fade in. Positions count drawn characters only, so Markdown's own marks never shift them. */
import { h } from "../../../design/elements.ts";
import { motionScale } from "../../../design/motion.ts";
import type { LiveTurn, StreamFade } from "../shell/live-turn.ts";

const STREAM_FADE_MS = 200;
const FRESH = "agent-stream-fresh";

/** A burst of coloured code would make thousands of animations. What is beyond these is simply there. */
const MOST_SPANS = 120;

type Run = StreamFade["parts"][number];

export function streamFadeMs(): number {
  return STREAM_FADE_MS * motionScale();
}

/** After a paint: what it added starts to fade, and what was fading goes on. */
export function fadeNewWords(block: HTMLElement, live: LiveTurn): void {
  const now = performance.now();
  const texts = fadeTextNodes(block);
  const length = texts.reduce((sum, text) => sum + text.length, 0);
  const { shown, parts } = live.fade ?? { shown: 0, parts: [] };
  // When text has gone, the positions no longer mean the same words.
  const runs = length < shown ? [] : [...parts, { from: shown, to: length, at: now }];
  live.fade = { shown: length, parts: runs.filter((run) => isFading(run, now)) };
  wrapFades(texts, live.fade.parts, now);
}

/** The saved copy carries on the stream's fade, and fades in what the stream had not let out yet. */
export function fadeSavedWords(block: HTMLElement, fade: StreamFade | undefined): void {
  if (!fade) return;
  const now = performance.now();
  fade.rest ??= { from: fade.shown, to: Number.POSITIVE_INFINITY, at: now };
  const runs = [...fade.parts, fade.rest].filter((run) => isFading(run, now));
  if (runs.length) wrapFades(fadeTextNodes(block), runs, now);
}

/** Leaves the block as a fresh rendering of its text would be. */
export function settleFades(block: HTMLElement): void {
  for (const span of block.querySelectorAll(`.${FRESH}`)) settleFade(span);
}

function settleFade(span: Element): void {
  const parent = span.parentNode;
  span.replaceWith(...span.childNodes);
  parent?.normalize();
}

function isFading({ from, to, at }: Run, now: number): boolean {
  return to > from && now - at < streamFadeMs();
}

function fadeTextNodes(block: HTMLElement): Text[] {
  const texts: Text[] = [];
  const collect = (parent: Node) => {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node instanceof Text) texts.push(node);
      else if (node instanceof HTMLElement && node.localName !== "button") collect(node);
    }
  };
  for (const child of block.children) collect(child);
  return texts;
}

function wrapFades(texts: Text[], runs: Run[], now: number): void {
  let start = 0;
  let spans = 0;
  for (const text of texts) {
    const { length } = text;
    // From the back, so that each split leaves the positions before it as they are.
    for (let index = runs.length - 1; index >= 0 && spans < MOST_SPANS; index--) {
      const run = runs[index]!;
      const from = Math.max(0, run.from - start);
      const to = Math.min(length, run.to - start);
      if (from >= to) continue;
      wrap(text, from, to, now - run.at);
      spans++;
    }
    start += length;
  }
}

/** The animation starts in the past by the run's age, so words wrapped again resume their fade. */
function wrap(text: Text, from: number, to: number, age: number): void {
  if (to < text.length) text.splitText(to);
  const words = from ? text.splitText(from) : text;
  const span = h("span", { class: FRESH, animationend: () => settleFade(span) });
  span.style.animationDelay = `${-Math.round(age)}ms`;
  words.replaceWith(span);
  span.append(words);
}
