/**
 * The one owner of the column's geometry. The column lies over the right end of the view, and the divider's margin
 * keeps that room free. So the chat takes its new width once, when the column starts to move, and under a column that
 * covers it, it keeps its lines and its scroll position.
 */
import "./column.css";
import { h } from "../../../../design/elements.ts";
import { reducedMotion } from "../../../../design/motion.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { element } from "../../model/frame.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { column, type Half, isChatInFront, isCompact, isCoveringChat, isWanted } from "../column-state.ts";
import { downwards, fading, Presence, play, toTheRight } from "./motion.ts";
import { bindDivider, heightDivider, sharedRoom, sizeOf, tellSize, widthDivider } from "./sizes.ts";

const EXPAND = { ms: 300, easing: "cubic-bezier(0, 0, 0.2, 1)" };

let layout: ColumnLayout | undefined;

/** Whichever half is used first builds the column. */
export function columnLayout(): ColumnLayout {
  layout ??= new ColumnLayout();
  return layout;
}

class ColumnLayout {
  readonly #workspace = element("agentWorkspace")!;
  readonly #divider = element(widthDivider.id)!;
  readonly #grip = h("div", { id: heightDivider.id, hidden: true });
  readonly #column = new Presence(element("agentRightCol")!, toTheRight, redrawPreview);
  readonly #halves = {
    preview: new Presence(
      pane("agentPreviewPane", "Preview", { "data-takes-reload-key": true }),
      fading,
      redrawPreview,
    ),
    terminal: new Presence(pane("agentShellPane", "Terminal"), downwards, redrawPreview),
  };
  #wasExpanded = false;
  #wasBesideChat = false;
  #expanding: { stop(): void } | null = null;

  constructor() {
    this.#column.element.append(this.paneOf("preview"), this.#grip, this.paneOf("terminal"));
    bindDivider(widthDivider);
    bindDivider(heightDivider);
    const chat = this.#workspace.querySelector(".agent-middle")!;
    const sizes = new ResizeObserver(() => isWanted() && redrawPreview());
    sizes.observe(this.#workspace);
    sizes.observe(chat);
    const goOnInChat = () => {
      column.wasUsedLast = false;
    };
    for (const type of ["pointerdown", "input"]) chat.addEventListener(type, goOnInChat, { capture: true });
  }

  paneOf(half: Half): HTMLElement {
    return this.#halves[half].element;
  }

  /** Whether the half can be seen, also while it is on its way out. */
  isDrawn(half: Half): boolean {
    return !this.#column.element.hidden && !this.paneOf(half).hidden;
  }

  get isMoving(): boolean {
    return this.#column.isMoving;
  }

  apply(): void {
    const isAtRestClosed = !isWanted() && this.#column.element.hidden && this.#divider.hidden;
    // A hidden view measures nothing. It is drawn again when it comes back.
    if (isAtRestClosed || this.#workspace.offsetWidth === 0) return;
    const { activeElement } = document;
    const hadFocus = this.#column.element.contains(activeElement);
    // The view has become too narrow for both. What the user is at stays.
    if (this.#wasBesideChat && isCompact()) column.chatInFront = !hadFocus && !column.wasUsedLast;
    const isShown = isWanted() && !isChatInFront();
    const isCovering = isCoveringChat();
    this.#wasBesideChat = isShown && !isCovering;
    if (!isCovering) column.unseenReply = false;

    // A column that leaves keeps the look that it had.
    if (isShown) this.#fill(isCovering);
    this.#column.show(isShown, true);
    this.#divider.hidden = !isShown || isCompact();
    this.#divider.classList.toggle(
      "is-covered",
      isCovering || this.#column.isMoving || this.#expanding !== null,
    );
    const isLanded = isCovering && !this.#column.isMoving && !this.#expanding;
    this.#workspace.classList.toggle("preview-compact", isLanded && isCompact());
    this.#workspace.classList.toggle("preview-expanded", isLanded && !isCompact());

    if (!hadFocus || !activeElement?.closest("[inert], [hidden]")) return;
    if (isCovering) this.paneOf(column.open.preview ? "preview" : "terminal").focus({ preventScroll: true });
    else focusComposer();
  }

  #fill(isCovering: boolean): void {
    const box = this.#column.element;
    const wasShown = this.#column.isShown;
    const { preview, terminal } = column.open;
    const restingWidth = sizeOf(widthDivider);
    const width = `${isCovering ? sharedRoom() : restingWidth}px`;
    if (column.expanded !== this.#wasExpanded && wasShown && !isCompact()) this.#animateWidth(width);
    this.#wasExpanded = column.expanded;
    box.style.width = width;
    box.style.setProperty("--agent-shell-h", `${sizeOf(heightDivider)}px`);
    this.#divider.style.marginRight = `${restingWidth}px`;

    box.classList.toggle("has-preview", preview);
    box.classList.toggle("has-terminal", terminal);
    this.#halves.preview.show(preview, wasShown);
    this.#halves.terminal.show(terminal, wasShown);
    this.#grip.hidden = !preview || !terminal;
    tellSize(widthDivider);
    tellSize(heightDivider);
  }

  #animateWidth(width: string): void {
    if (reducedMotion()) return;
    const box = this.#column.element;
    const frames = [{ width: `${box.offsetWidth}px` }, { width }];
    this.#expanding?.stop();
    this.#expanding = play(box, frames, EXPAND, () => {
      this.#expanding = null;
      redrawPreview();
    });
  }
}

function pane(id: string, name: string, more: object = {}): HTMLElement {
  return h("section", { id, "aria-label": name, tabindex: -1, hidden: true, ...more });
}
