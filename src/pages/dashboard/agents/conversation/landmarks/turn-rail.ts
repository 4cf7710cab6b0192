/** A mark for each turn along a long chat's left edge, or for each run of turns where there is no room for all. */

import {
  lastPassed,
  railAnswer,
  railGroups,
  railQuestion,
} from "../../../../../common/rules/chats/landmarks.ts";
import { h } from "../../../../design/elements.ts";
import { sameItems } from "../../turns/kept-rows.ts";
import type { DrawnTurn, PaneView } from "../pane-view.ts";
import { atBottom, endOf, jumpToQuestion } from "../scrolling/scroll-position.ts";

const RAIL_MIN_TURNS = 3;
const RAIL_PITCH = 10;
const LEAST_OVERFLOW = 120;
const RESERVED_HEIGHT = 96;
const LEAST_CAPACITY = 4;
const SPOKEN_CHARS = 80;
const PEEK_MARGIN = 10;

/** A turn is being read once its question is no further below the top edge than this. */
const READING_LINE = 80;

const TO_FIRST = "Jump to the first message";

/** The beginning of the chat, which may be far above what is loaded. */
interface Beginning {
  isLoaded(): boolean;
  show(): unknown;
}

export class TurnRail {
  readonly #view: PaneView;
  readonly #stage: HTMLElement;
  readonly #rail = h("nav", { class: "agent-turn-rail", "aria-label": "Jump to a message", hidden: true });
  readonly #peek = h("div", { class: "agent-turn-peek", "aria-hidden": "true", hidden: true });
  #groups: DrawnTurn[][] = [];
  #active: Element | undefined;
  /** A mark that leads to the first message while that isn't loaded. */
  readonly #first: HTMLElement;
  readonly #beginning: Beginning;

  constructor(view: PaneView, stage: HTMLElement, beginning: Beginning) {
    this.#view = view;
    this.#stage = stage;
    this.#beginning = beginning;
    const show = () => this.#showPeek(this.#first, h("div", { class: "agent-peek-q" }, TO_FIRST));
    this.#first = h("button", {
      type: "button",
      class: "agent-turn-tick is-first",
      "aria-label": TO_FIRST,
      click: beginning.show,
      pointerenter: show,
      focus: show,
      blur: () => this.#hidePeek(),
    });
    stage.append(this.#rail, this.#peek);
    this.#rail.addEventListener("pointerleave", () => this.#hidePeek());
  }

  /** The ticks stay while they stand for the same questions, and with them the focus and the glimpse. */
  update(): void {
    const { scroller, turnDom } = this.#view;
    const turns = turnDom.filter(({ turn }) => turn.user);
    const isLong = turns.length >= RAIL_MIN_TURNS && endOf(scroller) > LEAST_OVERFLOW;
    const capacity = Math.max(LEAST_CAPACITY, (scroller.clientHeight - RESERVED_HEIGHT) / RAIL_PITCH);
    const before = this.#groups;
    this.#groups = isLong ? railGroups(turns, capacity) : [];
    const active = this.#activeIndex();
    const hasFirst = isLong && !this.#beginning.isLoaded();
    const isSame = sameItems(before.map(questionId), this.#groups.map(questionId));
    if (!isSame || hasFirst !== this.#first.isConnected) {
      const ticks = this.#groups.map((_, index) => this.#tick(index));
      this.#rail.replaceChildren(...(hasFirst ? [this.#first] : []), ...ticks);
      this.#rail.hidden = !isLong;
      this.#hidePeek();
    }
    const tick = this.#rail.children[active + (hasFirst ? 1 : 0)];
    if (tick === this.#active) return;
    this.#active?.classList.remove("is-active");
    tick?.classList.add("is-active");
    this.#active = tick;
  }

  #activeIndex(): number {
    const { scroller } = this.#view;
    const groups = this.#groups;
    if (!groups.length || atBottom(scroller)) return groups.length - 1;
    const line = scroller.getBoundingClientRect().top + READING_LINE;
    return Math.max(
      0,
      lastPassed(groups.length, (at) => groups[at]![0]!.host.getBoundingClientRect().top <= line),
    );
  }

  #tick(index: number): HTMLElement {
    const first = () => this.#groups[index]![0]!;
    const show = () => this.#showPeek(tick, ...glimpseOf(this.#groups[index]!));
    const tick: HTMLElement = h("button", {
      type: "button",
      class: "agent-turn-tick",
      "aria-label": `Jump to: ${railQuestion(first().turn).slice(0, SPOKEN_CHARS)}`,
      click: () => jumpToQuestion(this.#view, first().host.firstElementChild!),
      pointerenter: show,
      focus: show,
      blur: () => this.#hidePeek(),
    });
    return tick;
  }

  #showPeek(tick: HTMLElement, ...glimpse: HTMLElement[]): void {
    const peek = this.#peek;
    peek.replaceChildren(...glimpse);
    peek.hidden = false;
    const [stage, mark] = [this.#stage.getBoundingClientRect(), tick.getBoundingClientRect()];
    const centred = mark.top + mark.height / 2 - stage.top - peek.offsetHeight / 2;
    const top = Math.max(PEEK_MARGIN, Math.min(centred, stage.height - peek.offsetHeight - PEEK_MARGIN));
    peek.style.left = `${Math.round(mark.right - stage.left + PEEK_MARGIN)}px`;
    peek.style.top = `${Math.round(top)}px`;
  }

  #hidePeek(): void {
    this.#peek.hidden = true;
  }
}

function glimpseOf(group: DrawnTurn[]): HTMLElement[] {
  const { turn } = group[0]!;
  const count = h("div", { class: "agent-peek-count" }, `${group.length} turns from here`);
  return [
    h("div", { class: "agent-peek-q" }, railQuestion(turn)),
    h("div", { class: "agent-peek-a" }, railAnswer(turn) || "No answer yet."),
    ...(group.length > 1 ? [count] : []),
  ];
}

function questionId([first]: DrawnTurn[]): string | undefined {
  return first?.turn.user?.id;
}
