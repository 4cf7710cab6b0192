/** The sign-in panel: the app's icon, a heading, and one view at a time. */
import { h } from "../design/elements.ts";
import { forThisComputer } from "./rewording.ts";

export interface Panel {
  element: HTMLElement;
  /** What was typed into a view stays there while another one shows. */
  present(view: HTMLElement, heading: { title: string; subtitle: string }, focus: HTMLElement): void;
}

export function createPanel(): Panel {
  const title = h("h1", { id: "authTitle" });
  const subtitle = h("p", { id: "authSubtitle" });
  const stage = h("div");

  return {
    element: h(
      "div",
      { class: "auth", role: "group", "aria-labelledby": "authTitle", "aria-describedby": "authSubtitle" },
      h("header", {}, title, subtitle),
      stage,
    ),
    present(view, heading, focus) {
      title.textContent = heading.title;
      subtitle.textContent = forThisComputer(heading.subtitle);
      if (!stage.contains(view)) stage.replaceChildren(view);
      focus.focus();
    },
  };
}
