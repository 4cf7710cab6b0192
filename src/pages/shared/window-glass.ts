/**
 * How much of the desktop shows through the window, which only macOS can do. The window's material is on or off; how
 * much of it is seen is `--frame-alpha` alone, so moving the slider asks nothing of the system.
 */
import { getTheme, levelFor, surface } from "../../common/rules/looks/agent-appearance.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { readStoredJson, writeStoredJson } from "./page-store.ts";

const LEVELS_KEY = "tamsel_agent_code_glass_levels";
const LEVEL_CHANGE = "tamsel:glass-level-change";
const GLASS = "frame-glass";

const themeInForce = () => getTheme(document.documentElement.dataset.agentTheme).id;
const savedLevels = () => fieldsOf(readStoredJson(LEVELS_KEY));

/** The glass of the theme in force, from 0 (solid) to 100. */
export function glassLevel(): number {
  return levelFor(themeInForce(), savedLevels());
}

/** Returns whether the store took it. */
export function setGlassLevel(level: number): boolean {
  if (!writeStoredJson(LEVELS_KEY, { ...savedLevels(), [themeInForce()]: level })) return false;
  window.dispatchEvent(new Event(LEVEL_CHANGE));
  return true;
}

/** Runs once, when the page starts. */
export function followWindowGlass(): void {
  const root = document.documentElement;
  /** The last request that has not failed. */
  let asked: { key: string } | null = null;

  function paint(): void {
    const alpha = root.classList.contains(GLASS) ? Math.round(100 - glassLevel()) / 100 : 1;
    root.style.setProperty("--frame-alpha", String(alpha));
  }

  async function sync(): Promise<void> {
    paint();
    const { id, mode, level } = surface(themeInForce(), glassLevel());
    const request = { key: `${id}:${mode}` };
    if (asked?.key === request.key) return;
    asked = request;
    const answer = await window.zpAgent
      .setWindowVibrancy({ mode, level: level > 0 ? 1 : 0 })
      .catch(() => null);
    if (asked !== request) return;
    if (!answer?.ok) asked = null;
    root.classList.toggle(GLASS, answer?.ok === true && answer.mode !== "solid");
    paint();
  }

  new MutationObserver(sync).observe(root, { attributeFilter: ["data-agent-theme"] });
  window.addEventListener(LEVEL_CHANGE, sync);
  window.addEventListener("focus", sync);
  void sync();
}
