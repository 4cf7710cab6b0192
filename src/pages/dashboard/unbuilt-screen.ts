import { h } from "../../design/elements.ts";
import { here } from "../shared/platform-words.ts";
import { SCREENS, type ScreenName } from "./screens.ts";

/** Says that a screen is still to come, and shows the way to the one that is there. */
export function unbuiltScreen(name: ScreenName, showView: (name: ScreenName) => void): HTMLElement {
  const go = (screen: ScreenName, label: string) =>
    h("button", { type: "button", class: "t-btn t-btn--primary", click: () => showView(screen) }, label);
  return h(
    "div",
    { class: "unbuilt" },
    h(
      "div",
      { class: "unbuilt__usual" },
      h("p", {}, `The ${SCREENS[name].barTitle ?? SCREENS[name].title} screen is not built yet.`),
      name === "today" && go("agents", "Go to your agents"),
    ),
    name === "meetings" &&
      h(
        "div",
        { class: "unbuilt__needs-dictation" },
        h("h2", {}, "Meetings need dictation"),
        h(
          "p",
          {},
          here(
            "Meetings are transcribed with the same speech engine as dictation, right on this Mac. Set up dictation first.",
          ),
        ),
        go("dictation", "Set up dictation"),
      ),
  );
}
