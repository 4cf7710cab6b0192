/** When a turn ends, its notes and tools close into the Activity line on screen, and the answer stays where it stood. */

import { h } from "../../../design/elements.ts";
import { motionScale, reducedMotion } from "../../../design/motion.ts";
import { EASE_OUT } from "../turns/entrances.ts";
import type { PaneView, TurnFold } from "./pane-view.ts";
import type { PlacedRow } from "./reader-place.ts";
import { holdRowAt, pinChatToBottom } from "./scroll-position.ts";

const FOLD_MS = 598;

/** `work` is the rows that stood right above the answer, and that the draw has just taken out. */
export function foldAway(view: PaneView, { row: answer, top }: PlacedRow, work: HTMLElement[]): void {
  const activity = answer.previousElementSibling;
  if (!work.length || reducedMotion() || !activity?.matches(".agent-turn-work:not([open])")) return;
  endFold(view);

  const shell = h("div", { class: "agent-turn-folding", "aria-hidden": "true", inert: true }, ...work);
  answer.before(shell);
  // What is above the screen needs no closing, and a long turn's work would rush past.
  const height = Math.min(shell.offsetHeight, view.scroller.clientHeight);
  // The gap beside each closes with it, so that neither the first frame nor the last moves anything.
  const shut = { height: "0px", marginTop: `-${getComputedStyle(view.column).rowGap}`, opacity: 0 };
  const open = (pixels: number) => ({ height: `${pixels}px`, marginTop: "0px", opacity: 1 });
  const timing = { duration: FOLD_MS * motionScale(), easing: EASE_OUT };
  const closing = shell.animate([open(height), shut], { ...timing, fill: "forwards" });
  const opening = activity.animate([shut, open(activity.clientHeight)], timing);

  const fold = { shell, answer, answerTop: top, animations: [closing, opening] };
  view.turnFold = fold;
  view.scroller.classList.add("is-folding");
  requestAnimationFrame(function step() {
    if (view.turnFold !== fold) return;
    if (closing.playState === "finished") endFold(view);
    else requestAnimationFrame(step);
    keepAnswerStill(view, fold);
  });
}

/** A draw's rows with the shell in its place: the draws that follow a turn's end must not cut the fold short. */
export function withFoldingWork(view: PaneView, rows: HTMLElement[]): HTMLElement[] {
  if (!view.turnFold) return rows;
  const place = rows.lastIndexOf(view.turnFold.answer);
  if (place >= 0) return rows.toSpliced(place, 0, view.turnFold.shell);
  endFold(view);
  return rows;
}

function endFold(view: PaneView): void {
  for (const animation of view.turnFold?.animations ?? []) animation.cancel();
  view.turnFold?.shell.remove();
  view.turnFold = null;
  view.scroller.classList.remove("is-folding");
}

function keepAnswerStill(view: PaneView, { answer, answerTop }: TurnFold): void {
  if (view.following) pinChatToBottom(view);
  else holdRowAt(view, answer, answerTop);
}
