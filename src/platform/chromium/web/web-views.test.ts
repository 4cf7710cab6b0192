import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { BUILD } from "../../../../scripts/build.ts";
import { provideBuild } from "../../../../test/build.ts";
import { lacks } from "../../../../test/own-display.ts";
import { pdfWith, row, type Site, selfSigned, serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import type { Point, Size } from "../../../common/contract/records/geometry.ts";
import type { ViewOutput } from "../../../common/contract/records/web-view.ts";
import { neighboursServer, skip } from "../../neighbour.fixture.ts";
import type { ViewFrame, WebView, WebViewOwner } from "../../web-view.ts";
import { ownerOf, webViewsIn } from "./web-views.fixture.ts";

const folder = mkdtempSync(join(tmpdir(), "tamsel-web-"));
const SCREEN = { x: 0, y: 0, width: 1440, height: 900 };
const NO_KEYS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
const SELECT = `<select class="row" title="Numbers" onchange="say(this.value)" onmousedown="event.stopPropagation()">
  <option>one<option hidden>unseen<optgroup label="More" disabled><option>two</optgroup><option>three</select>`;

let site: Site;
let views: ReturnType<typeof startViews>;
let clipboard = "";
let scaleFactor = 1;
let opened: WebView[] = [];
/** The server tells the news once, after an order. */
const shop = { title: "Cart", news: "" };

const startViews = () =>
  webViewsIn(folder, {
    frameScript: readFileSync(join(BUILD, "host", "web-frame.js"), "utf8"),
    clipboard: {
      async writeText(text) {
        clipboard = text;
      },
      writeImage: async () => true,
    },
    displays: () => [{ id: 1, bounds: SCREEN, workArea: SCREEN, scaleFactor }],
  });

before(async () => {
  await provideBuild();
  views = startViews();
  site = await serveSite({
    "/a": `<title>A</title><a class="row" href="/b">b</a><a class="row" href="/to-forbidden">away</a>
      <a class="row" href="/file">file</a><a class="row" href="/slow">slow</a>`,
    "/b": `<title>B</title><button class="row" onclick="document.title = 'Renamed'">`,
    "/to-forbidden": (response) => response.writeHead(302, { location: "/forbidden" }).end(),
    "/to-program": (response) => response.writeHead(302, { location: "mailto:a@b.test" }).end(),
    "/contact": `<title>Contact</title><a class="row" href="mailto:link@b.test">write</a>
      <a class="row" href="tel:1" target="_blank">call</a><a class="row" href="/to-program">sent on</a>
      <button class="row" onclick="location = 'mailto:once@b.test'; setTimeout(() => location = 'mailto:twice@b.test', 100)">
      </button><script>location = "mailto:unasked@b.test"</script>`,
    "/insists": `<button class="row" onmousedown="setInterval(() => location = 'mailto:a@b.test', 50)"></button>`,
    "/frames": `<meta http-equiv="Content-Security-Policy" content="frame-src http:; object-src http:">
      <title>Frames</title><iframe src="/to-program"></iframe><object data="/to-program"></object>
      <iframe id="foreign"></iframe>
      <script>foreign.src = location.origin.replace("localhost", "127.0.0.1") + "/inner"</script>`,
    "/inner": `<iframe src="/to-program"></iframe>`,
    "/file": (response) => response.writeHead(200, { "content-disposition": "attachment" }).end("data"),
    "/slow": () => {},
    "/long": `<p style="height: 30000px; background: linear-gradient(red, blue)">`,
    "/broken": (response) => response.destroy(),
    "/locked": (response) => response.writeHead(401, { "www-authenticate": "Basic" }).end("Locked"),
    "/select": SELECT,
    "/form": `<input class="row" type="date" value="2026-01-05" onchange="say(this.value)" onkeydown="say(event.key)">
      <input class="row" type="file" onchange="this.files[0].text().then(say)">
      <iframe class="row" style="border: 0"></iframe>
      <button class="row" style="cursor: url(/tracker.png), grab" title="Hint" onclick="say(prompt('Name?', 'Ada'))"></button>
      <p class="row" draggable="true" ondragstart="event.dataTransfer.setData('text', 'dragged')">drag</p>
      <p class="row" ondragover="event.preventDefault(); say('over')" ondrop="say(event.dataTransfer.getData('text'))">drop</p>
      <script>document.querySelector("iframe").src = location.origin.replace("localhost", "127.0.0.1") + "/select"</script>`,
    "/suggests": `<input class="row" list="towns" onchange="say(this.value)">
      <p class="row" ondragenter="for (const end = Date.now() + 200; Date.now() < end; );
          setTimeout(() => (this.ondragover = (event) => event.preventDefault()), 50)"
        ondrop="event.preventDefault(); event.dataTransfer.files[0].text().then(say)">drop</p>
      <datalist id="towns"><option>London<option>Lisbon<option disabled>Bern<option value="Oslo">Norway</datalist>`,
    "/zoom": `${SELECT}<p class="row" onwheel="event.preventDefault(); say('its own')">
      <script>onresize = () => say(innerWidth)</script>`,
    "/keys": `<script>onkeydown = (event) => void (event.key === "l" && event.preventDefault())</script>`,
    "/full": `<button class="row" onclick="document.body.requestFullscreen()">`,
    "/copy": `<p class="row">word</p><input class="row" oninput="say(this.value)">
      <button class="row" onclick="navigator.clipboard.writeText('by button')"></button>
      <p class="row" id="component"></p><script>
      component.attachShadow({ mode: "open" }).innerHTML = "<input value=old onselect=say(value)>"</script>`,
    "/windows": `<button class="row" onclick="open('/sign-in', '', 'width=400,height=300')"></button>
      <a class="row" href="/once" target="_blank">tab</a><a class="row" href="/plain">plain</a>
      <button class="row" onclick="setTimeout(() => open('/once', '', 'width=400,height=300'), 300)"></button>
      <script>onmessage = ({ data }) => say(data)</script>`,
    "/prints": `<form method="post" action="/once" target="_blank"><button class="row"></button></form>
      <button class="row" onclick="const tab = window.open(); setTimeout(() => (tab.location = '/once?later'), 200)"></button>
      <button class="row" onclick="window.open().document.write('Invoice')"></button>`,
    "/sign-in": `<script>opener.postMessage("signed in", "*"); close()</script>`,
    "/made": (response, { url }) =>
      response.setHeader("content-type", "text/html").end(`<link rel="stylesheet" href="/style.css">
        <input oninput="fetch('/said?' + this.value)"><h1>Tides</h1>
        <i>${performance.now()}</i>
        <p style="height: 3000px"></p>
        <script>fetch("/said?made"); if (${url?.includes("pushed")}) new EventSource("/changes")</script>`),
    "/cart": (response, { method }) => {
      if (method === "POST") response.writeHead(303, { location: "/cart" }).end();
      else
        response.setHeader("content-type", "text/html").end(
          `<title>${shop.news || shop.title}</title><meta name="token" content="${randomUUID()}">
          <link rel="icon" href="data:,"><style>button { position: absolute; width: 300px; height: 40px }</style>
          <i>${Math.floor(performance.now() / 500)}</i><form method="post"><button style="top: 0"></form>
          <button style="top: 40px" onclick="fetch('/cart', { method: 'POST' }).then(() => (document.title = 'Added'))">`.replaceAll(
            "\n",
            "",
          ),
        );
      shop.news = method === "POST" ? "Ordered" : "";
    },
    "/steps": `<link rel="stylesheet" href="/style.css"><div id="step"><input class="row"></div>
      <button class="row" onclick="step.innerHTML = '<i class=row>Step 2</i>'; say('next')"></button>
      <button class="row" onclick="fetch('/cart', { method: 'POST' }).then(() => say('sent'))"></button>`,
    "/order": (response, { method }) =>
      response
        .setHeader("content-type", "text/html")
        .end(`<title>${method}</title><link rel="icon" href="data:,"><link rel="stylesheet" href="/style.css">
          <style>button { position: absolute; left: 0; width: 300px; height: 40px }</style>
          <form method="post"><button style="top: 0"></form>
          <form method="post" action="/broken"><button style="top: 40px"></form>
          <form method="post" action="/file"><button style="top: 80px"></form>`),
    "/style.css": (response) =>
      response.setHeader("content-type", "text/css").end(readFileSync(join(folder, "style.css"))),
    "/changes": (response) =>
      response.setHeader("content-type", "text/event-stream").write("data: hello\n\n"),
    "/login": (response) => response.setHeader("set-cookie", ["visit=1", "user=ada; Max-Age=9999"]).end("in"),
    "/who": (response, { headers }) =>
      response.setHeader("content-type", "text/html").end(`<title>[${headers.cookie ?? ""}]</title>`),
    "/hang": `<title>Hang</title><button class="row" onclick="navigator.sendBeacon('/said?hanging'); for (;;);"></button>`,
    "/spin": `<script>document.onvisibilitychange = () => say(document.visibilityState)</script>`,
    "/restless": `<button class="row" onclick="for (let i = 0; i < 500; i++) for (const field of fields) field.focus(); alert()">
      </button><select class="row">${"<option>one".repeat(2999)}<option selected>last</select>
      <input><input><script>const fields = document.querySelectorAll("input")</script>`,
    "/hostile": `<button class="row" onclick="attack()"></button><script>
      const fails = (attempt) => attempt().then(() => false, () => true);
      async function attack() {
        const file = new URLSearchParams(location.search).get("file");
        const results = {
          bridge: !Object.getOwnPropertyNames(window).some((name) => /^(zp|tamsel|frame$)/.test(name)),
          file: await fails(() => fetch(file, { mode: "no-cors" })),
          camera: (await navigator.permissions.query({ name: "camera" })).state === "denied",
          screen: await fails(() => navigator.mediaDevices.getDisplayMedia()),
          place: await fails(() => new Promise((yes, no) => navigator.geolocation.getCurrentPosition(yes, no))),
          clipboard: await fails(() => navigator.clipboard.readText()),
        };
        location.href = file;
        setTimeout(say, 100, "reached: " + Object.keys(results).filter((name) => !results[name]));
      }</script>`,
  });
});
afterEach(() => {
  for (const view of opened) view.close();
  opened = [];
  site.said.length = 0;
  site.asked.length = 0;
});
after(async () => {
  await views.close();
  site.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const witness = (events: string[], changes: Partial<WebViewOwner> = {}) =>
  ownerOf({
    mayNavigate: (url) => !url.includes("/forbidden") || !events.push("forbidden"),
    windowRequested: ({ url, size }) => events.push(`window ${new URL(url).pathname} ${size?.width}`),
    loadFailed: (description) => events.push(`failed ${description}`),
    gone: (reason) => events.push(`gone ${reason}`),
    closed: () => events.push("closed"),
    downloadRefused: () => events.push("download"),
    programRequested: (url, isEmpty) => events.push(`${isEmpty ? "only " : ""}${url}`),
    ...changes,
  });

/** A watched view, once its page has loaded and been drawn. */
async function visit(
  address: string,
  { store = "one", ...changes }: Partial<WebViewOwner> & { store?: string } = {},
) {
  const events: string[] = [];
  const outputs: ViewOutput[] = [];
  const frames: ViewFrame[] = [];
  const loaded = Promise.withResolvers<void>();
  const changed = (): unknown => view.state().loading || loaded.resolve();
  const view: WebView = views.open(store, witness(events, { changed, ...changes }));
  opened.push(view);
  const viewer = {
    receive: (output: ViewOutput) => void outputs.push(output),
    draw: (frame: ViewFrame) => void frames.push(frame),
  };
  const resize = (size: Size) => view.watch({ size, ...viewer });
  resize({ width: 600, height: 400 });
  const mouse = (type: "mousedown" | "mouseup" | "mousemove", at: Point, more = {}) =>
    view.input({
      type,
      ...at,
      button: 0,
      buttons: type === "mousedown" ? 1 : 0,
      detail: 1,
      ...NO_KEYS,
      ...more,
    });
  const page = {
    view,
    events,
    frames,
    outputs,
    resize,
    mouse,
    titled: (title: string) =>
      until(() => view.state().title === title && !view.state().loading, `the title ${title}`),
    click(at: Point, more = {}) {
      for (const type of ["mousemove", "mousedown", "mouseup"] as const) mouse(type, at, more);
    },
    /** The next output of this kind. */
    next: <Kind extends ViewOutput["kind"]>(kind: Kind) =>
      until(() => {
        const index = outputs.findIndex((output) => output.kind === kind);
        return index >= 0 && (outputs.splice(index, 1)[0] as ViewOutput & { kind: Kind });
      }, `a ${kind}`) as Promise<ViewOutput & { kind: Kind }>,
    /** A new page ignores the mouse until it has been drawn. So does a new frame, and the page around it answers. */
    async takesInput(at: Point = { x: 500, y: 300 }, tooltip = "") {
      outputs.length = 0;
      await until(() => {
        mouse("mousemove", { x: -1, y: -1 });
        mouse("mousemove", at);
        return outputs.some((output) => output.kind === "pointer" && output.tooltip === tooltip);
      }, "the page to take the mouse");
    },
  };
  view.load(address.startsWith("/") ? site.url(address) : address);
  await loaded.promise;
  await page.takesInput();
  return page;
}

const hears = (text: string) =>
  until(() => site.said.includes(text), `the page to say ${text}, not ${site.said}`);

test("follows the address, the title and the history, which begins with the first page", async () => {
  const { view, click, titled, takesInput } = await visit("/a");
  assert.deepEqual(view.state(), {
    url: site.url("/a"),
    title: "A",
    loading: false,
    canGoBack: false,
    canGoForward: false,
    isFormsAnswer: false,
  });
  click(row(0));
  await titled("B");
  await takesInput();
  click(row(0));
  await titled("Renamed");
  assert.equal(view.state().canGoBack, true);
  view.go(-1);
  await titled("A");
  assert.deepEqual([view.state().canGoBack, view.state().canGoForward], [false, true]);

  view.go(1);
  await titled("B");
  await view.load(site.url("/hang"));
  await titled("Hang");
  // A user in a hurry doesn't wait for the page between.
  view.go(-1);
  view.go(-1);
  await titled("A");
});

test("a refused redirect, a download and a stopped load leave the page as it is; a failed load says why", async () => {
  const { view, click, events } = await visit("/a");
  click(row(1));
  await until(() => events.includes("forbidden") && !view.state().loading);
  click(row(2));
  await until(() => events.includes("download") && !view.state().loading);
  click(row(3));
  await until(() => site.asked.includes("/slow") && view.state().loading);
  view.stop();
  await until(() => !view.state().loading);
  assert.deepEqual(
    [view.state().url, events, site.asked.includes("/forbidden")],
    [site.url("/a"), ["forbidden", "download"], false],
  );

  view.load(site.url("/locked"));
  await until(() => view.state().url === site.url("/locked") && !view.state().loading);
  view.load(site.url("/broken"));
  await until(() => events.includes("failed ERR_EMPTY_RESPONSE"), "the failure");
  assert.equal(view.state().url, site.url("/broken"));
});

test("a certificate that can't be trusted is the reason why a page isn't opened, unless it is this computer's", {
  skip: lacks("openssl"),
}, async (t) => {
  const server = createServer(selfSigned(folder), (_, response) => response.end("secret"));
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => server.close().closeAllConnections());
  const { view, events } = await visit("/a");
  const { port } = server.address() as AddressInfo;
  for (const host of ["localhost", "127.0.0.1"])
    assert.equal(await view.load(`https://${host}:${port}/`), "");
  // It leads to the same server, but the browser doesn't know it as a name of this computer.
  view.load(`https://0.0.0.0:${port}/`);
  await until(() => events.length > 0);
  assert.deepEqual(events, ["failed ERR_CERT_AUTHORITY_INVALID"]);
});

test("a link to another program is asked about at the user's press, once, and the page stays", async () => {
  const { view, click, events } = await visit("/contact");
  const asked = ["mailto:link@b.test", "tel:1", "mailto:a@b.test", "mailto:once@b.test"];
  for (const [place, url] of asked.entries()) {
    click(row(place));
    await until(() => events.includes(url), `${url}, not ${events}`);
  }
  await sleep(300);
  assert.deepEqual([events, view.state().title], [asked, "Contact"]);

  const added = views.open("one", witness(events));
  opened.push(added);
  await added.load(site.url("/to-program"));
  assert.equal(events.at(-1), "only mailto:a@b.test");
});

test("a page that keeps asking for another program gets one question for a press, however long that is held", async () => {
  const { mouse, events } = await visit("/insists");
  mouse("mousedown", row(0));
  await until(() => events.length > 0, "the question");
  await sleep(200);
  mouse("mouseup", row(0));
  await sleep(300);
  assert.deepEqual(events, ["mailto:a@b.test"]);
});

test("a frame that is sent on to another program ends neither the page nor its browser", async () => {
  const { view, events, titled } = await visit("/frames");
  await until(() => site.asked.filter((path) => path === "/to-program").length === 3);
  await view.load(site.url("/b"));
  await titled("B");
  assert.deepEqual(events, []);
});

test("a new tab is asked for with the address that it gets, and never for what an address can't bring", async () => {
  const asked: unknown[] = [];
  const { click } = await visit("/prints", {
    windowRequested: ({ url, isForms }, accept) => asked.push([url, isForms, accept]),
  });
  for (const place of [0, 1, 2]) {
    click(row(place));
    await until(() => asked.length > place, `tab ${place}`);
  }
  assert.deepEqual(asked, [
    [site.url("/once"), true, null],
    [site.url("/once?later"), false, null],
    ["about:blank", false, null],
  ]);
  assert.ok(!site.asked.includes("/once"), "nothing is sent without its fields");
});

test("what a browser draws outside the page goes to the viewer, and its answer comes back", async () => {
  const upload = join(folder, "upload.txt");
  writeFileSync(upload, "uploaded");
  const { view, click, mouse, next, takesInput } = await visit("/form", {
    chooseFiles: async () => [upload],
  });

  click(row(0, 288));
  const { picker: date } = await next("picker");
  assert.deepEqual(date.kind === "field" && [date.type, date.value], ["date", "2026-01-05"]);
  view.input({ type: "pick", value: "2026-02-06" });
  await hears("2026-02-06");
  assert.deepEqual(site.said, ["2026-02-06"], "the key that closes the browser's picker is not the page's");

  click(row(1));
  await hears("uploaded");

  // This list lies in a frame of another site.
  await takesInput(row(2), "Numbers");
  click(row(2));
  const { picker: list } = await next("picker");
  assert.deepEqual(list.rect, { x: 0, y: 80, width: 300, height: 40 });
  assert.deepEqual(list.kind === "select" && list.options.map(Object.values), [
    [0, "one", "", true, false],
    [2, "two", "More", false, true],
    [3, "three", "", false, false],
  ]);
  view.input({ type: "pick", value: "3" });
  await hears("three");

  click(row(3));
  await until(async () => (await next("pointer")).cursor === "grab");
  const { dialog } = await next("dialog");
  assert.deepEqual([dialog?.type, dialog?.message, dialog?.defaultText], ["prompt", "Name?", "Ada"]);
  view.input({ type: "answer", accept: true, text: "Grace" });
  await hears("Grace");

  mouse("mousedown", row(4));
  await until(() => {
    for (const x of [20, 30]) mouse("mousemove", row(5, x), { buttons: 1 });
    return site.said.includes("over");
  });
  mouse("mouseup", row(5));
  await hears("dragged");
});

test("what a page suggests is told as it is typed, and what is picked or dropped reaches the page", async () => {
  const { view, click, next } = await visit("/suggests");
  click(row(0));
  const suggested = async () => {
    const { picker } = await next("picker");
    return picker.kind === "suggestions" && picker.suggestions.map(({ value }) => value);
  };
  assert.deepEqual(await suggested(), ["London", "Lisbon", "Oslo"]);
  view.input({ type: "insert", text: "lo" });
  assert.deepEqual(await suggested(), ["London", "Oslo"]);
  view.input({ type: "pick", value: "Oslo" });
  await hears("Oslo");

  const file = join(folder, "dropped.txt");
  writeFileSync(file, "dropped text");
  view.input({ type: "drop-files", files: [file], ...row(1), ...NO_KEYS });
  await hears("dropped text");
});

test("a page is zoomed by the wheel with Control, unless it zooms itself, and stays so on the next one", async () => {
  const { view, click, mouse, next, takesInput, titled } = await visit("/zoom");
  const turn = (at: Point) =>
    view.input({ type: "wheel", ...at, deltaX: 0, deltaY: -120, ...NO_KEYS, ctrlKey: true });
  turn({ x: 500, y: 300 });
  await hears("546");
  view.zoom("in");
  view.zoom("in");
  await hears("400");
  // What is asked for and where it lies are told in the view's pixels.
  click({ x: 30, y: 30 });
  const { picker } = await next("picker");
  assert.deepEqual(picker.rect, { x: 0, y: 0, width: 450, height: 60 });
  view.input({ type: "pick", value: "0" });

  turn({ x: 30, y: 90 });
  await hears("its own");
  assert.equal(site.said.at(-1), "its own");
  view.load(site.url("/b"));
  await titled("B");
  await takesInput();
  mouse("mousedown", { x: 400, y: 50 });
  mouse("mouseup", { x: 400, y: 50 });
  await titled("Renamed");
});

test("a page that fills the window is named, and leaves with Escape", async () => {
  const { view, click, next } = await visit("/full");
  click(row(0));
  assert.equal((await next("full-screen")).site, new URL(site.url("/full")).host);
  const pressed = { key: "Escape", code: "Escape", keyCode: 27, location: 0, repeat: false };
  view.input({ type: "keydown", ...pressed, ...NO_KEYS });
  assert.equal((await next("full-screen")).site, null);
});

test("a key that the page has no use for is the app's", async () => {
  const { view, next } = await visit("/keys");
  const held = process.platform === "darwin" ? { metaKey: true } : { ctrlKey: true };
  for (const key of ["l", "t"]) {
    const code = key.toUpperCase().charCodeAt(0);
    const press = { key, code: `Key${key.toUpperCase()}`, keyCode: code, location: 0, repeat: false };
    view.input({ type: "keydown", ...press, ...NO_KEYS, ...held });
  }
  assert.equal((await next("unused-key")).key, "t");
});

test("a copy reaches the system's clipboard, a paste comes from it, and a selection is told once", async () => {
  const { view, click } = await visit("/copy");
  click({ x: 10, y: 8 }, { detail: 2 });
  assert.equal(await until(() => view.takeSelection()), "word");
  assert.equal(await view.takeSelection(), "");
  view.input({ type: "command", command: "copy" });
  await until(() => clipboard === "word");

  click(row(1));
  view.input({ type: "paste", text: "from outside", html: "", png: "" });
  view.input({ type: "insert", text: "!" });
  await hears("from outside!");
  assert.equal(clipboard, "word", "a paste is no copy");
  click(row(2));
  await until(() => clipboard === "by button");

  click({ x: 10, y: 8 }, { detail: 2 });
  view.input({ type: "command", command: "copy" });
  await until(() => clipboard === "word");
  assert.equal(await view.takeSelection(), "", "the user has copied it, with its formatting");

  click({ x: 10, y: 130 });
  view.input({ type: "command", command: "selectAll" });
  await hears("old");
  assert.equal(await view.takeSelection(), "", "text in a field is often selected to be replaced");
});

test("a PDF is shown by the browser's own viewer, and its text can be copied", async () => {
  const file = join(folder, "letter.pdf");
  writeFileSync(file, pdfWith("Invoice 12"));
  const { view, click } = await visit(`${pathToFileURL(file)}#navpanes=0`);
  await until(() => {
    view.input({ type: "command", command: "copy" });
    click({ x: 90, y: 100 }, { detail: 2 });
    return sleep(200, clipboard === "Invoice");
  });
});

test("a window that is accepted keeps its link to the page; one that is not fetches nothing", async () => {
  const asked: string[] = [];
  const { view, click, mouse } = await visit("/windows", {
    windowRequested({ url, size }, accept) {
      asked.push(`${new URL(url).pathname} ${size?.width}`);
      if (size && accept) opened.push(accept(witness(asked)));
    },
  });
  click(row(0));
  await hears("signed in");
  await until(() => asked.includes("closed"));
  click(row(1));
  await until(() => asked.length === 3);
  mouse("mousedown", row(2), { button: 1, buttons: 4 });
  mouse("mouseup", row(2), { button: 1 });
  await until(() => asked.length === 4);
  click(row(0));
  await until(() => asked.length === 6);
  assert.deepEqual(asked.slice(0, 4), ["/sign-in 400", "closed", "/once undefined", "/plain undefined"]);

  // After this click the user goes on elsewhere, and would lose the keyboard to a new window.
  view.input({ type: "focus", on: true });
  click(row(3));
  view.input({ type: "focus", on: false });
  await until(() => asked.length === 7);
  assert.equal(asked[6], "/once undefined");
  await until(() => {
    click(row(0));
    return asked.length > 7;
  }, "the page to go on");
  assert.deepEqual(
    site.asked.filter((path) => path === "/once" || path === "/plain"),
    [],
  );
});

test("a hostile page reaches nothing", async () => {
  const secret = join(folder, "secret.html");
  writeFileSync(secret, "secret");
  const address = site.url(`/hostile?file=${pathToFileURL(secret)}`);
  const { view, click } = await visit(address);
  click(row(0));
  assert.equal(await until(() => site.said.find((text) => text.startsWith("reached"))), "reached: ");
  assert.equal(view.state().url, address);
});

test("neither an endless list nor a focus that moves in a loop floods the viewer", async () => {
  const { click, next, outputs } = await visit("/restless");
  click(row(1));
  const { picker } = await next("picker");
  assert.ok(picker.kind === "select" && picker.options.length < 2000 && picker.options.at(-1)?.selected);
  click(row(0));
  await next("dialog");
  assert.ok(outputs.length < 100, `${outputs.length} messages`);
});

test("a page that hangs or crashes costs only itself, and a reload brings it back", async () => {
  const [hanging, other] = [await visit("/hang"), await visit("/a")];
  const reload = async () => {
    site.asked.length = 0;
    hanging.view.reload();
    await until(() => site.asked.includes("/hang"));
    await hanging.titled("Hang");
  };
  hanging.click(row(0));
  await hears("hanging");
  other.click(row(0));
  await other.titled("B");
  await reload();

  void (await hanging.view.openDevTools()).send("Page.crash").catch(() => {});
  await until(() => hanging.events.includes("gone crashed"));
  assert.deepEqual(other.events, []);
  await reload();
});

test("a browser that is told to end closes none of its pages for good", async () => {
  const pages = [await visit("/a"), await visit("/b")];
  void (await pages[0]!.view.openDevTools()).send("Browser.close").catch(() => {});
  for (const { events, view, titled } of pages) {
    await until(() => events.length > 0);
    assert.deepEqual(events, ["gone killed"]);
    view.reload();
    await titled(new URL(view.state().url).pathname === "/a" ? "A" : "B");
  }
});

test("a page follows the files that it was made from, unless it is kept up to date or somebody fills it in", async () => {
  const style = join(folder, "style.css");
  const size = (px: number) => writeFileSync(style, `h1 { font-size: ${px}px }`);
  const sizeIn = async (view: WebView) => {
    const tools = await view.openDevTools();
    const expression = "getComputedStyle(document.querySelector('h1')).fontSize + ' at ' + scrollY";
    const { result } = (await tools.send("Runtime.evaluate", { expression })) as {
      result: { value: string };
    };
    tools.close();
    return result.value;
  };
  const page = join(folder, "page.html");
  writeFileSync(page, '<link rel="stylesheet" href="style.css"><h1>Tides</h1>');
  const early = await visit(String(pathToFileURL(page)));
  size(10);
  await early.view.followFiles();
  await until(
    async () => (await sizeIn(early.view)) === "10px at 0",
    "a style that was written after its page",
  );
  const [served, onDisk, pushed, filledIn] = [
    await visit("/made"),
    await visit(String(pathToFileURL(page))),
    await visit("/made?pushed"),
    await visit("/made"),
  ];
  const all = [served, onDisk, pushed, filledIn];
  served.view.input({ type: "wheel", ...row(0), deltaX: 0, deltaY: 700, ...NO_KEYS });
  await until(async () => (await sizeIn(served.view)) === "10px at 700");
  filledIn.click({ x: 20, y: 20 });
  filledIn.view.input({ type: "insert", text: "Ada" });
  await hears("Ada");

  site.said.length = 0;
  await Promise.all(all.map(({ view }) => view.followFiles()));

  size(20);
  assert.deepEqual(await Promise.all(all.map(({ view }) => view.followFiles())), [false, false, false, true]);
  await until(async () => /^20px at 7/.test(await sizeIn(served.view)), "the page that was scrolled");
  await until(async () => (await sizeIn(onDisk.view)) === "20px at 0", "the page on disk");
  await hears("made");
  assert.deepEqual(site.said, ["made"], "none is loaded again only for the time that stands in it");
  assert.deepEqual(await Promise.all([pushed, filledIn].map(({ view }) => sizeIn(view))), [
    "10px at 0",
    "10px at 0",
  ]);
  assert.equal(await filledIn.view.followFiles(), false, "it was told already");
  assert.deepEqual(await Promise.all([pushed, filledIn].map(({ view }) => view.hasEdits())), [false, true]);
});

test("a form's first step isn't lost with the second in sight, until the page has sent it", async () => {
  const style = join(folder, "style.css");
  writeFileSync(style, "h1 { color: red }");
  const { view, click } = await visit("/steps");
  click(row(0));
  view.input({ type: "insert", text: "Ada" });
  click(row(1));
  await hears("next");
  writeFileSync(style, "h1 { color: green }");
  assert.deepEqual([await view.followFiles(), await view.hasEdits()], [true, true]);
  click(row(2));
  await hears("sent");
  assert.equal(await view.hasEdits(), false);
});

test("a page whose server's port another user has taken is not followed there", { skip }, async (t) => {
  const ended = await serveSite({ "/": "<title>Shop</title>" });
  const { view } = await visit(ended.url("/"));
  ended.close();
  await neighboursServer(t, Number(new URL(ended.url("/")).port));
  await view.followFiles();
  assert.equal(await (await fetch(ended.url("/"))).text(), "1", "nobody has asked there before");
});

test("a page keeps what its server said to something that was sent, until its files have changed", async () => {
  for (const [button, answer] of [
    [row(0), "Ordered"],
    [row(1), "Added"],
  ] as const) {
    shop.title = "Cart";
    const { view, click, titled } = await visit("/cart");
    click(button);
    await titled(answer);
    const asked = site.asked.length;
    await until(() => site.asked.length > asked, "what the server says by now");
    await view.followFiles();
    assert.equal(view.state().title, answer);
    shop.title = "Basket";
    await view.followFiles();
    await titled("Basket");
  }
});

test("what a server says to a form, or fails to say, is told apart and stays when its files change", async () => {
  const style = join(folder, "style.css");
  writeFileSync(style, "h1 { color: red }");
  const { view, click, titled, takesInput, events } = await visit("/order");
  assert.equal(view.state().isFormsAnswer, false);
  click(row(2));
  await until(() => events.pop() === "download");
  site.asked.length = 0;
  writeFileSync(style, "h1 { color: green }");
  await view.followFiles();
  await until(() => site.asked.filter((path) => path === "/order").length > 1, "the page that stayed");
  assert.equal(site.asked.includes("/file"), false);

  await titled("GET");
  await takesInput();
  click(row(0));
  await titled("POST");
  assert.equal(view.state().isFormsAnswer, true);
  site.asked.length = 0;
  writeFileSync(style, "h1 { color: blue }");
  await view.followFiles();
  await sleep(300);
  assert.deepEqual(site.asked, []);

  await takesInput();
  click(row(1));
  await until(() => events.length > 0);
  assert.deepEqual([events, view.state().isFormsAnswer], [["failed ERR_EMPTY_RESPONSE"], true]);
  await view.load(site.url("/a"));
  await titled("A");
  assert.equal(view.state().isFormsAnswer, false);
});

test("a page keeps no more of what it has logged than in any other browser", async () => {
  const { view } = await visit("/a");
  const tools = await view.openDevTools();
  const run = async (expression: string) => {
    const answer = await tools.send("Runtime.evaluate", { expression, returnByValue: true });
    return (answer as { result: { value: number } }).result.value;
  };
  await run(`logged = Array.from({ length: 1500 }, (_, at) => {
    const entry = { at };
    console.log(entry);
    return new WeakRef(entry);
  }); 0`);
  await until(async () => {
    await tools.send("HeapProfiler.collectGarbage");
    return (await run("logged.filter((entry) => entry.deref()).length")) <= 1000;
  }, "the page to let go of the first ones");
});

test("a page that nobody watches is hidden, unless a tool works on it", async () => {
  const { view } = await visit("/spin");
  view.watch(null);
  await hears("hidden");
  const tools = await view.openDevTools();
  await hears("visible");
  const { data } = (await tools.send("Page.captureScreenshot")) as { data: Buffer };
  assert.equal(data.toString("latin1", 1, 4), "PNG");
});

test("on a screen of double density a frame has two pixels for each of the page's, but not while it is scrolled", async (t) => {
  scaleFactor = 2;
  t.after(() => {
    scaleFactor = 1;
    return views.clear("dense");
  });
  const { view, frames, resize } = await visit("/long", { store: "dense" });
  const pixels = () => {
    const jpeg = Buffer.from(frames.at(-1)!.picture);
    const header = jpeg.indexOf("ffc0", 0, "hex");
    return `${jpeg.readUInt16BE(header + 7)} x ${jpeg.readUInt16BE(header + 5)}`;
  };
  await until(() => pixels() === "1200 x 800");
  await until(() => {
    view.input({ type: "wheel", ...row(0), deltaX: 0, deltaY: 5, ...NO_KEYS });
    return pixels() === "600 x 400";
  });
  await until(() => pixels() === "1200 x 800");
  resize({ width: 1500, height: 950 });
  await until(() => pixels() === "3000 x 1900");
});

test("a login lasts over a restart, exists in no other store, and goes with its store", async () => {
  (await visit("/login")).view.close();
  const cookiesIn = async (store: string) => (await visit("/who", { store })).view.state().title;
  assert.equal(await cookiesIn("one"), "[visit=1; user=ada]");
  await views.close();
  views = startViews();
  assert.equal(await cookiesIn("one"), "[visit=1; user=ada]");
  assert.equal(await cookiesIn("two"), "[]");

  await views.copyCookies("one", "two");
  assert.match(await cookiesIn("two"), /^(?=.*visit=1)(?=.*user=ada)/);
  await views.clear("two");
  assert.deepEqual(readdirSync(join(folder, "Web Stores")), ["one"]);
});
