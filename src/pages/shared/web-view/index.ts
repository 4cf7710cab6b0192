/**
 * Shows the page of a web or PDF tab, which lives in the main process's web view. It is an element like any other, so
 * menus and dialogs lie above it and it moves with what holds it. A page has one of them.
 */
import "./web-view.css";
import type { ViewInput, ViewOutput } from "../../../common/contract/records/web-view.ts";
import { h } from "../../design/elements.ts";
import { onMac } from "../platform-words.ts";
import { coversPages, followCovers } from "./covers.ts";
import { followPlace } from "./follow-place.ts";
import { forwardKeyboard, forwardPointer } from "./input.ts";
import { createPicture } from "./picture.ts";
import { createPopups } from "./popups.ts";
import type { Stage } from "./stage.ts";

export interface WebViewElement {
  /** It fills its positioned parent. While it has no size, the page rests and sends no frames. */
  readonly element: HTMLElement;
  /** The tab to show, or none. Its page need not exist yet. */
  show(id: string | null): void;
  focus(): void;
}

/**
 * In full screen, a pointer that comes this close to the top edge shows again whose page it is and how to
 * leave.
 */
const UPPER_EDGE_PX = 8;

export function createWebView(): WebViewElement {
  const bridge = window.zpWebView;
  // The page may have been made after the focus was last reported.
  const picture = createPicture({ appears: () => reportFocus(), drawn: () => send({ type: "drawn" }) });
  const keys = h("textarea", {
    class: "web-view__keys",
    "aria-label": "Web page",
    spellcheck: "false",
    "data-keys-unheard": true,
  });
  const surface = h("div", { class: "web-view__surface" }, picture.canvas, keys);
  const fullScreenNote = h("p", { class: "web-view__note", role: "status" });
  const stage: Stage = {
    element: h("div", { class: "web-view__stage", "data-takes-reload-key": true }, surface, fullScreenNote),
    surface,
    keys,
    zoom: 1,
    send,
  };
  const element = h("div", { class: "web-view" }, stage.element);
  const popups = createPopups(stage);
  let tab: string | null = null;
  let watched = "null";

  function send(input: ViewInput): void {
    if (tab !== null) bridge.input(tab, input);
  }

  async function watch(): Promise<void> {
    const { offsetWidth: width, offsetHeight: height } = stage.element;
    const { x, y } = stage.element.getBoundingClientRect();
    const isSeen = !document.hidden && element.offsetWidth > 1 && element.offsetHeight > 1;
    const shown = tab !== null && isSeen ? { id: tab, x, y, width, height, ...covering() } : null;
    if (!shown) putAway();
    // The app's zoom can change while the size stays, and shows in the pixel ratio.
    const next = JSON.stringify(shown && [shown, devicePixelRatio]);
    if (next === watched) return;
    watched = next;
    const { zoom, pictures } = await bridge.watch(shown);
    stage.zoom = zoom;
    stage.element.style.setProperty("--page-zoom", String(zoom));
    if (shown && watched === next) picture.follow(pictures);
    reportFocus();
  }

  /** Closes what the page has opened. The main process reports it again when the page is next shown. */
  function putAway(): void {
    picture.rest();
    popups.close();
    setFullScreen(null);
  }

  /**
   * In full screen the page is a child of the body, so that no ancestor clips it and the app's own layers
   * stay above it. It could then pass for the app itself. So a note says whose page it is, and does so again
   * whenever the pointer comes to the upper edge.
   */
  function setFullScreen(site: string | null): void {
    const isFull = site !== null;
    const holder = isFull ? document.body : element;
    if (isFull)
      fullScreenNote.replaceChildren(h("b", {}, site), " fills the window. Escape leaves full screen.");
    if (stage.element.parentElement === holder) return;
    const hadFocus = document.activeElement === keys;
    stage.element.classList.toggle("is-full-screen", isFull);
    holder.append(stage.element);
    if (hadFocus) focus();
  }

  /**
   * Sends Escape to the page in full screen when another element has the focus, since that element is out of
   * sight. A menu or a dialog over the page keeps its keys.
   */
  function leaveFullScreen(event: KeyboardEvent): void {
    const { key, code, keyCode, location, repeat, altKey, ctrlKey, metaKey, shiftKey } = event;
    const isFull = stage.element.classList.contains("is-full-screen");
    const { activeElement } = document;
    if (!isFull || key !== "Escape" || !activeElement || activeElement === keys) return;
    const { x, y, width, height } = activeElement.getBoundingClientRect();
    const seen = document.elementFromPoint(x + width / 2, y + height / 2);
    if (seen && !stage.element.contains(seen)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const held = { altKey, ctrlKey, metaKey, shiftKey };
    send({ type: "keydown", key, code, keyCode, location, repeat, ...held });
  }

  function focus(): void {
    keys.focus({ preventScroll: true });
  }

  function reportFocus(): void {
    send({ type: "focus", on: document.hasFocus() && document.activeElement === keys });
  }

  function receive(output: ViewOutput): void {
    switch (output.kind) {
      case "pointer":
        surface.style.cursor = output.cursor;
        popups.showTooltip(output.tooltip);
        break;
      case "caret":
        keys.style.translate = `${output.x / stage.zoom}px ${output.y / stage.zoom}px`;
        break;
      case "picker":
        popups.showPicker(output.picker);
        break;
      case "menu":
        popups.showMenu(output.menu);
        break;
      case "dialog":
        popups.showDialog(output.dialog);
        break;
      case "full-screen":
        setFullScreen(output.site);
        break;
      case "pressed":
        // A press in the browser's own window is no event on this page, and the app's menus close only at
        // one. So one is made up. It ends at once, since nobody reports the real end, and the app draws
        // nothing during a press.
        for (const type of ["pointerdown", "pointerup"])
          stage.element.dispatchEvent(new PointerEvent(type, { bubbles: true, composed: true }));
        focus();
        break;
      case "unused-key": {
        const held = onMac() ? { metaKey: true } : { ctrlKey: true };
        element.dispatchEvent(
          new KeyboardEvent("keydown", { key: output.key, ...held, bubbles: true, cancelable: true }),
        );
        break;
      }
    }
  }

  surface.addEventListener("mousemove", ({ clientY }) => {
    if (clientY > UPPER_EDGE_PX) return;
    for (const fading of fullScreenNote.getAnimations()) {
      fading.currentTime = 0;
      fading.play();
    }
    // The note is visible again, and a page with a window of its own must leave it free.
    void watch();
  });
  window.addEventListener("keydown", leaveFullScreen, true);
  forwardPointer(stage);
  forwardKeyboard(stage, popups.takesKey);
  keys.addEventListener("focus", reportFocus);
  keys.addEventListener("blur", reportFocus);
  bridge.onOutput(({ id, output }) => id === tab && watched !== "null" && receive(output));
  coversPages(fullScreenNote);
  const covering = followCovers(stage.element, watch);
  const sizes = new ResizeObserver(watch);
  sizes.observe(element);
  sizes.observe(stage.element);
  followPlace(stage.element, watch);
  document.addEventListener("visibilitychange", watch);

  return {
    element,
    focus,
    show(id) {
      if (id === tab) return;
      putAway();
      picture.clear();
      surface.style.cursor = "";
      tab = id;
      void watch();
    },
  };
}
