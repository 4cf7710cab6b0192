/** The see-through glass behind the dashboard, which only macOS has. */
import type { WindowGlass } from "../../../../common/contract/desktop.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import type { AppWindow, Os } from "../../../../platform/desktop.ts";
import { TRANSPARENT } from "./window-looks.ts";

export type GlassAnswer = WindowGlass & { ok: boolean; vibrancy: boolean };

export const NO_GLASS: GlassAnswer = { ok: false, mode: "solid", level: 0, vibrancy: false };

type GlassWindow = Pick<AppWindow, "setBackground" | "setMaterial">;

export interface GlassParts {
  os: Os;
  window(): GlassWindow | null;
  isDashboardShown(): boolean;
  solidColour(): string;
}

export interface AgentWindowGlass {
  /** Takes the dashboard's request. It is kept while another pane is shown, so the page needn't ask again. */
  apply(request: unknown): GlassAnswer;
  /** Forgets the request when the page that made it is gone. */
  reset(): void;
  /** After the shown pane or the theme has changed. */
  repaint(): void;
}

export function createAgentWindowGlass(parts: GlassParts): AgentWindowGlass {
  const isMac = parts.os === "darwin";
  let requested: WindowGlass | null = null;
  /** How the window was last painted. Setting the same again would make it flicker. */
  let painted: { window: GlassWindow; material: "under-window" | null; colour: string } | null = null;

  function repaint(): GlassAnswer {
    const window = parts.window();
    if (!window) return NO_GLASS;
    const glass =
      parts.isDashboardShown() && requested?.mode !== "solid" && requested?.level ? requested : null;
    const material = glass?.mode === "frosted" ? "under-window" : null;
    try {
      paint(window, material, glass ? TRANSPARENT : parts.solidColour());
      return { ...NO_GLASS, ...glass, ok: true, vibrancy: material !== null };
    } catch {
      fallBack(window);
      return NO_GLASS;
    }
  }

  function paint(window: GlassWindow, material: "under-window" | null, colour: string): void {
    const before = painted?.window === window ? painted : null;
    if (isMac && material !== before?.material) window.setMaterial(material);
    if (colour !== before?.colour) window.setBackground(colour);
    painted = { window, material, colour };
  }

  /** An effect that failed must not leave a window that is transparent without its blur. */
  function fallBack(window: GlassWindow): void {
    painted = null;
    try {
      window.setBackground(parts.solidColour());
      if (isMac) window.setMaterial(null);
    } catch {
      // The window is closing.
    }
  }

  return {
    apply(asked) {
      if (!isMac || !isWindowGlass(asked)) return NO_GLASS;
      requested = { mode: asked.mode, level: asked.level };
      const answer = repaint();
      return parts.isDashboardShown() ? answer : NO_GLASS;
    },
    reset() {
      requested = null;
      repaint();
    },
    repaint,
  };
}

function isWindowGlass(value: unknown): value is WindowGlass {
  const { mode, level } = fieldsOf(value);
  const isMode = mode === "solid" || mode === "clear" || mode === "frosted";
  return isMode && typeof level === "number" && level >= 0 && level <= 100;
}
