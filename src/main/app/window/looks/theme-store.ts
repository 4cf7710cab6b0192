import { type AppTheme, getTheme } from "../../../../common/rules/looks/agent-appearance.ts";
import type { Listen } from "../../../../platform/desktop.ts";
import { Signal } from "../../../../platform/signal.ts";
import type { SettingsStore } from "../../../base/settings-store.ts";

/** The one theme that all of the app's windows use. */
export interface ThemeStore {
  get(): AppTheme;
  /** An id that is no theme means the default. Returns the theme now in force. */
  set(id: unknown): AppTheme;
  readonly onChange: Listen<[theme: AppTheme]>;
}

export function createThemeStore(
  settings: Pick<SettingsStore, "readSettings" | "writeSettings">,
): ThemeStore {
  const changed = new Signal<[AppTheme]>();
  let current = getTheme(settings.readSettings().agentTheme).id;

  return {
    get: () => current,
    set(id) {
      const theme = getTheme(id).id;
      // The dashboard reports its theme on every load.
      if (theme === current) return theme;
      current = theme;
      settings.writeSettings({ agentTheme: theme });
      changed.emit(theme);
      return theme;
    },
    onChange: changed.listen,
  };
}
