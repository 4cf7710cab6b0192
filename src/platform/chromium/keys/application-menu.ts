/** The application menu as a box over the window, since a browser's app window has no menu bar. Alt opens it. */
import type { KeyPattern, MenuItem, MenuRole, Os } from "../../desktop.ts";

/** Alt pressed and let go alone. A Mac's browser has its own menu bar. */
export const MENU_KEY: KeyPattern = { type: "up", key: "Alt", control: false, meta: false, shift: false };

const ROLE_LABELS: Partial<Record<MenuRole, string>> = {
  quit: "Quit",
  forceReload: "Force Reload",
  toggleDevTools: "Developer Tools",
  toggleFullScreen: "Full Screen",
  minimize: "Minimize",
  close: "Close Window",
};

/** The standard menus, as far as their items make sense in the box. Editing has its own menu in each text field. */
const STANDARD: Partial<Record<MenuRole, MenuItem[]>> = {
  windowMenu: [{ role: "minimize" }, { role: "close" }],
};

export interface MenuChoice {
  label: string;
  key: string;
  /** The menu that it stands in. */
  menu: string;
  item: MenuItem;
}

export function menuChoices(menus: readonly MenuItem[], os: Os): MenuChoice[] {
  return menus.flatMap((menu) =>
    (menu.submenu ?? (menu.role && STANDARD[menu.role]) ?? []).flatMap((item) => {
      const label = item.label ?? (item.role && ROLE_LABELS[item.role]);
      if (!label || item.visible === false || item.enabled === false) return [];
      return { label, key: keyName(item.accelerator, os), menu: menu.label ?? "Window", item };
    }),
  );
}

function keyName(accelerator = "", os: Os): string {
  return accelerator.replace("CmdOrCtrl", os === "darwin" ? "Cmd" : "Ctrl").replace("Plus", "+");
}
