/**
 * Draws the boxes that ask the user, over the pages of a window. While one is open the pages get no keys and no
 * clicks; afterwards the keyboard is back where it was.
 */
import type { DrawnDialog, FromDialog, ToDialog } from "../chromium/dialogs/messages.ts";
import { drawChooser } from "./chooser.ts";
import { STYLES } from "./dialog-styles.ts";
import { h } from "./elements.ts";
import { drawMessage } from "./message-box.ts";
import type { TextMenu } from "./text-menu.ts";
import { showTooltipsIn } from "./tooltips.ts";

interface View {
  element: HTMLDialogElement;
  /** Puts the keyboard where the user is likely to begin. */
  focus(): void;
  receive(message: ToDialog): void;
}

export interface DialogLayer {
  draw(boxes: DrawnDialog[]): void;
  receive(box: number, message: ToDialog): void;
  isOpen(): boolean;
  boxes(): Element[];
  /** Runs at once, or when the last box has closed. */
  whenFree(run: () => void): void;
  /** Takes the keyboard back from a page whose script has grabbed it. The page gets it afterwards. */
  reclaimKeyboard(): void;
}

export function createDialogLayer(
  textMenu: TextMenu,
  post: (box: number, message: FromDialog) => void,
): DialogLayer {
  const views = new Map<number, View>();
  // Closed, so that no page of the window finds a way in.
  const layer = h("div");
  const root = layer.attachShadow({ mode: "closed" });
  const sheet = new CSSStyleSheet();
  root.adoptedStyleSheets = [sheet];
  let afterwards: (() => void) | null = null;
  let lastFocused: HTMLElement | null = null;
  root.addEventListener("focusin", ({ target }) => {
    lastFocused = target as HTMLElement;
  });

  // From outside the closed root, the field under the pointer can't be seen.
  root.addEventListener("contextmenu", (event) => textMenu.offer(event as MouseEvent));

  function open(box: DrawnDialog): void {
    const postToBox = (message: FromDialog) => post(box.id, message);
    const view = box.kind === "message" ? drawMessage(box, postToBox) : drawChooser(box, postToBox);
    view.element.classList.toggle("alone", box.alone);
    view.element.addEventListener("keydown", (event) => {
      if (event.key === "Tab") keepInside(view.element, event);
      if (event.key !== "Escape" || event.defaultPrevented) return;
      event.preventDefault();
      postToBox({ kind: "cancel" });
    });
    // A click beside everything would leave the keyboard nowhere.
    view.element.addEventListener("mousedown", (event) => {
      if (!(event.target as Element).closest("button, input, select, [tabindex]")) event.preventDefault();
    });
    // The host closes the box, whatever else the browser would take as a request to close it.
    view.element.addEventListener("cancel", (event) => event.preventDefault());
    showTooltipsIn(view.element);
    views.set(box.id, view);
    root.append(view.element);
    view.element.showModal();
    view.focus();
  }

  function whenFree(run: () => void): void {
    const first = afterwards;
    if (views.size === 0) run();
    else {
      afterwards = () => {
        first?.();
        run();
      };
    }
  }

  return {
    draw(boxes) {
      if (boxes.length > 0 && !layer.isConnected) {
        afterwards = saveFocus();
        // Only now, as the window's pages would wait for it at the start.
        if (sheet.cssRules.length === 0) sheet.replaceSync(STYLES);
        document.body.append(layer);
      }
      // New boxes first, so that no page in the window has the keyboard between two of them.
      for (const box of boxes) if (!views.has(box.id)) open(box);
      for (const [id, view] of views) {
        if (boxes.some((box) => box.id === id)) continue;
        views.delete(id);
        view.element.close();
        view.element.remove();
      }
      const top = boxes.at(-1);
      if (top) return post(top.id, { kind: "drawn" });
      if (!layer.isConnected) return;
      layer.remove();
      afterwards?.();
    },
    receive: (box, message) => views.get(box)?.receive(message),
    isOpen: () => views.size > 0,
    boxes: () => [...views.values()].map((view) => view.element),
    whenFree,
    reclaimKeyboard() {
      if (views.size === 0 || root.activeElement) return;
      whenFree(saveFocus());
      lastFocused?.focus();
      if (!root.activeElement) [...views.values()].at(-1)?.focus();
    },
  };
}

/** Keeps Tab inside a box. Past its last element, the keyboard would go to the browser's own buttons. */
function keepInside(element: HTMLElement, event: KeyboardEvent): void {
  const all = [...element.querySelectorAll<HTMLElement>("button, input, select, [tabindex='0']")];
  const reachable = all.filter((entry) => entry.checkVisibility() && !entry.matches(":disabled"));
  const [from, to] = event.shiftKey ? [reachable[0], reachable.at(-1)] : [reachable.at(-1), reachable[0]];
  if (!from?.matches(":focus")) return;
  event.preventDefault();
  to?.focus();
}

/** Remembers what has the keyboard, through all frames of the app's pages. */
function saveFocus(): () => void {
  let element = document.activeElement;
  for (let inner = element; inner; inner = innerFocus(inner)) element = inner;
  return () => {
    element?.ownerDocument.defaultView?.focus();
    (element as HTMLElement | null)?.focus({ preventScroll: true });
  };
}

function innerFocus(element: Element): Element | null {
  const inside = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument;
  return inside?.activeElement ?? null;
}
