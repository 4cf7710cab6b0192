/** The dashboard's frame: title bar, rail, and the one screen that is shown. */
import type { AppFeatures, DashboardView } from "../../contract/records/app.ts";
import { h } from "../../design/elements.ts";
import { AGENTS_MODE } from "../agents/model/frame.ts";
import { productEvent } from "../shared/product-events.ts";
import { buildToast } from "../shared/toast.ts";
import { exposedFeature, featureMarkers, isHidden, normalizeFeatures } from "./app-features.ts";
import { createRail, type Rail } from "./rail.ts";
import { SCREEN_NAMES, SCREENS, type ScreenName, screenOf } from "./screens.ts";
import { unbuiltScreen } from "./unbuilt-screen.ts";

/** Lasts as long as the window: a page that loads again finds its screen, and a new window starts at home. */
const SCREEN_KEY = "tamsel-view";

export interface Frame {
  readonly rail: Rail;
  /** Null until the main process has named them. */
  readonly appFeatures: AppFeatures | null;
  showView(name: DashboardView): void;
  /** Goes back to where the page was before it loaded again. On Home, the way on is then one key away. */
  restoreView(): void;
  applyAppFeatures(sent: unknown): void;
}

/** Fills the page's body. `contents` are the screens that are built. */
export function createFrame(contents: Partial<Record<ScreenName, HTMLElement>>): Frame {
  const { body } = document;
  const rail = createRail(showView);
  const title = h("h1", { id: "barTitle" });
  const sections = SCREEN_NAMES.map((name) =>
    h(
      "section",
      { id: `view-${name}`, class: "screen", "aria-label": SCREENS[name].title },
      contents[name] ?? unbuiltScreen(name, showView),
    ),
  );
  let current: ScreenName = "today";
  let features: AppFeatures | null = null;
  let analyticsView = "none";

  body.append(
    h("header", { class: "title-bar" }, title),
    rail.element,
    h("main", {}, ...sections),
    buildToast(),
  );
  show("today");

  function showView(name: string): void {
    const wanted = screenOf(name);
    if (!wanted) return;
    const hidden = isHidden(wanted, features);
    remember(hidden ? "agents" : name);
    show(hidden ? "agents" : wanted);
    report();
  }

  // Styles key off these two markers. A selector that asks which section is shown would be tried again at nearly every
  // change inside the page, and restyle the whole window while agents stream.
  function show(screen: ScreenName): void {
    current = screen;
    body.dataset.view = screen;
    body.classList.toggle(AGENTS_MODE, screen === "agents");
    for (const section of sections) section.hidden = section.id !== `view-${screen}`;
    title.textContent = SCREENS[screen].barTitle ?? SCREENS[screen].title;
    rail.mark(screen);
  }

  function report(): void {
    const screen = current === "today" ? "home" : current;
    if (screen !== analyticsView) {
      productEvent("screen_viewed", { screen, previous_screen: analyticsView });
      if (screen === "help") productEvent("help_opened", { entry_point: "dashboard" });
      analyticsView = screen;
    }
    const feature = exposedFeature(current, features);
    if (feature) productEvent("feature_exposed", { feature_id: feature, eligibility: "enabled" });
  }

  return {
    rail,
    showView,
    get appFeatures() {
      return features;
    },
    restoreView() {
      const name = remembered();
      if (name && name !== current) showView(name);
      if (current === "today") body.querySelector<HTMLElement>("#view-today button")?.focus();
    },
    applyAppFeatures(sent) {
      const next = normalizeFeatures(sent);
      if (!next) return;
      const dictationWentOff = features?.dictation === true && !next.dictation;
      features = next;
      for (const [marker, on] of Object.entries(featureMarkers(next))) body.classList.toggle(marker, on);
      if (isHidden(current, next) || (current === "dictation" && dictationWentOff)) showView("agents");
      else rail.mark(current);
    },
  };
}

function remember(name: string): void {
  try {
    sessionStorage.setItem(SCREEN_KEY, name);
  } catch {
    // The page then starts at home after a reload.
  }
}

function remembered(): string | null {
  try {
    return sessionStorage.getItem(SCREEN_KEY);
  } catch {
    return null;
  }
}
