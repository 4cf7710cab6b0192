/** Plays a desktop's tray: it takes the icon of one program, and clicks it as a user would. */
import { until } from "../../../test/until.ts";
import { connectToBus, THE_BUS } from "./connection.ts";

/** A variant as it is read: its type, and a list of its one value. */
type Read<Value> = [unknown, [Value]];
type Layout = [id: number, properties: [string, Read<unknown>][], children: Read<Layout>[]];

export async function openTray(address: string) {
  // A bus that doesn't answer in time counts as none.
  const bus = await until(() => connectToBus(address), "the bus");
  let destination = "";
  function register(name: string): [] {
    destination = name;
    return [];
  }
  bus.serve("/StatusNotifierWatcher", {
    properties: {},
    methods: { RegisterStatusNotifierItem: ["", register] },
  });
  await bus.call(THE_BUS, "RequestName", "su", ["org.kde.StatusNotifierWatcher", 0]);
  await until(() => destination, "the icon");

  const icon = { destination, path: "/StatusNotifierItem", interface: "org.kde.StatusNotifierItem" };
  const menu = { destination, path: "/Menu", interface: "com.canonical.dbusmenu" };

  async function items(): Promise<{ id: number; label?: string }[]> {
    const [, [, , children]] = (await bus.call(menu, "GetLayout", "iias", [0, -1, []])) as [number, Layout];
    return children.map(([, [[id, properties]]]) => ({
      id,
      label: properties.find(([name]) => name === "label")?.[1][1][0] as string | undefined,
    }));
  }

  return {
    click: (x: number, y: number) => bus.call(icon, "Activate", "ii", [x, y]),
    labels: async () => (await items()).map(({ label = "-" }) => label),
    async choose(label: string) {
      const { id } = (await items()).find((item) => item.label === label)!;
      await bus.call(menu, "EventGroup", "a(isvu)", [[[id, "clicked", ["i", 0], 0]]]);
    },
    close: bus.close,
  };
}
