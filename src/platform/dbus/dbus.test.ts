import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { lacks, openOwnBus } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { connectToBus, THE_BUS } from "./connection.ts";
import { createNotifier, hasScreenReader, pickScreenshot } from "./services.ts";
import { openTray } from "./tray.fixture.ts";
import { serveTrayItem } from "./tray.ts";

const skip = lacks("dbus-daemon");

async function onOwnBus(t: TestContext) {
  const daemon = await openOwnBus();
  t.after(daemon.close);
  return { daemon, bus: await until(() => connectToBus(daemon.address), "the bus") };
}

test("an address without a bus gives no connection and no error", async () => {
  for (const address of ["unix:path=/nowhere", "unix:abstract=nowhere,guid=1", "autolaunch:", ""])
    assert.equal(await connectToBus(address), null, address);
});

test("the icon finds a tray that starts later or again, and outlives the bus", { skip }, async (t) => {
  const { daemon, bus } = await onOwnBus(t);
  const did: unknown[] = [];
  const icon = [{ size: 1, rgba: Uint8Array.of(1, 2, 3, 4) }];
  const item = serveTrayItem(bus, { icon, toolTip: "Tamsel" }, (at) => did.push(at));
  item.setMenu([
    { label: "Open", click: () => did.push("open") },
    { separator: true },
    { label: "Off", enabled: false, click: () => did.push("off") },
  ]);

  (await openTray(daemon.address)).close();
  await until(() => !item.isShown());
  const tray = await openTray(daemon.address);
  await until(item.isShown);
  assert.deepEqual(await tray.labels(), ["Open", "-", "Off"]);
  await tray.choose("Off");
  await tray.choose("Open");
  await tray.click(5, 6);
  await tray.click(0, 0);
  assert.deepEqual(did, ["open", { x: 5, y: 6 }, null]);

  await daemon.close();
  await until(() => !item.isShown());
  item.setMenu([]);
});

/** A program that gives out its ids from 1 on, as each new one does. */
async function serveNotifications(address: string, bodies: string[]) {
  const [name, path] = ["org.freedesktop.Notifications", "/org/freedesktop/Notifications"];
  const server = await until(() => connectToBus(address), "the bus");
  const closed: number[] = [];
  let lastId = 0;
  server.serve(path, {
    properties: {},
    methods: {
      GetCapabilities: ["as", () => [["body-markup"]]],
      Notify: ["u", (...values) => [bodies.push(values[4]) && ++lastId]],
      CloseNotification: ["", (id) => [void closed.push(id)]],
    },
  });
  await server.call(THE_BUS, "RequestName", "su", [name, 0]);
  return {
    click: (id: number, action: string) => server.emit(path, name, "ActionInvoked", "us", [id, action]),
    close: server.close,
    closed,
  };
}

test("a notification's words are never markup, and each click reaches its own notification", {
  skip,
}, async (t) => {
  const { daemon, bus } = await onOwnBus(t);
  const notify = createNotifier(bus, "", 2);
  await assert.rejects(
    notify({ title: "", body: "" }, () => {}),
    "nobody shows notifications yet",
  );

  const bodies: string[] = [];
  const did: string[] = [];
  const server = await serveNotifications(daemon.address, bodies);
  await notify({ title: "", body: '<img src="x">' }, () => did.push("first"));
  await notify({ title: "", body: "", button: { label: "Undo", click: () => did.push("undo") } }, () =>
    did.push("second"),
  );
  server.click(2, "button");
  server.click(1, "default");
  await until(() => did.length === 2);
  assert.deepEqual([bodies[0], did], ['&lt;img src="x"&gt;', ["undo", "first"]]);

  server.close();
  const next = await serveNotifications(daemon.address, bodies);
  await notify({ title: "", body: "" }, () => did.push("new"));
  // The second one here is another app's.
  next.click(2, "default");
  next.click(1, "default");
  await until(() => did.length > 2);
  assert.deepEqual(did.slice(2), ["new"]);
  for (const _ of [2, 3]) await notify({ title: "", body: "" }, () => {});
  assert.deepEqual(next.closed, [1], "one too many is open");
});

test("a screenshot is the file that the desktop names for this request, or none after a cancel", {
  skip,
}, async (t) => {
  const { daemon, bus } = await onOwnBus(t);
  await assert.rejects(pickScreenshot(bus), "nobody takes screenshots yet");

  const path = "/org/freedesktop/portal/desktop";
  const desktop = await until(() => connectToBus(daemon.address), "the bus");
  const answers: [number, unknown[]][] = [
    [0, [["uri", ["s", "file:///home/ada/Bilder/Foto%20%C3%BC.png"]]]],
    [1, []],
  ];
  const answer = (request: string, body: unknown[]) =>
    desktop.emit(request, "org.freedesktop.portal.Request", "Response", "ua{sv}", body);
  desktop.serve(path, {
    properties: {},
    methods: {
      Screenshot: [
        "o",
        (_, [[, [, [token]]]]) => {
          const request = `${path}/request/${bus.name.slice(1).replace(".", "_")}/${token}`;
          answer(`${request}_of_another`, [1, []]);
          answer(request, answers.shift()!);
          return [request];
        },
      ],
    },
  });
  await desktop.call(THE_BUS, "RequestName", "su", ["org.freedesktop.portal.Desktop", 0]);
  assert.deepEqual(
    [await pickScreenshot(bus), await pickScreenshot(bus)],
    ["/home/ada/Bilder/Foto ü.png", null],
  );
});

test("a screen reader is known by what it asks to hear, where there is a bus for readers", {
  skip,
}, async (t) => {
  const { daemon, bus } = await onOwnBus(t);
  assert.equal(await hasScreenReader(bus), false);

  const readers = await until(() => connectToBus(daemon.address), "the bus");
  const heard: string[][] = [[":1.7", "Focus::"]];
  const method = (name: string, type: string, run: () => unknown) => ({
    properties: {},
    methods: { [name]: [type, () => [run()]] as [string, () => unknown[]] },
  });
  readers.serve(
    "/org/a11y/bus",
    method("GetAddress", "s", () => daemon.address),
  );
  readers.serve(
    "/org/a11y/atspi/registry",
    method("GetRegisteredEvents", "a(ss)", () => heard),
  );
  for (const name of ["org.a11y.Bus", "org.a11y.atspi.Registry"])
    await readers.call(THE_BUS, "RequestName", "su", [name, 0]);
  assert.equal(await hasScreenReader(bus), false, "a magnifier follows the focus too");
  heard.push([":1.8", "Object:StateChanged:Selected"]);
  assert.equal(await hasScreenReader(bus), true);
});
