import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { lacksDisplay, type OwnDisplay, openOwnDisplay } from "../../../../test/own-display.ts";
import { pdfIn, type Site, serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import type { Cover, ViewOutput } from "../../../common/contract/records/web-view.ts";
import type { Page } from "../../desktop.ts";
import type { Viewer, ViewFrame, WebView } from "../../web-view.ts";
import type { PageWindow, WindowPlace } from "../../x11/page-windows.ts";
import type { ChromiumDesktop } from "../desktop.ts";
import type { Parameters } from "../devtools.ts";
import { densityOf } from "../displays.ts";
import { showOwnWindow } from "./own-window.ts";
import type { Showing } from "./showing.ts";
import type { Target } from "./store-browser.ts";
import { ViewLayout } from "./view-layout.ts";
import { ownerOf } from "./web-views.fixture.ts";

const skip = lacksDisplay();
const [RED, GREEN, BLUE, YELLOW, CYAN] = ["ff0000", "00ff00", "0000ff", "ffff00", "00ffff"];
/** Where the web page lies in the app's window. */
const PLACE = { x: 300, y: 100, width: 400, height: 300 };
const APP = `<!doctype html><title>App</title><body style="margin: 0; background: #00f">
  <textarea style="position: fixed; left: 0; top: 0; width: 200px; height: 60px"></textarea>`;

const folder = scratchFolder({ after });
/** What the system has been asked to open, which it doesn't. */
const opened = join(folder, "opened");
/** The browser first asks the system for its mail program, which takes up to two seconds. */
const OPENING_MS = 3000;
/** A red page that does this when it is pressed, and takes that colour. */
const pressed = (script: string, colour = GREEN) => `<body style="background: #f00"><script>
  onmousedown = () => { document.body.style.background = "#${colour}"; ${script} }</script>`;
let display: OwnDisplay;
let desktop: ChromiumDesktop;
let site: Site;

before(async () => {
  if (skip) return;
  writeFileSync(join(folder, "page.html"), APP);
  writeFileSync(opened, "");
  for (const name of ["xdg-open", "xdg-email"])
    writeFileSync(join(folder, name), `#!/bin/sh\necho "$@" >> "${opened}"\n`, { mode: 0o755 });
  process.env.PATH = `${folder}:${process.env.PATH}`;
  display = await openOwnDisplay();
  desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  site = await serveSite({
    "/field": `<body style="background: #f00"><input class="row" autofocus oninput="say(this.value)">
      <script>onkeydown = ({ key, ctrlKey }) => { if (ctrlKey) say("Ctrl+" + key) }</script>`,
    "/full": `<body style="background: #f00"><button class="row" onclick="trap()"><div id="in"></div></button><script>
      onkeydown = (event) => { event.preventDefault(); event.stopImmediatePropagation(); say(event.key) };
      async function trap() {
        await navigator.keyboard.lock();
        await document.body.requestFullscreen();
        await document.getElementById("in").requestFullscreen();
      }
      onfullscreenchange = () => document.fullscreenElement || document.body.requestFullscreen().catch(() => {});
    </script>`,
    "/wide": `<body style="background: #f00"><script>(onresize = () => say("wide: " + innerWidth))()</script>`,
    "/programs": `<body style="background: #f00"><button class="row" onclick="begin()"></button><script>
      onsecuritypolicyviolation = ({ effectiveDirective }) => say("refused: " + effectiveDirective);
      function begin() {
        for (const [tag, address] of [["iframe", "src"], ["object", "data"]])
          document.body.append(Object.assign(document.createElement(tag), { [address]: "mailto:a@b.test" }));
      }
      addEventListener("message", ({ data }) => say(data));
    </script><iframe src="javascript:parent.postMessage('a script is fine', '*')"></iframe>`,
    "/frame-leaves": `${pressed("", YELLOW)}<iframe sandbox="allow-scripts allow-top-navigation"
      srcdoc="<script>top.location = 'mailto:frame@b.test'</script>"></iframe>`,
    "/sandbox-leaves": (response) =>
      response
        .setHeader("content-type", "text/html")
        .setHeader("content-security-policy", "sandbox allow-scripts")
        .end(pressed("location = 'mailto:sandbox@b.test'", CYAN)),
    "/window-leaves": pressed("open('about:blank').location = 'mailto:window@b.test'"),
    "/look": `<script>(document.onvisibilitychange = () => say(document.visibilityState))()</script>`,
    "/order": (response, { method }) =>
      response
        .setHeader("content-type", "text/html")
        .end(`<link rel="icon" href="data:,"><body style="background: ${method === "POST" ? "#0f0" : "#f00"}">
          <form method="post"><button style="width: 300px; height: 40px"></form>`),
    "/opens": `<body style="background: #0f0"><button class="row" onclick="press()"></button><script>
      say("a window over all others: " + ("documentPictureInPicture" in window || document.pictureInPictureEnabled));
      const sized = "width=300,height=200";
      const steps = [["about:blank"], ["about:blank"], ["/silent", "", sized], ["/field", "", sized]];
      function press() {
        open(...steps.shift());
        // A press that came before would be lost, since the browser holds this page while it opens another.
        say("left: " + steps.length);
      }
    </script>`,
    "/silent": () => {},
    "/frame": `<body style="background: #f00">
      <iframe style="position: absolute; left: 50px; top: 100px; width: 200px; height: 150px; border: 0"></iframe>
      <script>document.querySelector("iframe").src = "http://127.0.0.1:" + location.port + "/field"</script>`,
    "/around": `<iframe style="position: fixed; border: 0; width: 100%; height: 100%"></iframe><script>
      document.querySelector("iframe").src = location.origin.replace("localhost", "127.0.0.1") + "/inner"</script>`,
    "/inner": `<body style="background: #0f0"><script>
      onmousedown = () => say("press"); onclick = () => say("click"); onblur = () => say("blur")</script>`,
  });
});
after(async () => {
  if (skip) return;
  site.close();
  await desktop.close();
  await display.close();
});

/** A window of the app's, with eyes and hands on it. */
async function openWindow() {
  const window = desktop.windows.create({ title: "App", width: 900, height: 600, opensWhereLeft: true });
  const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
  window.addView(page);
  await until(() => !page.isLoading());
  const hands = display.handsOn(page);
  const colourAt = async (x: number, y: number) =>
    Buffer.from(await display.colourAt(page, { x, y })).toString("hex");
  return {
    window,
    page,
    hands,
    colourAt,
    shows: (colour: string, x: number, y: number) =>
      until(async () => (await colourAt(x, y)) === colour, `${colour} at ${x}, ${y}`),
    click: (x: number, y: number) => hands.click({ x, y }),
  };
}

const nothing = () => {};

/** A page in the app's window, with a viewer that notes what it is told. */
function viewerIn(page: Page, view: WebView) {
  const outputs: ViewOutput[] = [];
  const frames: ViewFrame[] = [];
  const viewer: Viewer = {
    size: PLACE,
    draw: (frame) => void frames.push(frame),
    receive: (output) => void outputs.push(output),
  };
  const show = (changes: { covers?: Cover[]; isBehind?: boolean } = {}) =>
    view.watch({ ...viewer, place: { page: page.id, ...PLACE, covers: [], isBehind: false, ...changes } });
  show();
  return { outputs, frames, show };
}

const hears = (text: string) =>
  until(() => site.said.includes(text), `the page to say ${text}, not ${site.said}`);

test("a page lies in the app's window with its keys, and leaves free what covers it", { skip }, async () => {
  const { page, window, hands, click, colourAt, shows } = await openWindow();
  const views = await desktop.webViews();
  views.setKeysOfApp(["e", "-"].map((key) => ({ control: true, key })));
  const view = views.open("one", ownerOf());
  const { outputs, frames, show } = viewerIn(page, view);
  await view.load(site.url("/field"));
  await shows(RED, 350, 300);

  await page.run(
    `addEventListener("keydown", ({ key }) => document.title = "App"); document.querySelector("textarea").focus()`,
  );
  await click(50, 30);
  await hands.move({ x: 500, y: 300 });
  await until(async () => !(await page.run(`document.querySelector("textarea").matches(":hover")`)));
  await hands.type("app");
  await until(async () => (await page.run(`document.querySelector("textarea").value`)) === "app");
  assert.deepEqual(site.said, [], "the page under the pointer hears nothing");

  await click(350, 120);
  await until(() => outputs.some(({ kind }) => kind === "pressed"));
  view.input({ type: "focus", on: true });
  await hands.type("page");
  await hears("page");
  await page.run(`self.keys = []; addEventListener("keydown", ({ key }) => keys.push(key))`);
  await hands.press("Control+b");
  await hands.press("Control+e");
  await hands.press("Control+KP_Subtract");
  await until(async () => /e.*-/.test(String(await page.run("keys"))));
  await hears("Ctrl+b");
  assert.ok(!site.said.join().includes("Ctrl+e") && !String(await page.run("keys")).includes("b"));

  show({ covers: [{ x: 400, y: 200, width: 50, height: 50, radius: 10 }] });
  await shows(BLUE, 425, 225);
  assert.deepEqual([await colourAt(401, 201), await colourAt(390, 225)], [RED, RED]);

  outputs.length = 0;
  show({ isBehind: true });
  await until(() => frames.at(-1)?.isAwaited);
  await page.run(`onclick = () => document.title = "pressed"`);
  await until(async () => {
    await click(350, 300);
    return (await page.run("document.title")) === "pressed";
  }, "a press on the page behind a dialog to reach the app");
  assert.deepEqual(outputs, []);
  show({ isBehind: true, covers: [{ x: 500, y: 100, width: 200, height: 300, radius: 0 }] });
  await shows(BLUE, 600, 300);
  view.input({ type: "drawn" });
  await shows(BLUE, 350, 300);
  show();
  await shows(RED, 350, 300);
  view.close();
  await shows(BLUE, 350, 300);
  // Otherwise the window may lie over the next test's.
  window.destroy();
});

test("behind a dialog a page's window makes room for it, and goes when the picture is drawn or doesn't come", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const seen: string[] = [];
  const window = {
    isThere: Promise.resolve(true),
    show: ({ covers }: WindowPlace) => void seen.push(`${covers.length} covers`),
    hide: () => void seen.push("away"),
  } as unknown as PageWindow;
  const showing = showOwnWindow({
    window,
    pictures: { hide: nothing } as Showing,
    density: () => 1,
    host: { windowAround: async () => ({ id: 1, covers: [], isBehind: false }), onCovered: () => nothing },
    isPainted: async () => {},
    changed: nothing,
    capture: () => new Promise(nothing),
  });
  const show = async (isBehind: boolean, covers: Cover[] = []) => {
    const place = { page: 1, ...PLACE, covers, isBehind };
    showing.show({ size: PLACE, draw: nothing, receive: nothing, place });
    await new Promise(setImmediate);
    return seen.splice(0);
  };
  const box = { ...PLACE, radius: 0 };
  assert.deepEqual(await show(true), ["0 covers"]);
  assert.deepEqual(await show(true, [box]), ["1 covers"]);
  t.mock.timers.tick(1000);
  assert.deepEqual(seen.splice(0), ["away"]);
  assert.deepEqual(await show(true, [box, box]), []);
  assert.deepEqual(await show(false), ["0 covers"]);
  await show(true);
  showing.drawn();
  assert.deepEqual(seen, ["away"]);
});

test("a page whose window is late is seen as pictures meanwhile", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const seen: string[] = [];
  const { promise: isThere, resolve: comes } = Promise.withResolvers<boolean>();
  const showing = showOwnWindow({
    window: { isThere, show: () => void seen.push("window") } as unknown as PageWindow,
    pictures: {
      show: async () => void seen.push("pictures"),
      hide: () => void seen.push("no pictures"),
    } as unknown as Showing,
    density: () => 1,
    host: { windowAround: async () => ({ id: 1, covers: [], isBehind: false }), onCovered: () => nothing },
    isPainted: async () => {},
    changed: (isInWindow) => void seen.push(isInWindow ? "its own size" : "the size of its view"),
    capture: () => new Promise(nothing),
  });
  const place = { page: 1, ...PLACE, covers: [], isBehind: false };
  showing.show({ size: PLACE, draw: nothing, receive: nothing, place });
  await new Promise(setImmediate);
  assert.deepEqual(seen.splice(0), []);
  t.mock.timers.tick(3000);
  await new Promise(setImmediate);
  assert.deepEqual(seen.splice(0), ["the size of its view", "pictures"]);
  comes(true);
  await new Promise(setImmediate);
  assert.deepEqual(seen, ["no pictures", "its own size", "window"]);
});

test("a page keeps its place and its look when the user makes everything on the desktop smaller", async () => {
  let scaleFactor = 2;
  const appHost = {
    displays: () => [{ id: 1, bounds: PLACE, workArea: PLACE, scaleFactor }],
    look: () => ({ tone: "light" as const, background: "#ffffff" }),
  };
  const layouts: string[] = [];
  const session = {
    send: async (_: string, { scale, width }: Parameters) => layouts.push(`${width} by ${scale}`),
  };
  const target = { session, window: {} } as unknown as Target;
  const layout = new ViewLayout(target, appHost, PLACE, scaleFactor);
  const places: number[][] = [];
  let changes = nothing;
  const showing = showOwnWindow({
    window: {
      isThere: Promise.resolve(true),
      show: ({ x, width }: WindowPlace) => void places.push([x, width]),
    } as unknown as PageWindow,
    pictures: {} as Showing,
    density: () => densityOf(appHost.displays()),
    host: {
      windowAround: async () => ({ id: 1, covers: [], isBehind: false }),
      onCovered(listener) {
        changes = listener;
        return nothing;
      },
    },
    isPainted: async () => {},
    changed: (isInWindow) => layout.setInWindow(isInWindow),
    capture: () => new Promise(nothing),
  });
  const place = { page: 1, ...PLACE, covers: [], isBehind: false };
  showing.show({ size: PLACE, draw: nothing, receive: nothing, place });
  await new Promise(setImmediate);
  scaleFactor = 1;
  changes();
  await new Promise(setImmediate);
  const { x, width } = PLACE;
  assert.deepEqual(places, [
    [x * 2, width * 2],
    [x, width],
  ]);
  // The page's browser still draws each point with two pixels.
  assert.ok(layouts.includes(`${width} by 0.5`));
});

test("a press in a frame of another site takes no focus from it, which would close its lists", {
  skip,
}, async () => {
  const { page, window, hands, click, shows } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  viewerIn(page, view);
  await view.load(site.url("/around"));
  await shows(GREEN, 350, 300);
  for (let times = 0; times < 5; times++) {
    site.said.length = 0;
    // People don't press in the same moment in which the pointer arrives.
    await hands.move({ x: 340, y: 300 });
    await sleep(50);
    await until(async () => {
      await click(350, 300);
      return site.said.includes("click");
    }, "the frame to be pressed");
    assert.doesNotMatch(site.said.join(), /press.*blur/);
    await click(50, 30);
    view.input({ type: "focus", on: false });
    await hears("blur");
  }
  view.close();
  window.destroy();
});

test("a page keeps its state when the window around it closes, and moves to another", { skip }, async () => {
  const views = await desktop.webViews();
  const view = views.open("one", ownerOf());
  const first = await openWindow();
  const { outputs } = viewerIn(first.page, view);
  await view.load(site.url("/field"));
  await first.shows(RED, 350, 300);
  await first.click(350, 120);
  await until(() => outputs.some(({ kind }) => kind === "pressed"));
  await first.hands.type("kept");
  await hears("kept");

  // The title bar's last button, while this process is busy. A profile's first window fills the screen.
  const [right, top] = (await first.page.run("[screenX + innerWidth, screenY]")) as [number, number];
  const press = `xdotool mousemove ${right - 7} ${top - 10} click 1; sleep 0.5`;
  execFileSync("sh", ["-c", press], { env: { ...process.env, ...display.env } });
  await until(() => !desktop.windows.all().includes(first.window));
  view.watch(null);

  const second = await openWindow();
  viewerIn(second.page, view);
  await second.shows(RED, 350, 300);
  second.window.destroy();

  const third = await openWindow();
  viewerIn(third.page, view);
  await third.shows(RED, 350, 300);
  const tools = await view.openDevTools();
  const { result } = (await tools.send("Runtime.evaluate", {
    expression: "document.querySelector('input').value",
  })) as { result: { value: string } };
  assert.equal(result.value, "kept");
  tools.close();
  view.close();
  third.window.destroy();
});

test("a page whose window a crash has taken along loads again, unless that would send a form again", {
  skip,
}, async () => {
  const told: string[] = [];
  const view = (await desktop.webViews()).open("one", ownerOf({ gone: (reason) => void told.push(reason) }));
  const crash = () => display.xdotool("search", "--name", "^App$", "windowclose", "%@");
  const first = await openWindow();
  viewerIn(first.page, view);
  await view.load(site.url("/order"));
  await first.shows(RED, 350, 300);
  site.asked.length = 0;
  await crash();
  await until(() => site.asked.includes("/order"), "the page to load again");
  first.window.destroy();

  const second = await openWindow();
  viewerIn(second.page, view);
  await second.shows(RED, 350, 300);
  await second.click(350, 120);
  await second.shows(GREEN, 350, 300);
  site.asked.length = 0;
  await crash();
  await until(() => told.length > 0, "the end of the form's answer");
  assert.deepEqual([told, site.asked], [["killed"], []]);
  view.close();
  second.window.destroy();
});

test("a PDF's newer version takes the place of the last one once it is drawn", { skip }, async () => {
  const { page, window, hands, click, colourAt, shows } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  viewerIn(page, view);
  const file = join(folder, "print.pdf");
  const address = pathToFileURL(file).href;
  writeFileSync(file, pdfIn("100", "010"));
  await view.load(address);
  await shows(RED, 500, 300);
  const turn = (key: string, colour: string) =>
    until(async () => {
      await hands.press(key);
      return (await colourAt(500, 300)) === colour;
    }, `${colour} after ${key}`);
  await click(500, 300);
  view.input({ type: "focus", on: true });
  await turn("ArrowRight", GREEN);

  writeFileSync(file, pdfIn("010", "100"));
  view.renew(address);
  const seen = new Set<string>();
  await until(async () => seen.add(await colourAt(500, 300)).has(RED), "the new version");
  assert.deepEqual([...seen], [GREEN, RED]);
  await turn("ArrowLeft", GREEN);
  view.close();
  window.destroy();
});

test("a page that nobody sees rests, unless a tool works on it", { skip }, async () => {
  const { page, window } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  viewerIn(page, view);
  await view.load(site.url("/look"));
  await hears("visible");
  site.said.length = 0;
  view.watch(null);
  await hears("hidden");
  const tools = await view.openDevTools();
  await hears("visible");
  tools.close();
  view.close();
  window.destroy();
});

test("in a frame of another site, the menu opens where the mouse was pressed", { skip }, async () => {
  const { page, window, hands, shows } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  const { outputs } = viewerIn(page, view);
  await view.load(site.url("/frame"));
  await shows(RED, 350, 300);
  const menu = await until(async () => {
    // A new frame doesn't take the mouse at once, and then the page around it does. Only the frame has a field.
    await hands.click({ x: 400, y: 220 }, { button: "right" });
    return outputs.flatMap((output) =>
      output.kind === "menu" && output.menu.editable ? output.menu : [],
    )[0];
  });
  assert.deepEqual([menu.x, menu.y], [400 - PLACE.x, 220 - PLACE.y]);
  view.close();
  window.destroy();
});

test("one Escape leads out of full screen, whatever the page does, and the window's upper edge stays the app's", {
  skip,
}, async () => {
  const { page, window, hands, click, shows } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  const { outputs, show } = viewerIn(page, view);
  const isFull = () => outputs.findLast((output) => output.kind === "full-screen")?.site ?? null;
  await view.load(site.url("/full"));
  await shows(RED, 350, 300);
  site.said.length = 0;
  await page.run(`addEventListener("mousemove", ({ clientY }) => document.title = "edge " + clientY)`);
  await click(350, 120);
  await until(() => isFull() === new URL(site.url("/")).host);
  view.input({ type: "focus", on: true });
  await hands.press("a");
  await hears("a");
  show();
  await hands.move({ x: 400, y: 103 });
  await until(async () => (await page.run("document.title")) === "edge 103");

  outputs.length = 0;
  await hands.press("Escape");
  await until(() => outputs.some((output) => output.kind === "full-screen"));
  const tools = await view.openDevTools();
  const asked = { expression: "String(document.fullscreenElement)" };
  await until(async () => {
    const { result } = (await tools.send("Runtime.evaluate", asked)) as { result: { value: string } };
    return result.value === "null";
  }, "the page's own end of full screen");
  tools.close();
  assert.equal(isFull(), null);
  assert.deepEqual(site.said, ["a"]);
  await until(async () => {
    await hands.press("Escape");
    return site.said.includes("Escape");
  }, "the page to have Escape again");

  await click(350, 120);
  await until(isFull, "full screen again, for somebody who asks for it");
  view.close();
  window.destroy();
});

test("what lies in a page opens no other program", { skip }, async () => {
  const { page, window, click, shows, colourAt } = await openWindow();
  const view = (await desktop.webViews()).open("one", ownerOf());
  viewerIn(page, view);
  await view.load(site.url("/programs"));
  await hears("a script is fine");
  await shows(RED, 350, 300);
  await click(350, 120);
  await hears("refused: frame-src");
  await hears("refused: object-src");

  async function showsSoon(...colours: string[]): Promise<boolean> {
    for (let looks = 0; looks < 100; looks++) {
      if (colours.includes(await colourAt(350, 390))) return true;
      await sleep(20);
    }
    return false;
  }
  // No script of the app's hears when these pages go to another program.
  for (const [path, colour] of [
    ["/frame-leaves", YELLOW],
    ["/sandbox-leaves", CYAN],
    ["/window-leaves", GREEN],
  ] as [string, string][]) {
    // The last press on one page may be late. Then it reaches the next one, or ends its load.
    await until(async () => {
      await view.load(site.url(path));
      return showsSoon(RED, colour);
    }, path);
    // The browser holds a page while that opens another.
    await until(async () => {
      await click(350, 390);
      return showsSoon(colour);
    }, `${path} to be pressed`);
  }
  await sleep(OPENING_MS);
  assert.equal(readFileSync(opened, "utf8"), "");
  view.close();
  window.destroy();
});

test("a page gets its own window, also right after another page was refused one", { skip }, async () => {
  const { page, window, click, shows } = await openWindow();
  const views = await desktop.webViews();
  const first = views.open("one", ownerOf());
  viewerIn(page, first);
  await first.load(site.url("/window-leaves"));
  await shows(RED, 350, 390);
  await click(350, 390);
  await shows(GREEN, 350, 390);
  const next = views.open("one", ownerOf());
  const { frames } = viewerIn(page, next);
  await next.load(site.url("/field"));
  await shows(RED, 350, 390);
  assert.deepEqual(frames, []);
  first.close();
  next.close();
  window.destroy();
});

test("pages that are opened at the same moment all load, however busy the app is", { skip }, async (t) => {
  const views = await desktop.webViews();
  // The browser's news of the pages then comes all at once.
  const busy = setInterval(() => {
    for (const end = performance.now() + 100; performance.now() < end; );
  });
  t.after(() => clearInterval(busy));
  const opened = Array.from({ length: 3 }, () => views.open("one", ownerOf()));
  let loaded = 0;
  for (const view of opened) void view.load(site.url("/field")).then(() => loaded++);
  await until(() => loaded === opened.length, "all pages to load");
  for (const view of opened) view.close();
});

test("a page that is seen as pictures has the size of its view, though it has a window", {
  skip,
}, async () => {
  const view = (await desktop.webViews()).open("one", ownerOf());
  const frames: ViewFrame[] = [];
  view.watch({ size: PLACE, draw: (frame) => void frames.push(frame), receive: nothing });
  await view.load(site.url("/wide"));
  await until(() => frames.at(-1)?.width === PLACE.width);
  await hears(`wide: ${PLACE.width}`);
  view.close();
});

test("a window that a page opens is a page too, also while others that it has opened stay empty", {
  skip,
}, async () => {
  const { page, window, hands, click, shows } = await openWindow();
  const views = await desktop.webViews();
  const opened: WebView[] = [];
  const owner = ownerOf({ windowRequested: (_, accept) => void (accept && opened.push(accept(ownerOf()))) });
  const view = views.open("one", owner);
  viewerIn(page, view);
  await view.load(site.url("/opens"));
  await hears("a window over all others: false");
  await shows(GREEN, 350, 300);
  for (const left of [3, 2, 1]) {
    await click(350, 120);
    await hears(`left: ${left}`);
  }
  // The user goes on elsewhere, and comes back by key.
  for (const on of [true, false, true]) view.input({ type: "focus", on });
  await hands.press("Enter");
  await hears("left: 0");
  await until(() => opened.length === 2);
  view.watch(null);
  viewerIn(page, opened[1]!);
  await shows(RED, 350, 300);
  view.close();
  for (const one of opened) one.close();
  window.destroy();
});

test("when its windows can no longer be had, a page comes back as pictures", { skip }, async () => {
  const { page, window, click, shows } = await openWindow();
  const views = await desktop.webViews();
  let isGone = false;
  const gone = () => {
    isGone = true;
  };
  const view = views.open("one", ownerOf({ gone }));
  const { frames } = viewerIn(page, view);
  await view.load(site.url("/field"));
  await shows(RED, 350, 300);
  // This ends the thread that keeps the windows.
  views.setKeysOfApp([null as never]);
  await click(350, 120);
  await until(() => isGone, "the page's end");
  await view.load(site.url("/field"));
  await until(() => frames.length > 0, "a picture");
  view.close();
  window.destroy();
});
