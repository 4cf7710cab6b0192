import assert from "node:assert/strict";
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { openTestDesktop } from "../../../test/desktop.ts";
import { personAt } from "../../../test/person.ts";
import { until } from "../../../test/until.ts";
import type { AppWindow, Page, Sender } from "../desktop.ts";
import type { ChromiumDesktop } from "./desktop.ts";

const folder = mkdtempSync(join(tmpdir(), "tamsel-host-"));
const HTML = `<!doctype html><meta charset="utf-8"><title>Test</title>
<style>* { box-sizing: border-box } body { margin: 0 } input, textarea, a { display: block; width: 300px; height: 40px; margin: 0 }</style>
<textarea></textarea><input type="file"><a href="https://example.com/there">there</a>`;

const BRIDGE = `var bridge = { install(host) {
  const kept = [];
  host.expose("app", {
    ask: (...values) => host.request("ask", values),
    tell: (...values) => host.notice("tell", values),
    heard: kept,
    pathOf: host.pathOfFile,
    args: host.startArguments,
  });
  host.on("news", (payload) => kept.push(payload));
} }`;

let desktop: ChromiumDesktop;
let calls: { sender: Sender; name: string; values: unknown[] }[];

before(async () => {
  writeFileSync(join(folder, "test.html"), HTML);
  desktop = await openTestDesktop(folder);
  desktop.bridge.setReceiver({
    async request(sender, name, values) {
      calls.push({ sender, name, values });
      if (values[0] === "fail") throw new Error("It can't be done.");
      return values[0];
    },
    notice: (sender, name, values) => calls.push({ sender, name, values }),
  });
});
beforeEach(() => {
  calls = [];
  for (const window of desktop.windows.all()) window.destroy();
});
after(async () => {
  await desktop.close();
  rmSync(folder, { recursive: true, force: true });
});

const loaded = (page: Page) => new Promise<void>((resolve) => page.onLoaded(resolve));

async function openPage(kind = "dashboard", window?: AppWindow): Promise<Page> {
  const page = desktop.windows.createPage({
    kind,
    file: "test.html",
    bridgeScript: BRIDGE,
    startArguments: ["--a=1"],
  });
  const ready = loaded(page);
  (window ?? desktop.windows.create({ width: 800, height: 600 })).addView(page);
  await ready;
  return page;
}

/** Asks again and again, since what a user does reaches a page in its own time. */
async function eventually(page: Page, expression: string, wanted: unknown): Promise<void> {
  const look = () => page.run(expression);
  // The last look is there for its message, which shows what the page has instead.
  await until(async () => isDeepStrictEqual(await look(), wanted)).catch(async () =>
    assert.deepEqual(await look(), wanted),
  );
}

test("calls, answers, failures and pushes cross the bridge with their bytes", async () => {
  const page = await openPage();
  assert.equal(
    await page.run(
      "app.ask(new Uint8Array([0, 255])).then((bytes) => bytes instanceof Uint8Array && bytes[1])",
    ),
    255,
  );
  assert.equal(await page.run("app.ask('fail').catch((error) => error.message)"), "It can't be done.");
  assert.equal(await page.run("app.ask(() => 1).catch((error) => error.constructor.name)"), "TypeError");
  assert.deepEqual(await page.run("app.args"), ["--a=1"]);
  assert.equal(calls[0]?.sender.page, page);
  assert.equal(calls[0]?.sender.kind, "dashboard");
  page.send("news", { at: 1 });
  page.send("news", { at: 2 });
  await eventually(page, "app.heard", [{ at: 1 }, { at: 2 }]);
});

test("a listener that comes after the page's load gets what it missed, until all are said to be there", async () => {
  writeFileSync(join(folder, "later.html"), HTML.replace("<meta", "<html data-listens-later><meta"));
  const bridgeScript = `var bridge = { install(host) {
    const listen = () => {
      const heard = [];
      host.on("news", (payload) => heard.push(payload));
      return heard;
    };
    host.expose("app", { first: listen(), listen });
  } }`;
  const page = desktop.windows.createPage({ kind: "dashboard", file: "later.html", bridgeScript });
  const ready = loaded(page);
  desktop.windows.create({ width: 800, height: 600 }).addView(page);
  page.send("news", 1);
  await ready;
  page.send("news", 2);
  await eventually(page, "app.first", [1, 2]);
  await page.run("void (window.late = app.listen())");
  page.send("news", 3);
  await eventually(page, "[app.first.join(), late.join()]", ["1,2,3", "1,2,3"]);

  await page.run(`void (dispatchEvent(new Event("tamsel:listening")), (window.last = app.listen()))`);
  page.send("news", 4);
  await eventually(page, "last", [4]);
});

test("long messages arrive whole and in turn, wherever in a character they are cut", async () => {
  const page = await openPage();
  const news = ["😀".repeat(70_000), "short", `x${"😀".repeat(70_000)}`, '"\\'.repeat(40_000)];
  for (const text of news) page.send("news", text);
  await eventually(page, "app.heard", news);

  await page.run("Promise.all(app.heard.map((text) => app.ask(text))).then(() => {})");
  assert.deepEqual(
    calls.map(({ values }) => values[0]),
    news,
  );
});

test("nobody but the page itself reaches the main process", async () => {
  const page = await openPage();
  const inside = await page.run(`(async () => {
    const found = [];
    for (const make of [(f) => (f.srcdoc = "<p>inside"), (f) => (f.src = "/test.html"), (f) => (f.src = "https://example.com/")]) {
      const frame = document.createElement("iframe");
      frame.name = self.name;
      make(frame);
      document.body.append(frame);
      await new Promise((done) => { frame.onload = done });
      let reach = "closed";
      try { reach = [typeof frame.contentWindow.tamselHost, typeof frame.contentWindow.app].join() } catch {}
      found.push(reach);
    }
    return found;
  })()`);
  assert.deepEqual(inside, ["undefined,undefined", "closed", "closed"]);
  assert.equal(await page.run("typeof tamselHost"), "undefined");

  await page.run("location.href = 'https://example.com/elsewhere'");
  await page.run("void window.open('https://example.com/popup')");
  await (await personAt(page)).click({ x: 20, y: 100 });
  await eventually(page, "app.ask('still here')", "still here");
  const opened = ["https://example.com/elsewhere", "https://example.com/popup", "https://example.com/there"];
  await until(() => desktop.records.opened.length >= opened.length);
  assert.deepEqual(desktop.records.opened.sort(), opened);
});

test("a page that another covers keeps its state, and comes back on top with the keyboard, without loading again", async () => {
  const first = await openPage("onboarding");
  const [window] = desktop.windows.all();
  await first.run("document.querySelector('textarea').value = 'half a word'");
  const second = await openPage("dashboard", window);
  const top = "document.elementFromPoint(10, 10) !== null && document.hasFocus()";
  await eventually(second, top, true);
  window!.removeView(second);
  window!.addView(first);
  await eventually(first, "document.querySelector('textarea').value", "half a word");
  assert.deepEqual(window!.views(), [first]);
  await eventually(first, "document.hasFocus()", true);
  await second.run("document.querySelector('textarea').focus()");
  assert.equal(await first.run("document.hasFocus()"), true, "a page out of sight takes the keyboard");

  const third = await openPage("dashboard", window);
  await eventually(third, "document.hasFocus()", true);
  third.close();
  await eventually(first, "document.hasFocus()", true);
});

test("a field that a page focuses while it loads has the keyboard afterwards", async () => {
  writeFileSync(join(folder, "field.js"), "document.querySelector('textarea').focus()");
  writeFileSync(join(folder, "field.html"), `${HTML}<script src="field.js"></script>`);
  const page = desktop.windows.createPage({ kind: "dashboard", file: "field.html" });
  const ready = loaded(page);
  desktop.windows.create({ width: 800, height: 600 }).addView(page);
  await ready;
  await eventually(page, "document.hasFocus() && document.activeElement.localName", "textarea");
});

test("the app comes forward with the window that was asked for, not with one that was opened later", async () => {
  await openPage("dashboard");
  await openPage("preview-window");
  const [asked, later] = desktop.windows.all();
  later!.focus();
  asked!.focus();
  desktop.app.focus();
  assert.equal(desktop.windows.focused(), asked);
});

test("a page whose process died, and every page after the browser died, can be loaded again", async () => {
  const page = await openPage();
  const deaths: string[] = [];
  page.onGone(({ reason }) => {
    deaths.push(reason);
    page.reload();
  });
  await page.run("sessionStorage.kept = 'yes'");
  let back = loaded(page);
  await page.debugger.attach("1.3");
  page.debugger.send("Page.crash").catch(() => {});
  await back;
  assert.equal(await page.run("app.ask(sessionStorage.kept)"), "yes");

  back = loaded(page);
  const [browser] = await desktop.app.shellProcessIds();
  process.kill(browser!, "SIGKILL");
  await back;
  assert.equal(await page.run("app.ask('again')"), "again");
  assert.deepEqual(deaths, ["crashed", "killed"]);
});

test("a window that is loaded anew from outside has its pages again, and nowhere to go back to", async () => {
  const page = await openPage();
  await page.debugger.attach("1.3");
  const back = loaded(page);
  await page.debugger.send("Page.reload");
  await back;
  assert.equal(await page.run("app.ask('here')"), "here");
  const { entries } = (await page.debugger.send("Page.getNavigationHistory")) as { entries: unknown[] };
  assert.equal(entries.length, 1);
});

test("keys of the menu and keys that are watched for reach the app before the page", async () => {
  const page = await openPage();
  const person = await personAt(page);
  const seen: string[] = [];
  desktop.menu.setApplication([
    {
      label: "View",
      submenu: [
        {
          label: "Settings",
          accelerator: "CmdOrCtrl+,",
          click: (_window, { byAccelerator }) => seen.push(`settings ${byAccelerator}`),
        },
      ],
    },
  ]);
  const stop = page.watchKeys([{ type: "down", key: "Escape" }], ({ type, key }) =>
    seen.push(`${type} ${key}`),
  );
  await page.run("window.keys = []; window.onkeydown = (event) => keys.push(event.key)");
  await person.press("Control+,");
  await person.press("Escape");
  await person.press("a");
  await eventually(page, "keys", ["Control", "a"]);
  stop();
  page.setIgnoreMenuShortcuts(true);
  // Keys don't travel with the messages to the page, and could overtake the last one. So wait for an answer.
  await page.run("0");
  await person.press("Control+,");
  await eventually(page, "keys", ["Control", "a", "Control", ","]);
  assert.deepEqual(
    seen.filter((entry) => /settings|Escape/.test(entry)),
    ["settings true", "down Escape", "up Escape"],
  );
});

test("Alt alone opens the menu over the window, and Alt with another key doesn't", async () => {
  const window = desktop.windows.create({ width: 800, height: 600 });
  const page = await openPage("dashboard", window);
  const person = await personAt(page);
  const chosen: string[] = [];
  const click = (on: AppWindow | null, { byAccelerator }: { byAccelerator: boolean }) =>
    void chosen.push(`${on === window} ${byAccelerator}`);
  desktop.menu.setApplication([
    { label: "File", submenu: [{ role: "quit" }] },
    {
      label: "View",
      submenu: [
        { label: "Reload", click },
        { label: "Hidden", visible: false },
      ],
    },
    { role: "windowMenu" },
  ]);
  window.focus();
  await page.run("window.keys = []; window.onkeydown = (event) => keys.push(event.key)");
  await person.press("Alt+a");
  await person.press("Alt");
  const box = await until(() => desktop.records.dialogs[0], "the menu");
  assert.deepEqual(box.buttons, ["Quit", "Reload", "Minimize", "Close Window"]);
  box.answer("Reload");
  await until(() => chosen.length > 0);
  assert.deepEqual([chosen, desktop.records.dialogs], [["true false"], []]);
  desktop.menu.setApplication([]);
});

test("a dropped and a picked file say where they lie, inside the event that brings them", async () => {
  const page = await openPage();
  const path = join(folder, "notes.txt");
  writeFileSync(path, "hello");
  await page.run(`window.paths = [];
    window.addEventListener("dragover", (event) => event.preventDefault());
    window.addEventListener("drop", (event) => { event.preventDefault(); paths.push(app.pathOf(event.dataTransfer.files[0])) });
    document.querySelector("[type=file]").onchange = ({ target }) => paths.push(app.pathOf(target.files[0]))`);
  await (await personAt(page)).dropFiles({ x: 10, y: 10 }, [path]);
  await eventually(page, "paths", [path]);
  const { root } = (await page.debugger.send("DOM.getDocument", { depth: -1, pierce: true })) as {
    root: Node;
  };
  await page.debugger.send("DOM.setFileInputFiles", { files: [path], backendNodeId: fileInputIn(root) });
  await eventually(page, "paths", [path, path]);
  assert.equal(await page.run("app.pathOf(new File(['x'], 'x')) + app.pathOf({}) + app.pathOf(7)"), "");
});

interface Node {
  nodeName: string;
  backendNodeId: number;
  attributes?: string[];
  children?: Node[];
  contentDocument?: Node;
}

function fileInputIn(node: Node): number | undefined {
  if (node.nodeName === "INPUT" && node.attributes?.includes("file")) return node.backendNodeId;
  for (const inner of [...(node.children ?? []), ...(node.contentDocument ? [node.contentDocument] : [])]) {
    const found = fileInputIn(inner);
    if (found) return found;
  }
  return undefined;
}

test("a page sees files on disk only once they are allowed, and a link leads nowhere else", async () => {
  const page = await openPage();
  const shown = mkdtempSync(join(folder, "shown-"));
  writeFileSync(join(shown, "a b#.txt"), "inside");
  writeFileSync(join(folder, "secret.txt"), "outside");
  symlinkSync(join(folder, "secret.txt"), join(shown, "link.txt"));
  const read = (address: string) =>
    page.run(`fetch(${JSON.stringify(address)}).then((answer) => answer.ok ? answer.text() : answer.status)`);
  const address = (name: string) => desktop.files.allow(shown) + encodeURIComponent(`/${name}`);
  assert.equal(await read(`/~disk/${encodeURIComponent(join(folder, "secret.txt"))}`), 404);
  assert.equal(await read(address("a b#.txt")), "inside");
  assert.equal(await read(address("link.txt")), 404);
  assert.equal(await read("/..%2f..%2fetc/hostname"), 404);
});

test("zoom and the window's size reach the page", async () => {
  const page = await openPage();
  page.setZoomLevel(2);
  await eventually(page, "devicePixelRatio.toFixed(2)", "1.44");
  page.setZoomLevel(0);
  desktop.windows.all()[0]!.setBounds({ width: 500, height: 300 });
  await eventually(page, "[innerWidth, innerHeight]", [500, 300]);
});

test("text and pictures go to the clipboard and come from it, and what is no picture leaves it alone", async () => {
  const page = await openPage();
  const onClipboard = "navigator.clipboard.read().then(([item]) => item.types)";
  await desktop.clipboard.writeText("copied");
  assert.equal(await page.run("navigator.clipboard.readText()"), "copied");
  assert.equal(await desktop.clipboard.writeImage(new Uint8Array([1, 2, 3])), false);
  assert.equal(await page.run("navigator.clipboard.readText()"), "copied");
  const dot =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  assert.equal(await desktop.clipboard.writeImage(Buffer.from(dot, "base64")), true);
  assert.deepEqual(await page.run(onClipboard), ["image/png"]);

  // It comes as the browser's own event, and so before the keys that were pressed after it.
  await page.run(`window.pasted = [];
    document.querySelector("textarea").focus();
    window.addEventListener("paste", ({ isTrusted, clipboardData }) => pasted.push([isTrusted, clipboardData.files.length]))`);
  await (await personAt(page)).press(process.platform === "darwin" ? "Meta+V" : "Control+V");
  await eventually(page, "pasted", [[true, 1]]);
});

test("a part of a picture is cut out before it is made smaller", async () => {
  const page = await openPage();
  const address = await page.run(`(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 40, height: 20 });
    const pen = canvas.getContext("2d");
    pen.fillStyle = "red";
    pen.fillRect(20, 0, 20, 20);
    return canvas.toDataURL();
  })()`);
  const png = Buffer.from(String(address).split(",")[1]!, "base64");
  const as = { maxEdge: 10, type: "image/png", quality: 1 } as const;
  const part = await desktop.pictures.redraw(png, { ...as, part: { x: 20, y: 0, width: 20, height: 10 } });
  const text = Buffer.from(part).toString("base64");
  const seen = await page.run(`(async () => {
    const picture = Object.assign(new Image(), { src: "data:image/png;base64,${text}" });
    await picture.decode();
    const pen = document.createElement("canvas").getContext("2d");
    pen.drawImage(picture, 0, 0);
    return [picture.width, picture.height, ...pen.getImageData(0, 0, 1, 1).data];
  })()`);
  assert.deepEqual(seen, [10, 5, 255, 0, 0, 255]);
});
