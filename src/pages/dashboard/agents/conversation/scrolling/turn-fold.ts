/** When a turn ends, its notes and tools close into the Activity line on screen, and the answer stays where it stood. */

import { h } from "../../../../design/elements.ts";
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import { EASE_OUT } from "../../turns/entrances.ts";
import type { PaneView, TurnFold } from "../pane-view.ts";
import type { PlacedRow } from "./reader-place.ts";
import { holdRowAt, pinChatToBottom } from "./scroll-position.ts";

const FOLD_MS = 598;

/** `work` is the rows that stood right above the answer, and that the draw has just taken out. */
export function foldAway(view: PaneView, { row: answer, top }: PlacedRow, work: HTMLElement[]): void {
  const activity = answer.previousElementSibling as HTMLElement | null;
  if (!work.length || reducedMotion() || !activity?.matches(".agent-turn-work:not([open])")) return;
  endFold(view);

  const shell = h("div", { class: "agent-turn-folding", "aria-hidden": "true", inert: true }, ...work);
  answer.before(shell);
  // What is above the screen needs no closing, and a long turn's work would rush past.
  const height = Math.min(shell.offsetHeight, view.scroller.clientHeight);
  const lineHeight = activity.offsetHeight;
  const gap = Number.parseFloat(getComputedStyle(activity).marginTop);
  const timing = { duration: FOLD_MS * motionScale(), easing: EASE_OUT };
  const fold = {
    shell,
    activity,
    answer,
    answerTop: top,
    animation: shell.animate({ opacity: [1, 0] }, timing),
  };
  view.turnFold = fold;
  view.scroller.classList.add("is-folding");

  const showAt = (progress: number) => {
    openBy(shell, 1 - progress, height, gap);
    openBy(activity, progress, lineHeight, gap);
    activity.style.opacity = String(progress);
  };
  showAt(0);
  requestAnimationFrame(function step() {
    if (view.turnFold !== fold) return;
    const progress = fold.animation.effect?.getComputedTiming().progress ?? 1;
    showAt(progress);
    if (progress < 1 && answer.isConnected) requestAnimationFrame(step);
    else endFold(view);
    keepAnswerStill(view, fold);
  });
}

/** A turn's rows with the shell in its place: the draws that follow a turn's end must not cut the fold short. */
export function withFoldingWork(view: PaneView, host: HTMLElement, rows: HTMLElement[]): HTMLElement[] {
  if (view.turnFold?.shell.parentElement !== host) return rows;
  const place = rows.lastIndexOf(view.turnFold.answer);
  if (place >= 0) return rows.toSpliced(place, 0, view.turnFold.shell);
  endFold(view);
  return rows;
}

/**
 * The gap above closes with the row, so that neither the first frame nor the last moves anything. In whole pixels,
 * because a view scrolls by those, and the answer would tremble.
 */
function openBy(row: HTMLElement, share: number, height: number, gap: number): void {
  row.style.height = `${Math.round(height * share)}px`;
  row.style.marginTop = `${Math.round(gap * share)}px`;
}

function endFold(view: PaneView): void {
  view.turnFold?.shell.remove();
  view.turnFold?.activity.removeAttribute("style");
  view.turnFold = null;
  view.scroller.classList.remove("is-folding");
}

function keepAnswerStill(view: PaneView, { answer, answerTop }: TurnFold): void {
  if (view.following) pinChatToBottom(view);
  else if (answer.isConnected) holdRowAt(view, answer, answerTop);
}
