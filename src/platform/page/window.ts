/**
 * Draws one window of the app: its pages, stacked. It runs in a script world of its own, so no page can reach it.
 * The host sends the whole picture each time; frames are never moved in the document, since moving one reloads it.
 */

import type { Cover } from "../../common/contract/records/web-view.ts";
import {
  type DrawnView,
  type DrawnWindow,
  type FromWindow,
  frameName,
  type ToWindow,
} from "../chromium/messages.ts";
import type { KeyPattern, Look } from "../desktop.ts";
import { suppressBrowserDefaults } from "./browser-defaults.ts";
import { createDialogLayer } from "./dialogs.ts";
import { h } from "./elements.ts";
import { watchKeys } from "./keys.ts";
import { createTextMenu } from "./text-menu.ts";

const CLOSING_MS = 2000;
/** How long somebody who drags a window to another screen still moves it there. */
const MOVING_MS = 1000;

interface Frame {
  element: HTMLIFrameElement;
  load: number;
  layer: number;
  visible: boolean;
}

export function start(post: (message: FromWindow) => void): { receive(message: ToWindow): void } {
  const frames = new Map<number, Frame>();
  const textMenu = createTextMenu(window, (command) => post({ kind: "edit", command }));
  const dialogs = createDialogLayer(textMenu, (box, message) => post({ kind: "dialog", box, message }));
  let takes: readonly KeyPattern[] = [];
  watchKeys(
    window,
    // While a box is open it gets all keys, those of the menu too.
    () => ({ takes: dialogs.isOpen() ? [] : takes, reportAll: false }),
    (press) => post({ kind: "key", press }),
  );
  window.addEventListener("focus", () => {
    post({ kind: "focus", on: true });
    focusTop();
  });
  const reportFocus = () => post({ kind: "focus", on: document.hasFocus() });
  window.addEventListener("blur", reportFocus);
  // The only sign of a window being minimised, or brought back, while another has the keyboard.
  document.addEventListener("visibilitychange", reportFocus);
  const reportSize = () => post({ kind: "resize" });
  window.addEventListener("resize", reportSize);
  // The only sign of a window being moved to another screen, unless it gets another size there. It comes half way, when
  // nobody could tell on which of the two the window is.
  (screen as Screen & EventTarget).addEventListener("change", () => setTimeout(reportSize, MOVING_MS));
  window.addEventListener("beforeunload", () => {
    post({ kind: "closing" });
    // The windows of web pages that lie in this one would end with it. This waits until the host has taken
    // them out, and ends the wait.
    const since = performance.now();
    while (performance.now() - since < CLOSING_MS);
  });
  suppressBrowserDefaults(window, textMenu);

  /** Tells the host of boxes and text menus over the pages. All of them are children of the body. */
  function tellCovering(): void {
    const menus = [...document.querySelectorAll(".text-menu")].map(
      (layer) => layer.shadowRoot!.querySelector("[role=menu]")!,
    );
    const layers = [...dialogs.boxes(), ...menus];
    post({ kind: "covering", covers: layers.map(coverOf), isBehind: layers.length > 0 });
  }
  new MutationObserver(tellCovering).observe(document.body, { childList: true });

  /**
   * The keyboard belongs to the page on top, since it covers all others. To focus only the frame's element would take it
   * from the page that had it, and give it to nobody.
   */
  function focusTop(): void {
    const shown = [...frames.values()].filter((frame) => frame.visible);
    const top = shown.sort((one, other) => other.layer - one.layer)[0]?.element;
    if (top !== document.activeElement) top?.contentWindow?.focus();
  }

  /** Waits a moment, until the keyboard has arrived where it goes. */
  function followFrame(): void {
    setTimeout(() => {
      dialogs.reclaimKeyboard();
      reportFocus();
    });
  }

  /**
   * The scripts of a page out of sight go on. Without this they could focus a field of theirs, and what somebody types into
   * the page above would go there.
   */
  function keepFromKeyboard({ element, visible }: Frame): void {
    element.contentDocument?.documentElement?.toggleAttribute("inert", !visible);
  }

  function frameOf(view: DrawnView): Frame {
    const known = frames.get(view.id);
    if (known) return known;
    const element = document.createElement("iframe");
    element.name = frameName(view.id);
    element.allow =
      "microphone; camera; clipboard-read; clipboard-write; fullscreen; autoplay; display-capture";
    const frame: Frame = { element, load: 0, layer: 0, visible: false };
    element.addEventListener("load", () => {
      keepFromKeyboard(frame);
      // While a frame has the keyboard, only the frame hears that the user has left the window or come back.
      for (const type of ["focus", "blur"]) element.contentWindow?.addEventListener(type, followFrame);
      // A frame that had the keyboard loses it to its next document.
      if (document.activeElement === element) {
        element.contentWindow?.focus();
        // Orca looks up only once in which window a page lies, and never reads out the news of a page that it can't place.
        // The browser may tell it too late, but tells it at once when this document's caret moves. Nobody sees that caret.
        getSelection()?.removeAllRanges();
        getSelection()?.setPosition(document.body);
      }
      // Nobody has heard of a focus that came while the frame was loading.
      followFrame();
    });
    frames.set(view.id, frame);
    return frame;
  }

  function drawView(view: DrawnView, layer: number): void {
    const frame = frameOf(view);
    Object.assign(frame, { layer, visible: view.visible });
    const { style } = frame.element;
    style.zIndex = String(layer);
    style.visibility = view.visible ? "visible" : "hidden";
    style.background = view.background;
    style.zoom = String(view.zoom);
    keepFromKeyboard(frame);
    if (frame.load === view.load) return;
    if (frame.element.isConnected) frame.element.contentWindow!.location.replace(view.url);
    else {
      frame.element.src = view.url;
      document.body.append(frame.element);
    }
    frame.load = view.load;
  }

  function draw(picture: DrawnWindow): void {
    document.title = picture.title;
    document.body.style.background = picture.background;
    document.querySelector("meta[name=theme-color]")?.setAttribute("content", picture.background);
    // Once the frame that had the keyboard is gone, the document no longer says that the window has it.
    const hadKeyboard = document.hasFocus();
    const wanted = new Set(picture.views.map((view) => view.id));
    for (const [id, frame] of frames) {
      if (wanted.has(id)) continue;
      frame.element.remove();
      frames.delete(id);
    }
    picture.views.forEach(drawView);
    // The look's style sheet is only for boxes, so the pages are loaded first.
    applyLook(picture.look);
    if (hadKeyboard) focusTop();
  }

  return {
    receive(message) {
      switch (message.kind) {
        case "draw":
          draw(message.picture);
          break;
        case "focus":
          dialogs.whenFree(() => frames.get(message.view)?.element.contentWindow?.focus());
          break;
        case "keys":
          takes = message.takes;
          break;
        case "dialogs":
          dialogs.draw(message.boxes);
          break;
        case "dialog":
          dialogs.receive(message.box, message.message);
          break;
      }
    },
  };
}

function applyLook({ tone, theme }: Look): void {
  const root = document.documentElement;
  root.style.colorScheme = tone;
  if (!theme) return;
  for (const [name, value] of Object.entries(theme.attributes)) {
    if (root.getAttribute(name) !== value) root.setAttribute(name, value);
  }
  const link =
    document.querySelector<HTMLLinkElement>("link[rel=stylesheet]") ??
    document.head.appendChild(h("link", { rel: "stylesheet" }));
  if (link.getAttribute("href") !== theme.styleSheet) link.href = theme.styleSheet;
}

function coverOf(element: Element): Cover {
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    x,
    y,
    width,
    height,
    radius: Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0,
  };
}
