import type { AppWindow, MenuItem, Os, Page } from "../../../../platform/desktop.ts";
import { stepZoom } from "../page-zoom.ts";
import type { ChatSwitchKeys } from "./chat-switch-keys.ts";

export interface MenuActions extends Pick<ChatSwitchKeys, "stepChatSwitch"> {
  openSettings(): void;
  toggleRadio(): void;
}

const separator: MenuItem = { separator: true };

export function buildApplicationMenu(os: Os, actions: MenuActions): MenuItem[] {
  const settings: MenuItem = { label: "Settings…", accelerator: "CmdOrCtrl+,", click: actions.openSettings };
  const quit: MenuItem = { role: "quit", accelerator: "CmdOrCtrl+Q" };
  // Spelled out, because the standard one has no Settings.
  const macAppMenu: MenuItem = {
    role: "appMenu",
    submenu: [
      { role: "about" },
      separator,
      settings,
      separator,
      { role: "services" },
      separator,
      { role: "hide" },
      { role: "hideOthers" },
      { role: "showAll" },
      separator,
      quit,
    ],
  };
  const fileMenu: MenuItem = { label: "File", submenu: [settings, separator, quit] };
  const first: MenuItem[] = os === "darwin" ? [macAppMenu] : [{ role: "appMenu" }, fileMenu];
  return [...first, { role: "editMenu" }, viewMenu(os, actions), { role: "windowMenu" }];
}

function viewMenu(os: Os, { stepChatSwitch, toggleRadio }: MenuActions): MenuItem {
  const zoom = (action: "in" | "out" | "reset") => (window: AppWindow | null) => {
    const page = ownPage(window);
    if (page) stepZoom(action, page);
  };
  const switchChat =
    (dir: 1 | -1): MenuItem["click"] =>
    (window, { byAccelerator }) =>
      stepChatSwitch(dir, window, byAccelerator);

  return {
    label: "View",
    submenu: [
      { label: "Reload", click: (window) => ownPage(window)?.reload() },
      { role: "forceReload" },
      { role: "toggleDevTools" },
      separator,
      { label: "Actual Size", accelerator: "CmdOrCtrl+0", click: zoom("reset") },
      { label: "Zoom In", accelerator: "CmdOrCtrl+Plus", click: zoom("in") },
      // Zooming in needs Shift on many keyboards. Most people press the key without it.
      { label: "Zoom In (Equal)", accelerator: "CmdOrCtrl+=", visible: false, click: zoom("in") },
      { label: "Zoom Out", accelerator: "CmdOrCtrl+-", click: zoom("out") },
      separator,
      { role: "toggleFullScreen", accelerator: os === "darwin" ? "Control+Command+F" : "F11" },
      separator,
      // macOS keeps these keys for its own window switcher, and yields them only to a menu.
      { label: "Previous chat", accelerator: "CmdOrCtrl+`", click: switchChat(1) },
      { label: "Next chat", accelerator: "CmdOrCtrl+Shift+`", click: switchChat(-1) },
      { label: "Toggle Radio", accelerator: "CmdOrCtrl+R", visible: false, click: toggleRadio },
    ],
  };
}

/** The page that fills the window, not a web page that lies over it. */
function ownPage(window: AppWindow | null): Page | undefined {
  return window?.views()[0];
}
