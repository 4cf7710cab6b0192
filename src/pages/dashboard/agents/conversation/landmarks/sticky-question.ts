/** Inside an answer that is taller than the view, a bar at the top repeats its question. */

import { pinnedQuestion, questionLabel } from "../../../../../common/rules/chats/landmarks.ts";
import { h, setText } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import type { PaneView } from "../pane-view.ts";
import { jumpToQuestion } from "../scrolling/scroll-position.ts";

const BAR_HEIGHT = 40;

/** From further away than this the reader has jumped, and the bar doesn't travel. */
const NEAR = 3 * BAR_HEIGHT;

const LIFT_MS = 360;
const MERGE_MS = 420;
const REDUCED_MS = 200;

export class StickyQuestion {
  readonly #view: PaneView;
  readonly #stage: HTMLElement;
  readonly #rows: HTMLCollectionOf<Element>;
  readonly #label = h("span", { dir: "auto" });
  readonly #pill = h(
    "button",
    { type: "button", class: "agent-sticky-q-pill" },
    this.#label,
    iconElement("arrow-up", 12),
  );
  readonly #bar = h("div", { class: "agent-sticky-q", hidden: true }, this.#pill);
  #current: Element | undefined;

  constructor(view: PaneView, stage: HTMLElement) {
    this.#view = view;
    this.#stage = stage;
    this.#rows = view.column.getElementsByClassName("agent-msg-user-row");
    stage.append(this.#bar);
    // The cursor stays in the composer.
    this.#pill.addEventListener("mousedown", (event) => event.preventDefault());
    this.#pill.addEventListener(
      "click",
      () => this.#current?.isConnected && jumpToQuestion(view, this.#current),
    );
  }

  update(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.#view.scroller;
    const edge = this.#view.scroller.getBoundingClientRect().top;
    const pinned = pinnedQuestion({
      count: clientHeight ? this.#rows.length : 0,
      topAt: (index) => topOf(this.#rows[index]!) - edge + scrollTop,
      contentEnd: scrollHeight,
      scrollTop,
      viewHeight: clientHeight,
      barHeight: BAR_HEIGHT,
    });
    const picked = pinned ? this.#rows[pinned.index] : undefined;
    const before = this.#current;
    const label = picked ? labelOf(picked) : "";
    const row = label ? picked : undefined;
    this.#current = row;
    // A row that was drawn anew is still the same question.
    const changed = row?.id !== before?.id;
    const wentBack = changed && before?.isConnected && topOf(before) >= edge;
    if (wentBack) this.#merge(before);

    this.#bar.toggleAttribute("hidden", !row);
    if (!row) return;
    this.#bar.style.setProperty("--pushed", `${-(pinned?.offset ?? 0)}px`);
    if (this.#label.textContent !== label) this.#pill.ariaLabel = `Go back to your question: ${label}`;
    setText(this.#label, label);
    if (changed && !wentBack && !pinned?.offset) this.#lift(row);
  }

  #lift(row: Element): void {
    const way = this.#wayTo(row);
    const from = way && !reducedMotion() ? way : "0 0";
    animate(
      this.#pill,
      { opacity: [0, 1], translate: [from, "0 0"] },
      reducedMotion() ? REDUCED_MS : LIFT_MS,
    );
  }

  /** A copy of the pill fades into the question, so that the two are never both there in full. */
  #merge(row: Element): void {
    const way = this.#wayTo(row);
    if (!way) return;
    const [stage, pill] = [this.#stage.getBoundingClientRect(), this.#pill.getBoundingClientRect()];
    const ghost = this.#stage.appendChild(this.#pill.cloneNode(true) as HTMLElement);
    ghost.classList.add("is-ghost");
    ghost.inert = true;
    Object.assign(ghost.style, {
      left: `${pill.left - stage.left}px`,
      top: `${pill.top - stage.top}px`,
      width: `${pill.width}px`,
    });
    const to = reducedMotion() ? "0 0" : way;
    const fade = animate(
      ghost,
      { opacity: [1, 0], translate: ["0 0", to] },
      reducedMotion() ? REDUCED_MS : MERGE_MS,
    );
    fade.onfinish = fade.oncancel = () => ghost.remove();
    animate(row.firstElementChild!, { opacity: [0.4, 1] }, MERGE_MS);
  }

  /** From the pill to the question's bubble, when that is near. */
  #wayTo(row: Element): string | undefined {
    const [pill, bubble] = [
      this.#pill.getBoundingClientRect(),
      row.firstElementChild!.getBoundingClientRect(),
    ];
    const down = bubble.top - pill.top;
    return pill.width && Math.abs(down) < NEAR ? `${bubble.right - pill.right}px ${down}px` : undefined;
  }
}

/** Asking a row of a turn that is off screen for its place would lay that turn out. The turn's own top is near enough. */
function topOf(row: Element): number {
  const isLaidOut = row.checkVisibility({ contentVisibilityAuto: true });
  return (isLaidOut ? row : (row.closest(".agent-turn") ?? row)).getBoundingClientRect().top;
}

/** Empty for a question that is open for correction. */
function labelOf(row: Element): string {
  const words = row.querySelector(".agent-question")?.textContent.slice(0, 2000) ?? "";
  return questionLabel(words, row.querySelector(".agent-tiles")?.childElementCount ?? 0);
}

function animate(element: Element, frames: PropertyIndexedKeyframes, ms: number): Animation {
  return element.animate(frames, { duration: ms * motionScale(), easing: "cubic-bezier(0.22, 1, 0.36, 1)" });
}
