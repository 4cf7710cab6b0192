/** The column of screens at the window's left edge. */
import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import type { ScreenName } from "../shared/screen.ts";
import type { ScreenRow } from "./screens.ts";

export interface Rail {
  element: HTMLElement;
  /** The place for the account button and the update cue. */
  foot: HTMLElement;
  /** Marks the button of the screen that is shown. Called again when buttons above it have come or gone. */
  mark(screen: ScreenName): void;
  /** Puts a dot on a screen's button, and says why. An empty text removes it. */
  setBadge(screen: ScreenName, why: string): void;
}

export function createRail(rows: [ScreenName, ScreenRow][], choose: (screen: ScreenName) => void): Rail {
  const buttons = new Map<ScreenName, HTMLElement>();
  for (const [screen, { title, icon }] of rows) {
    if (!icon) continue;
    const props = { "data-view": screen, "data-tip": title, "data-tip-side": "right", "aria-label": title };
    buttons.set(
      screen,
      h(
        "button",
        { type: "button", class: "rail-button", ...props, click: () => choose(screen) },
        iconElement(icon, 20),
      ),
    );
  }
  let current: HTMLElement | undefined;
  let placing = 0;
  const highlight = h("span", { class: "rail-highlight", "aria-hidden": "true" });
  const foot = h("div", { class: "rail-foot" });

  function placeHighlight(): void {
    const isShown = current?.checkVisibility() === true;
    if (isShown) highlight.style.translate = `0 ${current!.offsetTop}px`;
    highlight.classList.toggle("is-on", isShown);
  }

  return {
    element: h("nav", { class: "rail", "aria-label": "Screens" }, highlight, ...buttons.values(), foot),
    foot,
    mark(screen) {
      for (const [name, button] of buttons) button.ariaCurrent = name === screen ? "page" : null;
      current = buttons.get(screen);
      // Measured in the next frame. At once, it would lay out the whole page, which may still be growing.
      cancelAnimationFrame(placing);
      placing = requestAnimationFrame(placeHighlight);
    },
    setBadge(screen, why) {
      const button = buttons.get(screen);
      if (!button || button.ariaDescription === (why || null)) return;
      button.ariaDescription = why || null;
      button.classList.toggle("has-badge", why !== "");
    },
  };
}
