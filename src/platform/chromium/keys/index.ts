/** The application menu and the keys that work in every window of the app: the menu's, and those of shortcuts. */
import type { KeyPress, MenuItem, MenuRole, Menus, Os, Shortcuts } from "../../desktop.ts";
import type { HostDialogs } from "../dialogs/index.ts";
import type { Records } from "../recorded.ts";
import type { Surroundings } from "../surroundings.ts";
import type { HostWindow } from "../windows.ts";
import { itemsWithKeys, matchesKey } from "./accelerators.ts";
import { MENU_KEY, menuChoices } from "./application-menu.ts";

export interface AppKeysParts {
  os: Os;
  records: Records;
  globalKeys: Surroundings["globalKeys"];
  dialogs: Pick<HostDialogs, "menu">;
  /** What the menu says under the app's name. */
  versions(): string;
  windows(): Iterable<HostWindow>;
  focusedWindow(): HostWindow | null;
  openDevTools(window: HostWindow): void;
  quit(): void;
  /** Called when the keys that the app takes have changed. */
  changed(): void;
}

export function createAppKeys(parts: AppKeysParts) {
  const { os, records, globalKeys, dialogs, focusedWindow } = parts;
  const shortcuts = new Map<string, () => void>();
  let menuItems: ReturnType<typeof itemsWithKeys> = [];

  /** A system-wide key that the system doesn't hand over still works while one of the app's windows has the keyboard. */
  const keyItems = () => [
    ...menuItems,
    ...itemsWithKeys(
      [...shortcuts].map(([accelerator, click]): MenuItem => ({ accelerator, click })),
      os,
    ),
  ];
  const hasMenuKey = () => os !== "darwin" && records.applicationMenu.length > 0;
  const taken = () => [...keyItems().map(({ pattern }) => pattern), ...(hasMenuKey() ? [MENU_KEY] : [])];

  function refresh(): void {
    parts.changed();
    for (const window of parts.windows()) {
      window.surface?.post({ kind: "keys", takes: taken() });
      for (const page of window.pages) page.refreshKeys();
    }
  }

  async function openMenu(): Promise<void> {
    const window = focusedWindow();
    const choices = menuChoices(records.applicationMenu, os);
    const chosen =
      choices[await dialogs.menu(window, { title: "Tamsel", detail: parts.versions(), choices })];
    if (chosen?.item.click) chosen.item.click(window, { byAccelerator: false });
    else if (chosen?.item.role) runRole(chosen.item.role, window);
  }

  function press(press: KeyPress): void {
    if (hasMenuKey() && matchesKey(MENU_KEY, press)) return void openMenu();
    const item = keyItems().find(({ pattern }) => matchesKey(pattern, press))?.item;
    if (item?.click) item.click(focusedWindow(), { byAccelerator: true });
    else if (item?.role) runRole(item.role, focusedWindow());
  }

  function runRole(role: MenuRole, window: HostWindow | null): void {
    if (role === "quit") parts.quit();
    else if (role === "toggleFullScreen") window?.setFullScreen(!window.isFullScreen());
    else if (role === "forceReload") for (const page of window?.views() ?? []) page.reload();
    else if (role === "toggleDevTools" && window) parts.openDevTools(window);
    else if (role === "close") window?.close();
    else if (role === "minimize") window?.minimize();
  }

  const menu: Menus = {
    setApplication(items) {
      records.applicationMenu = items;
      menuItems = itemsWithKeys(items, os);
      refresh();
    },
  };

  const registered: Shortcuts = {
    async register(accelerator, pressed) {
      if (shortcuts.has(accelerator)) return false;
      shortcuts.set(accelerator, pressed);
      const isOurs = await globalKeys.grab(accelerator, pressed);
      if (!isOurs && shortcuts.get(accelerator) === pressed) shortcuts.delete(accelerator);
      refresh();
      return isOurs;
    },
    areGlobal: globalKeys.areGlobal,
    unregister(accelerator) {
      globalKeys.release(accelerator);
      if (shortcuts.delete(accelerator)) refresh();
    },
  };

  return { taken, press, menu, shortcuts: registered };
}
