/** How a window looks before and around its page. */

import { type AppTheme, getTheme } from "../../../../common/rules/looks/agent-appearance.ts";
import type { Look, TitleBarOverlay } from "../../../../platform/desktop.ts";

/** Each is the surface that its theme paints across the window and its secondary text, so that nothing flashes. */
const WINDOW_COLOURS: Record<AppTheme, { background: string; symbol: string }> = {
  tamsel: { background: "#141110", symbol: "#DCD9D6" },
  light: { background: "#FFFFFF", symbol: "#514D48" },
  ubuntu: { background: "#300A24", symbol: "#CCCCCC" },
  green: { background: "#000000", symbol: "#4DBF3A" },
};

const WINDOWS_TITLE_BAR_HEIGHT = 40;

export const TRANSPARENT = "#00000000";

export function themeBg(theme: AppTheme): string {
  return WINDOW_COLOURS[theme].background;
}

/** For what the desktop layer draws itself. */
export function hostLook(theme: AppTheme): Look {
  return {
    tone: getTheme(theme).tone,
    background: themeBg(theme),
    theme: { styleSheet: "/host.css", attributes: { "data-agent-theme": theme } },
  };
}

/** What every page is started with, so that its first paint has the theme. */
export function themeArgs(theme: AppTheme): string[] {
  return [`--zp-theme=${getTheme(theme).tone}`, `--zp-agent-theme=${theme}`];
}

export function windowsTitleBarOverlay(theme: AppTheme): TitleBarOverlay {
  const { background, symbol } = WINDOW_COLOURS[theme];
  return { color: background, symbolColor: symbol, height: WINDOWS_TITLE_BAR_HEIGHT };
}
