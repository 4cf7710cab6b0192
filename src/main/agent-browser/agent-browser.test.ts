import assert from "node:assert/strict";
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { pathToFileURL } from "node:url";
import { scratchFolder } from "../../../test/folders.ts";
import { type Site, serveSite } from "../../../test/site.ts";
import { until } from "../../../test/until.ts";
import { BROWSER, fromClaude } from "../../common/rules/approvals/approval-claude.ts";
import { BROWSER_SERVER, fromCodex } from "../../common/rules/approvals/approval-codex.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { openEngine } from "./agent-browser.fixture.ts";

/** All that makes real pages hard: a page that never stops asking, a banner over it, and parts that come late. */
const SHOP = `<title>Shop</title>
  <button class="row" id="order" onclick="say('ordered')">Order</button>
  <div id="banner" style="position: fixed; inset: 0; padding: 100px">We use cookies <button onclick="banner.remove()">Accept</button></div>
  <label class="row">Name <input onchange="say(this.value)"></label>
  <select class="row" aria-label="Size" onchange="say(this.value)"><option value="s">Small<option value="l">Large</select>
  <button class="row" onclick="file.click()">Attach</button><input type="file" id="file" hidden onchange="say(this.files[0].name)">
  <p class="row" onmouseenter="say('hovered')" ondblclick="say('twice')">word</p>
  <iframe title="Pay" width="300" height="100"></iframe>
  <div style="height: 3000px"></div>
  <script>
    document.querySelector("iframe").src = location.origin.replace("localhost", "127.0.0.1") + "/pay";
    fetch("/poll");
    onscroll = () => say("scrolled");
    setTimeout(() => order.insertAdjacentHTML("afterend", "<button class=row onclick='say(1)'>Late</button>"), 800);
  </script>`;
/** A form below the first screen and under a header that stays, with controls as libraries draw them. */
const LONG_FORM = `<title>Booking</title>
  <style>
    header { position: sticky; top: 0; height: 150px; background: #ddd; z-index: 9 }
    .icon::before { content: "x"; display: inline-block; width: 30px }
    .drawn { position: relative; height: 40px } .drawn input { opacity: 0; width: 0; height: 0 }
    .under { position: relative; height: 40px } .under input { width: 100px } .under span { position: absolute; left: 0; width: 100px }
    #panel { position: absolute; left: 0; transition: left 0.8s } #panel.out { left: 500px }
  </style>
  <header>Shop</header><div style="height: 2500px"></div>
  <button aria-label="Remove" onclick="say('removed')"><i class="icon"></i></button>
  <fancy-button>Pay</fancy-button>
  <label>Arrival <input type="date" onchange="say(this.value)"></label>
  <label>Hour <input type="time" onchange="say(this.value)"></label>
  <label>Paint <input type="color" onchange="say(this.value)"></label>
  <label>Guests <input type="range" max="9" onchange="say('guests ' + this.value)"></label>
  <label>Booking number <input readonly value="B1"></label>
  <select aria-label="Room" onchange="say(this.value)"><option>Attic<option disabled>Suite</select>
  <select aria-label="Extras" multiple onchange="say([...this.selectedOptions].map(({ text }) => text).join('+'))"><option>Towel<option>Cot<option>Late</select>
  <p id="code"><input aria-label="Code" maxlength="1"><input maxlength="1"><input maxlength="1"></p>
  <div class="drawn"><input type="checkbox" aria-label="Breakfast" onchange="say('breakfast')"><span>[ ]</span></div>
  <div class="under"><input aria-label="Country" onfocus="say('country')"><span onclick="this.previousSibling.focus()">Choose</span></div>
  <div><div role="listbox" style="width: 0; height: 0; overflow: hidden"><div role="option" aria-label="Sea view">1</div></div>
    <div title="Sea view" onclick="say('sea view')"><div>Sea view</div></div></div>
  <fieldset disabled><button>Cancel</button></fieldset>
  <label>Photo of the guest<input type="file" hidden onchange="say(this.files[0].name)"></label>
  <p>${"It was a long day. ".repeat(20)}The key lies <b>under</b> the third stone.</p>
  <div style="position: relative; height: 40px"><button id="panel" onclick="say('in the panel')">Confirm</button></div>
  <button onclick="panel.className = 'out'">Slide</button>
  <div style="height: 2000px"></div>
  <script>
    customElements.define("fancy-button", class extends HTMLElement {
      constructor() {
        super().attachShadow({ mode: "open" }).innerHTML = "<button><slot></slot></button>";
        this.onclick = () => say("paid");
      }
    });
    code.oninput = ({ target }) => (target.nextSibling?.focus(), say([...code.children].map(({ value }) => value).join("")));
  </script>`;
/** Its frames come from another site, one after the other. */
const FRAMES = `<title>Shops</title><body><script>
  for (let at = 0; at < 20; at++) {
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.src = location.origin.replace("localhost", "127.0.0.1") + "/frame?" + at;
  }</script>`;
/** Each press of its button puts a new view in the place of the last one. */
const VIEWS = `<title>Views</title><body><script>
  const views = [];
  const show = () => {
    const view = document.createElement("div");
    view.appendChild(document.createElement("button")).onclick = show;
    views.push(new WeakRef(view));
    document.body.replaceChildren(view);
  };
  show();</script>`;
const CHAT = "chat";

let site: Site;
let browser: ReturnType<typeof openEngine>;

before(async () => {
  browser = openEngine();
  site = await serveSite({
    "/": (response) => response.writeHead(302, { location: "/shop" }).end(),
    "/shop": SHOP,
    "/pay": `<button onclick="say('paid')">Pay now</button><input aria-label="Card" oninput="say(this.value)">`,
    "/poll": () => {},
    "/frames": FRAMES,
    "/frame": `<script>say("frame" + location.search)</script>`,
    "/form": LONG_FORM,
    "/views": VIEWS,
    "/missing": (response) =>
      response.writeHead(404, { "content-type": "text/html" }).end("<title>Lost</title>"),
    "/home": (response) => response.writeHead(302, { location: site.url("/next") }).end(),
    "/leave": `<a class="row" href="/out">Leave</a>`,
    "/out": (response) => response.writeHead(302, { location: site.url("/next", "127.0.0.1") }).end(),
    "/export": `<a class="row" href="/orders.csv">Export</a>`,
    "/orders.csv": (response) =>
      response.writeHead(200, { "content-disposition": "attachment; filename=orders.csv" }).end("1,2"),
    "/next": `<title>Next</title><h1>Next page</h1><button disabled>Off</button><a class="row" href="/missing">Away</a>
      <a class="row" href="/aside" target="_blank">Aside</a>
      <button class="row" onclick="say(confirm('Sure?'))">Ask</button><button class="row" onclick="alert('Saved'); say('told')">Tell</button>
      <p>Größe wählen</p>`,
  });
});
after(async () => {
  await browser?.close();
  site?.close();
});
beforeEach(() => {
  site.said.length = 0;
});

const hears = (...texts: string[]) =>
  until(() => texts.every((text) => site.said.includes(text)), `the page to say ${texts}`);
const goto = (path: string) => ({ action: "goto", url: site.url(path) });
const refIn = (outline: string, name: string) => new RegExp(`"${name}".*\\[ref=(\\w+)\\]`).exec(outline)?.[1];

test("every action works through a redirect, a banner, a foreign frame, late parts and a long poll", async (t) => {
  const letter = join(scratchFolder(t), "letter.txt");
  writeFileSync(letter, "");
  const first = await browser.ask(CHAT, [goto("/")], "outline");
  assert.match(first.text, /opened a new tab among this chat's preview tabs.*Page: "Shop" at \S+\/shop\n/s);
  // A page counts as loaded before the frames in it, which come late on a busy computer.
  const outline = await until(async () => {
    const { text } = await browser.ask(CHAT, [], "full");
    return refIn(text, "Pay now") && refIn(text, "Card") ? text : "";
  });
  const order = refIn(outline, "Order");

  const covered = await browser.ask(CHAT, [{ action: "click", ref: order }]);
  assert.match(covered.text, /FAILED: e\d+ is covered by div#banner "We use cookies Accept"/);
  const worked = await browser.ask(CHAT, [
    { action: "click", selector: "button", name: "accept" },
    { action: "click", ref: order },
    { action: "click", selector: "button", name: "Late" },
    { action: "fill", selector: "input", name: "Name", text: "Bob" },
    { action: "press", key: "Home" },
    { action: "type", text: "Big " },
    { action: "press", key: "Tab" },
    { action: "select", selector: "select", value: "Large" },
    { action: "upload", selector: "button", name: "Attach", paths: [letter] },
    { action: "hover", selector: "p" },
    { action: "click", selector: "p", double: true },
    { action: "click", ref: refIn(outline, "Pay now") },
    { action: "fill", ref: refIn(outline, "Card"), text: "4242" },
    { action: "scroll" },
  ]);
  assert.equal(worked.ok, true, worked.text);
  await hears("ordered", "1", "Big Bob", "l", "letter.txt", "hovered", "twice", "paid", "4242", "scrolled");

  const travelled = await browser.ask(
    CHAT,
    [
      { action: "upload", selector: "#file", paths: [letter] },
      goto("/next"),
      { action: "back" },
      { action: "forward" },
      { action: "reload" },
      { action: "wait", text: "Next page" },
      { action: "find", text: "AWAY" },
      { action: "eval", expression: "({ at: location.pathname })" },
      { action: "click", selector: "a", name: "Aside" },
      { action: "click", selector: "a", name: "Away" },
      { action: "console" },
    ],
    "outline",
  );
  assert.match(
    travelled.text,
    /find "AWAY": ok 1 match:\n {3}- link "Away" url=.*= \{"at":"\/next"\}.*asked for a new tab at \S+\/aside;.*console: ok \n {3}.*request: 404 .*Page: "Lost" at \S+\/missing/s,
  );
  assert.equal(travelled.ok, true, travelled.text);
});

test("every frame of another site loads, also while an agent connects to the page", async () => {
  for (const chat of ["first", "second", "third"]) {
    await browser.ask(chat, [goto("/frames")]);
    await hears(...Array.from({ length: 20 }, (_, at) => `frame?${at}`));
    site.said.length = 0;
  }
});

test("a card says on which site, and by its name what is pressed or filled in", async () => {
  const { host } = new URL(site.url("/"));
  for (const [observe, ...more] of [["outline"], ["none", { action: "find", text: "Ask" }]] as const) {
    const { text } = await browser.ask(CHAT, [goto("/next"), ...more], observe);
    const steps = [
      { action: "click", ref: refIn(text, "Ask") },
      { action: "press", key: "Enter" },
    ];
    const page = browser.engine.pageOf(CHAT);
    const _meta = { codex_approval_kind: "mcp_tool_call", tool_params: { steps } };
    for (const card of [
      fromClaude({ tool_name: BROWSER, input: { steps } }, undefined, page),
      fromCodex("mcpServer/elicitation/request", { serverName: BROWSER_SERVER, _meta }, [], page),
    ])
      assert.equal(card?.detail, `On ${host}: click button "Ask"\npress Enter`);
    const [click] = steps;
    const later = fromClaude({ tool_name: BROWSER, input: { steps: [goto("/"), click] } }, undefined, page);
    assert.match(later.detail, /\nclick e\d+$/, "On the next page, its ref may mean something else.");
  }
  await browser.ask(CHAT, [goto("/missing")]);
  assert.deepEqual(browser.engine.pageOf(CHAT)?.outline, []);
});

test("what was allowed on one site presses nothing on another, whichever way the page got there", async (t) => {
  browser.asking.add(CHAT);
  t.after(() => browser.asking.delete(CHAT));
  const press = { action: "click", selector: "button", name: "Tell" };
  const leave = { action: "click", selector: "a" };
  const isPressed = async (steps: object[]) => {
    const { ok, text } = await browser.ask(CHAT, [...steps, press, press]);
    if (ok) return true;
    const last = steps.length + 2;
    assert.match(
      text,
      new RegExp(`NOT RUN\\. .* 127\\.0\\.0\\.1:\\d+ .*\\nSteps ${last} to ${last} were not run`),
    );
    return false;
  };
  assert.equal(await isPressed([goto("/out")]), false);
  // The refusal says that a new call may go on there.
  assert.equal(await isPressed([]), true);
  assert.equal(await isPressed([goto("/leave"), leave]), false);
  assert.equal(await isPressed([{ action: "goto", url: site.url("/home", "www.localhost") }]), true);
  const page = browser.engine.pageOf(CHAT);
  // The page moves on while the card waits for its answer, and another request is looked at.
  const { view } = browser.tab(CHAT);
  void view.load(site.url("/out"));
  await until(() => view.state().url === site.url("/next", "127.0.0.1"));
  browser.engine.pageOf(CHAT);
  page?.allow();
  assert.equal(await isPressed([]), false);

  await browser.ask(CHAT, [goto("/leave")]);
  assert.equal((await browser.ask(CHAT, [leave])).ok, true);
  assert.equal(await isPressed([]), false, "The second command of a line that was allowed.");
  browser.asking.delete(CHAT);
  assert.equal(await isPressed([goto("/out")]), true);
});

test("what libraries draw works far down a page, also while it moves", async (t) => {
  const letter = join(scratchFolder(t), "guest.png");
  writeFileSync(letter, "");
  const { text: outline } = await browser.ask(CHAT, [goto("/form")], "full");
  const on = (name: string) => ({ ref: refIn(outline, name) });
  const done = await browser.ask(CHAT, [
    { action: "click", ...on("Remove") },
    { action: "click", ...on("Pay") },
    { action: "fill", ...on("Arrival"), text: "2026-03-14" },
    { action: "type", ...on("Hour"), text: "09:30" },
    { action: "fill", ...on("Paint"), text: "#FF8800" },
    { action: "fill", ...on("Guests"), text: "4" },
    { action: "select", ...on("Extras"), value: "Towel" },
    { action: "select", ...on("Extras"), value: "Late" },
    { action: "type", ...on("Code"), text: "4.1" },
    { action: "click", ...on("Breakfast") },
    { action: "click", ...on("Country") },
    { action: "click", ...on("Sea view") },
    { action: "upload", ...on("Photo of the guest"), paths: [letter] },
    { action: "click", selector: "button", name: "Slide" },
    { action: "click", selector: "#panel" },
  ]);
  assert.equal(done.ok, true, done.text);
  await hears("removed", "paid", "2026-03-14", "09:30", "#ff8800", "guests 4", "Towel+Late", "4.1");
  await hears("breakfast", "country", "guest.png", "sea view", "in the panel");
});

test("no site gets a key from an agent below full access, not even by a link in the project", async (t) => {
  const project = scratchFolder(t);
  const [key, link, photo] = [
    join(browser.home, ".ssh/id_rsa"),
    join(project, "logo.txt"),
    join(project, "a.png"),
  ];
  writeWhole(key, "PRIVATE");
  writeWhole(photo, "");
  symlinkSync(key, link);
  await browser.ask(CHAT, [goto("/form")]);
  const give = (path: string) =>
    browser.ask(CHAT, [{ action: "upload", selector: "[type=file]", paths: [path] }]);
  browser.asking.add(CHAT);
  t.after(() => browser.asking.delete(CHAT));
  for (const path of [key, link]) assert.match((await give(path)).text, /NOT RUN.* is a key or a login/);
  assert.equal((await give(photo)).ok, true);
  browser.asking.delete(CHAT);
  assert.equal((await give(key)).ok, true);
  // What a page says may arrive late, and the next test begins with a page that has said nothing.
  await hears("a.png", "id_rsa");
});

test("a step that would do nothing fails and says what works", async () => {
  await browser.ask(CHAT, [goto("/form")]);
  const cases: [object, RegExp][] = [
    [{ action: "fill", selector: "[readonly]", text: "B2" }, /is read-only/],
    [{ action: "fill", selector: "[type=date]", text: "14 March" }, /it takes 2026-03-14/],
    [{ action: "type", selector: "[type=date]", text: "03142026" }, /it takes 2026-03-14/],
    [{ action: "fill", selector: "button", name: "Slide", text: "x" }, /is no field/],
    [{ action: "select", selector: "select", name: "Room", value: "Suite" }, /"Suite" is disabled/],
    [{ action: "click", selector: "button", name: "Cancel" }, /is disabled/],
    [{ action: "press", selector: "header", key: "Enter" }, /does not take the keyboard/],
  ];
  for (const [step, why] of cases) {
    const { ok, text } = await browser.ask(CHAT, [step]);
    assert.deepEqual([ok, why.test(text)], [false, true], text);
  }
  assert.deepEqual(site.said, []);
  const unheard = await browser.ask(CHAT, [goto("/next"), { action: "type", text: "x" }]);
  assert.match(unheard.text, /type "x": ok nothing on the page had the keyboard/);
});

test("find reads to the end of a paragraph, and eval says how much it has left out", async () => {
  const { text } = await browser.ask(CHAT, [
    goto("/form"),
    { action: "find", text: "the key lies" },
    { action: "find", text: "under the third" },
    { action: "eval", expression: "'x'.repeat(4100)" },
    { action: "wait", text: "Pay", ms: 100 },
  ]);
  assert.match(
    text,
    /^(?:.*2\. .* 1 match:\n.*It was a long day\. .*The key lies under the third stone\."\n)3\. .* 1 match:.*100 more characters/s,
  );
});

test("a later read tells what has changed, and a new size of the page keeps clicks in place", async () => {
  await browser.ask(CHAT, [goto("/next")], "outline");
  assert.match((await browser.ask(CHAT, [], "outline")).text, /Outline: no change since the last read\.$/);
  browser.show(CHAT, { width: 600, height: 400 });
  const resized = await browser.ask(CHAT, [
    { action: "viewport", width: 1200, height: 500 },
    { action: "click", selector: "button", name: "Tell" },
    { action: "eval", expression: "innerWidth" },
  ]);
  assert.match(resized.text, /1200 by 500, shown at 50% to fit the tab.*= 1200.*- alert: Saved/s);
  await hears("told");
  const { image = "" } = await browser.ask(CHAT, [], "screenshot");
  // A JPEG names its height and width after this mark.
  const picture = Buffer.from(image, "base64");
  const frame = picture.indexOf(Buffer.from([0xff, 0xc0]));
  assert.deepEqual([picture.readUInt16BE(frame + 7), picture.readUInt16BE(frame + 5)], [1200, 500]);
  await browser.ask(CHAT, [{ action: "viewport", reset: true }]);
});

test("a page keeps nothing that it has replaced, whatever the agent has used there", async () => {
  const press = { action: "press", selector: "button", key: "Enter" };
  await browser.ask("views", [goto("/views"), press, press, press]);
  const tools = await browser.tab("views").view.openDevTools();
  await tools.send("HeapProfiler.collectGarbage");
  tools.close();
  const expression = "views.map((view) => view.deref() !== undefined).join()";
  const { text } = await browser.ask("views", [{ action: "eval", expression }]);
  assert.match(text, /= false,false,false,true$/m);
});

test("a step that fails says why, and the rest is not run", async () => {
  const read = await browser.ask(CHAT, [goto("/next")], "full");
  const away = refIn(read.text, "Away");
  const cases: [object, RegExp][] = [
    [{ action: "goto", url: "/etc/passwd" }, /Choose a local HTML page/],
    [{ action: "goto", url: "localhost:9" }, /the page did not load: net::ERR_\w+/],
    [goto("/next"), /^$/],
    [{ action: "click", ref: away }, /element e\d+ is no longer on the page/],
    [{ action: "click", ref: "12" }, /"12" is not an element ref/],
    [{ action: "click", ref: "f9e1" }, /the frame of f9e1 is gone/],
    [{ action: "click", selector: "button" }, /"button" matches 3 visible elements; add a name/],
    [{ action: "click", selector: "a[" }, /"a\[" is not a CSS selector the page accepts/],
    [{ action: "click", selector: "button", name: "Off" }, /e\d+ is disabled/],
    [{ action: "select", selector: "h1", value: "x" }, /e\d+: not a dropdown/],
    [{ action: "wait", text: "next", ms: 10 }, /"next" did not appear within 0 s; the page has "Next page"/],
    [
      { action: "wait", text: "Größe gewählt", ms: 10 },
      /did not appear within 0 s; the page has "Größe wählen"/,
    ],
    [{ action: "eval", expression: "no.where" }, /ReferenceError: no is not defined/],
    [{ action: "viewport", width: 150 }, /viewport needs a width and height between 200 and 3840/],
    [{ action: "upload", selector: "h1", paths: ["x.txt"] }, /"x.txt" is not an absolute path/],
    [{ action: "upload", selector: "h1", paths: ["/"] }, /no file at \//],
    [{ action: "press", key: "Hyper+a" }, /"Hyper" is not a modifier/],
    [
      { action: "click", selector: "button", name: "Ask" },
      /the page asks "Sure\?"; only the user can answer/,
    ],
  ];
  for (const [step, why] of cases) {
    const { text, ok } = await browser.ask(CHAT, [step, { action: "wait" }]);
    if (why.source === "^$") assert.equal(ok, true, text);
    else assert.match(text, new RegExp(`FAILED: .*${why.source}.*\\nSteps 2 to 2 were not run`));
  }
  // The question is closed with the page that asked it.
  assert.equal((await browser.ask(CHAT, [goto("/next")])).ok, true);
});

test("an agent that presses a download hears that it is blocked", async () => {
  const { text } = await browser.ask(CHAT, [goto("/export"), { action: "click", selector: "a" }]);
  assert.match(text, /click "a": ok.*- request: orders\.csv was not saved: downloads are blocked/s);
});

test("a tab that the user has taken is read and not changed, until it is handed back", async () => {
  await browser.ask(CHAT, [goto("/next")]);
  const { driver, states } = browser.tab(CHAT);
  states.length = 0;
  driver.touched();
  const steps = [
    { action: "find", text: "next" },
    { action: "click", selector: "a", name: "Away" },
    { action: "wait" },
  ];
  const refused = await browser.ask(CHAT, steps, "outline");
  assert.match(
    refused.text,
    /find "next": ok.*\n2\. click "a" named "Away": REFUSED\..*\nSteps 3 to 3 were not run\..*heading "Next page".*taken over/s,
  );
  browser.engine.handBack(CHAT);
  assert.equal((await browser.ask(CHAT, steps)).ok, true);
  assert.deepEqual(states, ["idle taken", "busy taken", "idle taken", "idle", "busy", "idle"]);
});

test("a tab that its chat no longer uses is taken over by itself", async () => {
  await browser.ask("two", [goto("/next")]);
  const { driver, states } = browser.tab("two");
  browser.engine.release("two");
  await browser.ask("two", [goto("/next")]);
  assert.equal(driver.control("take-over"), true);
  assert.equal(states.at(-1), "idle taken");
  assert.equal((await browser.ask("two", [{ action: "reload" }])).ok, true);
});

test("a tab is busy until the last of several requests is answered", async () => {
  await browser.ask(CHAT, [goto("/next")]);
  const { states } = browser.tab(CHAT);
  states.length = 0;
  await Promise.all([500, 10].map((ms) => browser.ask(CHAT, [{ action: "wait", ms }])));
  assert.deepEqual(states, ["busy", "busy", "busy", "idle"]);
});

test("Stop ends a request before its next step", async () => {
  await browser.ask(CHAT, [goto("/next")]);
  const running = browser.ask(CHAT, [
    { action: "wait", ms: 300 },
    { action: "click", selector: "a", name: "Away" },
  ]);
  browser.engine.stop(CHAT);
  assert.deepEqual((await running).text, "1. wait 300 ms: ok\nThe user stopped this chat.");
  assert.match((await browser.ask(CHAT, [{ action: "wait" }])).text, /at \S+\/next$/);
});

test("a chat without a tab is told how to get one, and a closed tab is opened anew", async () => {
  const start = 'No page is open for this chat. Start with {"action":"goto","url":"..."}.';
  assert.deepEqual(await browser.ask("new", []).then(({ ok, text }) => [ok, text]), [false, start]);
  assert.match((await browser.ask("new", [{ action: "reload" }])).text, /no page is open for this chat yet/);
  await browser.ask("new", [goto("/next")]);
  browser.tab("new").isOpen = false;
  assert.match((await browser.ask("new", [goto("/next")])).text, /opened a new tab/);
});

test("a page of the computer shows an agent no other file, in a frame or under a page's name", async (t) => {
  const folder = scratchFolder(t);
  const at = (name: string) => join(folder, name);
  writeFileSync(at("key.txt"), "made-up key");
  writeFileSync(at("part.html"), "<p>A part of it</p>");
  writeFileSync(at("docs.html"), `<iframe src="key.txt"></iframe><iframe src="part.html"></iframe>`);
  symlinkSync("key.txt", at("link.html"));
  const shownAt = async (name: string) => {
    const step = { action: "goto", url: pathToFileURL(at(name)).href };
    return (await browser.ask("files", [step], "full")).text;
  };
  const seen = await until(async () => {
    const text = await shownAt("docs.html");
    return text.includes("A part of it") && text;
  });
  assert.doesNotMatch(seen + (await shownAt("link.html")), /made-up key/);
});
