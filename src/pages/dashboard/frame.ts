/** The dashboard's frame: title bar, rail, and the one screen that is shown. */
import type { AppFeatures } from "../../common/contract/records/app.ts";
import { h } from "../design/elements.ts";
import { productEvent } from "../shared/product-events.ts";
import type { Dashboard, ScreenName } from "../shared/screen.ts";
import { buildToast } from "../shared/toast.ts";
import { AGENTS_MODE, earlyWordsField, focusEarlyWords } from "./agents/when-there.ts";
import { featureMarkers, normalizeFeatures } from "./app-features.ts";
import { createRail } from "./rail.ts";
import { createScreenSlot } from "./screen-slot.ts";
import type { ScreenRow, Screens } from "./screens.ts";

/**
 * Kept in the session storage, which lasts as long as the window. A page that loads again opens its last
 * screen, and a new window Home.
 */
const SCREEN_KEY = "tamsel-view";

export interface Frame extends Dashboard {
  /** Goes back to where the page was before it loaded again. */
  restoreView(): void;
  /** Gets the Agents view ready, whichever screen is shown. Every screen but Home builds on it. */
  loadAgents(): Promise<void>;
  applyAppFeatures(sent: unknown): void;
}

/** Fills the page's body. */
export function createFrame(screens: Screens): Frame {
  const { body } = document;
  const rows = Object.entries(screens) as [ScreenName, ScreenRow][];
  const rail = createRail(rows, showView);
  const title = h("h1", { id: "barTitle", hidden: true });
  let current: ScreenName = "today";
  let features: AppFeatures | null = null;
  let analyticsView = "none";

  const frame: Frame = {
    get appFeatures() {
      return features;
    },
    railFoot: rail.foot,
    setBadge: rail.setBadge,
    showView,
    restoreView,
    loadAgents,
    applyAppFeatures,
  };
  const before = (name: ScreenName) => (name === "agents" ? async () => {} : loadAgents);
  const slots = new Map(rows.map(([name, row]) => [name, createScreenSlot(name, row, frame, before(name))]));
  const sections = [...slots.values()].map((slot) => slot.element);
  body.append(
    h("header", { class: "title-bar" }, title),
    rail.element,
    h("main", {}, ...sections),
    buildToast(),
  );
  slots.get("agents")!.element.append(earlyWordsField());
  for (const slot of slots.values()) slot.start();
  void show("today");
  return frame;

  function loadAgents(): Promise<void> {
    return slots.get("agents")!.load();
  }

  /** A name that is neither a screen's nor a tab's is ignored. */
  async function showView(name: string, tab?: string): Promise<void> {
    const [screen] = rows.find(([screen, { tabs }]) => screen === name || tabs?.includes(name)) ?? [];
    if (!screen) return;
    if (!isOffered(screen)) return showView("agents");
    const asked = screen === name ? tab : name;
    remember(asked && screens[screen].tabs?.includes(asked) ? asked : screen);
    report(screen);
    await show(screen, asked);
  }

  function show(screen: ScreenName, tab?: string): Promise<void> {
    if (screen !== current) slots.get(current)!.hide();
    current = screen;
    // Style rules use these two markers. A selector that asks which section is visible would be tried again
    // at nearly every change in the page, and restyle the whole window while agents stream.
    body.dataset.view = screen;
    body.classList.toggle(AGENTS_MODE, screen === "agents");
    const row = screens[screen];
    title.textContent = row.namesItself ? "" : (row.barTitle ?? row.title);
    title.hidden = !title.textContent;
    const shown = slots.get(screen)!.show(tab);
    if (screen === "agents") focusEarlyWords();
    rail.mark(current);
    return shown;
  }

  function report(name: ScreenName): void {
    const screen = name === "today" ? "home" : name;
    if (screen !== analyticsView) {
      productEvent("screen_viewed", { screen, previous_screen: analyticsView });
      if (screen === "help") productEvent("help_opened", { entry_point: "dashboard" });
      analyticsView = screen;
    }
    const feature = screens[name].exposes?.(features);
    if (feature) productEvent("feature_exposed", { feature_id: feature, eligibility: "enabled" });
  }

  function isOffered(screen: ScreenName): boolean {
    return !features || (screens[screen].isOffered?.(features) ?? true);
  }

  function restoreView(): void {
    const name = remembered();
    if (name && name !== current) void showView(name);
  }

  function applyAppFeatures(sent: unknown): void {
    const next = normalizeFeatures(sent);
    if (!next) return;
    const dictationWentOff = features?.dictation === true && !next.dictation;
    features = next;
    for (const [marker, on] of Object.entries(featureMarkers(next))) body.classList.toggle(marker, on);
    if (!isOffered(current) || (current === "dictation" && dictationWentOff)) void showView("agents");
    else rail.mark(current);
    for (const slot of slots.values()) slot.featuresChanged();
  }
}

function remember(name: string): void {
  try {
    sessionStorage.setItem(SCREEN_KEY, name);
  } catch {
    // Without storage, the page opens Home after a reload.
  }
}

function remembered(): string | null {
  try {
    return sessionStorage.getItem(SCREEN_KEY);
  } catch {
    return null;
  }
}
