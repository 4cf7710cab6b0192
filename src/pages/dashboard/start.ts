import { h } from "../../design/elements.ts";
import { migrateLocalStore } from "../shared/local-store-migration.ts";
import { createRail } from "./rail.ts";
import { SCREENS, type Screen } from "./screens.ts";

/** Where a page that loads again in the same window finds the screen it was on. */
const SCREEN_KEY = "tamsel-view";

// Before anything reads the page's store: it may still lie under the keys of an earlier name.
migrateLocalStore(window.localStorage, console.info);

const rail = createRail(show);
const title = h("h1", {});
const quiet = h("p", {});
document.body.append(
  h("header", { class: "title-bar" }, title),
  rail.element,
  h("main", { class: "screen" }, quiet),
);
show(SCREENS.find((screen) => screen.id === sessionStorage.getItem(SCREEN_KEY)) ?? SCREENS[0]!);

function show(screen: Screen): void {
  sessionStorage.setItem(SCREEN_KEY, screen.id);
  rail.mark(screen);
  title.textContent = screen.title;
  quiet.textContent = "Nothing is here yet.";
}
