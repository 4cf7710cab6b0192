/** An icon in the tray of a Linux desktop: a StatusNotifierItem, whose menu the tray reads and draws itself. */
import type { IconPixels, MenuItem, Point, TrayOptions } from "../desktop.ts";
import { type Bus, type BusObject, THE_BUS, type Variant } from "./connection.ts";

export interface TrayItem {
  isShown(): boolean;
  setMenu(items: MenuItem[]): void;
}

const WATCHER: BusObject = {
  destination: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};
const MENU_PATH = "/Menu";
const ROOT = 0;

export function serveTrayItem(bus: Bus, options: TrayOptions, onClick: (at: Point | null) => void): TrayItem {
  const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
  const setMenu = serveMenu(bus);
  let isShown = false;

  bus.serve("/StatusNotifierItem", {
    properties: {
      Category: ["s", "ApplicationStatus"],
      Id: ["s", options.toolTip.toLowerCase()],
      Title: ["s", options.toolTip],
      Status: ["s", "Active"],
      IconName: ["s", ""],
      IconPixmap: ["a(iiay)", options.icon.map(pixmapOf)],
      ToolTip: ["(sa(iiay)ss)", ["", [], options.toolTip, ""]],
      ItemIsMenu: ["b", false],
      Menu: ["o", MENU_PATH],
    },
    methods: {
      Activate: [
        "",
        (x, y) => {
          // A tray that doesn't know the place sends the origin.
          onClick(x || y ? { x, y } : null);
          return [];
        },
      ],
    },
  });

  async function register(): Promise<void> {
    try {
      await bus.call(THE_BUS, "RequestName", "su", [name, 0]);
      await bus.call(WATCHER, "RegisterStatusNotifierItem", "s", [name]);
      isShown = true;
    } catch {
      isShown = false;
    }
  }

  // The tray may start after the app, and start again.
  bus.onSignal(
    { interface: THE_BUS.interface, member: "NameOwnerChanged", arg0: WATCHER.destination },
    (_, __, owner) => {
      isShown = false;
      if (owner) void register();
    },
  );
  void bus.closed.then(() => {
    isShown = false;
  });
  void register();

  return {
    isShown: () => isShown,
    setMenu,
  };
}

function pixmapOf({ size, rgba }: IconPixels): unknown[] {
  const argb = Buffer.from(rgba.map((_, at) => rgba[at % 4 === 0 ? at + 3 : at - 1]!));
  return [size, size, argb];
}

/** One level of items. An item's number is its place, counted from 1. */
function serveMenu(bus: Bus): (items: MenuItem[]) => void {
  let items: MenuItem[] = [];
  let revision = 0;

  const numbers = () => items.map((_, at) => at + 1);
  const describe = (id: number) =>
    Object.entries(
      id === ROOT ? { "children-display": ["s", "submenu"] } : propertiesOf(items[id - 1] ?? {}),
    );
  const layoutOf = (id: number): unknown[] => [
    id,
    describe(id),
    id === ROOT ? numbers().map((child) => ["(ia{sv}av)", layoutOf(child)]) : [],
  ];

  function happen(id: number, event: string): [] {
    const item = items[id - 1];
    if (event === "clicked" && item?.enabled !== false) item?.click?.(null, { byAccelerator: false });
    return [];
  }

  bus.serve(MENU_PATH, {
    properties: {
      Version: ["u", 3],
      Status: ["s", "normal"],
      TextDirection: ["s", "ltr"],
      IconThemePath: ["as", []],
    },
    methods: {
      GetLayout: ["u(ia{sv}av)", (id) => [revision, layoutOf(id)]],
      GetGroupProperties: [
        "a(ia{sv})",
        (ids: number[]) => [(ids.length > 0 ? ids : numbers()).map((id) => [id, describe(id)])],
      ],
      AboutToShow: ["b", () => [false]],
      AboutToShowGroup: ["aiai", () => [[], []]],
      Event: ["", happen],
      EventGroup: [
        "ai",
        (events: [number, string][]) => [events.flatMap(([id, event]) => happen(id, event))],
      ],
    },
  });

  return (next) => {
    items = next.filter((item) => item.visible !== false);
    bus.emit(MENU_PATH, "com.canonical.dbusmenu", "LayoutUpdated", "ui", [++revision, ROOT]);
  };
}

function propertiesOf({ label = "", separator, enabled = true }: MenuItem): Record<string, Variant> {
  if (separator) return { type: ["s", "separator"] };
  return {
    // A single underscore would mark the item's key.
    label: ["s", label.replaceAll("_", "__")],
    enabled: ["b", enabled],
  };
}
