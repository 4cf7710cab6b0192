import { h } from "../../design/elements.ts";
import { SCREENS, type Screen } from "./screens.ts";

export interface Rail {
  element: HTMLElement;
  /** Marks the button of the screen that is shown. */
  mark(screen: Screen): void;
}

export function createRail(choose: (screen: Screen) => void): Rail {
  const buttons = SCREENS.map((screen) =>
    h(
      "button",
      {
        type: "button",
        class: "rail-button",
        title: screen.title,
        "aria-label": screen.title,
        click: () => choose(screen),
      },
      icon(screen),
    ),
  );
  return {
    element: h("nav", { class: "rail", "aria-label": "Screens" }, ...buttons),
    mark(screen) {
      buttons.forEach((button, index) => {
        if (SCREENS[index] === screen) button.setAttribute("aria-current", "page");
        else button.removeAttribute("aria-current");
      });
    },
  };
}

function icon(screen: Screen): Element {
  const drawing = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  drawing.setAttribute("viewBox", "0 0 20 20");
  drawing.setAttribute("aria-hidden", "true");
  const line = document.createElementNS("http://www.w3.org/2000/svg", "path");
  line.setAttribute("d", screen.icon);
  drawing.append(line);
  return drawing;
}
