import "./preview-window.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { AgentTabOwner, NativePageState } from "../../../common/contract/records/preview.ts";
import type { ViewInput, ViewOutput } from "../../../common/contract/records/web-view.ts";
import { startPreviewWindow } from "./preview-window.ts";

const commands: unknown[] = [];
/** The address of the file for each path that a test types. */
const files = new Map<string, string>();
const inputs: ViewInput[] = [];
let watched: unknown = null;
let tell = (_: NativePageState) => {};
let tellOwner = (_: AgentTabOwner) => {};
let hear = (_: { id: string; output: ViewOutput }) => {};
let hasToolbar = true;
const output = (told: ViewOutput) => hear({ id: "tab", output: told });
const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;

Object.assign(window, {
  zpPreviewWindow: {
    hello: async () => ({
      ok: true,
      hasToolbar,
      state: { id: "tab", url: "http://a.test/" },
      agent: null,
    }),
    command: async (asked: unknown) => ({ ok: commands.push(asked) > 0 }),
    onState: (listener: typeof tell) => (tell = listener),
    openFile: async (typed: string) =>
      files.has(typed) ? { ok: true, url: files.get(typed) } : { ok: false, error: "" },
    agentControl: async (asked: unknown) => ({ ok: commands.push(asked) > 0 }),
    onAgent: (listener: typeof tellOwner) => (tellOwner = listener),
    onNotice() {},
    onFocusAddress() {},
  },
  zpWebView: {
    async watch(shown: unknown) {
      watched = shown;
      return { zoom: 2, pictures: "/none?" };
    },
    input: (_: string, input: ViewInput) => inputs.push(input),
    onOutput: (listener: typeof hear) => (hear = listener),
  },
});

async function openWindow({ isSignIn = false } = {}): Promise<void> {
  hasToolbar = !isSignIn;
  inputs.length = 0;
  watched = null;
  await startPreviewWindow(document.body);
  await until(() => watched !== null);
}

test("what is being typed outlasts the page's news, and Escape gives the page's address back", async () => {
  await openWindow();
  const field = find<HTMLInputElement>("header input");
  field.focus();
  await person.type("b.te");
  tell({ id: "tab", url: "http://a.test/next" });
  assert.equal(field.value, "b.te");
  await person.press("Escape");
  assert.deepEqual([field.value, commands], ["http://a.test/next", []]);
  await assertAccessible("a tab's window");
});

test("a typed path opens its file, in the window or in the panel", async () => {
  await openWindow();
  const field = find<HTMLInputElement>("header input");
  field.focus();
  await person.type("docs/none.md\n");
  await until(() => find(".note").textContent === "No file at docs/none.md");
  await person.press("Control+L");
  for (const [typed, url, sent] of [
    ["docs/plan.md", "", []],
    ["page.html", "file:///shop/page.html", [{ action: "navigate", url: "file:///shop/page.html" }]],
  ] as const) {
    commands.length = 0;
    files.set(typed, url);
    field.focus();
    await person.type(`${typed}\n`);
    await until(() => document.activeElement !== field);
    assert.deepEqual([commands, find(".note").textContent], [sent, ""]);
  }
  commands.length = 0;
});

test("a failure stands in the page's place until a new load starts", async () => {
  await openWindow();
  tell({ id: "tab", loading: false, error: "ERR_CONNECTION_REFUSED" });
  await until(() => watched === null);
  await assertAccessible("a failed load");
  await person.click(find("[role=alert] button"));
  assert.deepEqual(commands, [{ action: "reload" }]);
  tell({ id: "tab", url: "", loading: true });
  await until(() => watched !== null);
  assert.deepEqual(
    [find("[role=alert]").hidden, find<HTMLInputElement>("header input").value],
    [true, "http://a.test/"],
  );
});

test("the strip over an agent's page takes it over and hands it back", async () => {
  await openWindow();
  commands.length = 0;
  const strip = find(".agent-strip");
  assert.equal(strip.hidden, true);
  const owner = { agent: "Codex", chatTitle: "fix-login", chat: "c", busy: true, takenOver: false };
  for (const takenOver of [false, true]) {
    tellOwner({ ...owner, takenOver });
    await picture(`preview-window-agent-${takenOver ? "taken" : "busy"}`);
    await person.click(find(".agent-strip button"));
  }
  assert.deepEqual(commands, [{ action: "take-over" }, { action: "hand-back" }]);
  await assertAccessible("a window with an agent's page");
});

test("a click reaches the page in its own pixels, whatever the app's zoom", async () => {
  await openWindow();
  const surface = find(".web-view__surface");
  await person.click(surface);
  const pressed = () => inputs.find((input) => input.type === "mousedown");
  await until(pressed);
  const down = pressed();
  assert.ok(down && "x" in down && Math.abs(down.x - surface.offsetWidth) <= 2);
});

test("Escape leads out of a page's full screen wherever the keyboard is, and its note comes back at the upper edge", async () => {
  await openWindow();
  find("header input").focus();
  output({ kind: "full-screen", site: "a.test" });
  await person.press("Escape");
  await until(() => inputs.some((input) => input.type === "keydown" && input.key === "Escape"));
  const note = find(".web-view__note");
  for (const fading of note.getAnimations()) fading.finish();
  assert.equal(note.checkVisibility({ opacityProperty: true }), false);
  await person.move({ x: 200, y: 2 });
  await until(() => note.checkVisibility({ opacityProperty: true }));
  output({ kind: "full-screen", site: null });
});

test("a sign-in window names its page's site, whole and also in full screen", async () => {
  await openWindow({ isSignIn: true });
  const host = `accounts.${"tamsel-".repeat(8)}.${"sign-in-".repeat(7)}b.test:81`;
  tell({ id: "tab", url: `http://${host}/tamsel` });
  const site = find(".site");
  assert.deepEqual([site.textContent, site.scrollWidth], [host, site.clientWidth]);
  await picture("preview-window-sign-in");
  await assertAccessible("a sign-in window");
  output({ kind: "full-screen", site: host });
  const edge = site.getBoundingClientRect().bottom;
  assert.equal(find(".is-full-screen").getBoundingClientRect().top, edge);
  output({ kind: "full-screen", site: null });
});

test("a list of suggestions leaves the keyboard to the page, but for the keys that choose from it", async () => {
  await openWindow();
  find(".web-view__keys").focus();
  const suggestions = ["Lisbon", "London"].map((value) => ({ value, label: value }));
  const rect = { x: 0, y: 0, width: 200, height: 40 };
  output({ kind: "picker", picker: { kind: "suggestions", rect, suggestions } });
  await picture("preview-window-suggestions");
  await assertAccessible("a list of suggestions");
  inputs.length = 0;
  await person.type("l");
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await person.press(key);
  const downs = inputs.flatMap((input) => (input.type === "keydown" ? input.key : []));
  assert.deepEqual(
    [downs, inputs.find(({ type }) => type === "pick")],
    [["l"], { type: "pick", value: "London" }],
  );
  assert.equal(find(".web-view__list"), null);
});

test("a page's question takes the keyboard only from that page", async () => {
  await openWindow();
  const dialog = { type: "prompt", message: "Name?", defaultText: "Ada", url: "https://a.test/" } as const;
  output({ kind: "dialog", dialog });
  await picture("preview-window-question");
  await assertAccessible("a page's question");
  await person.type("Grace\n");
  assert.deepEqual(
    inputs.filter(({ type }) => type === "answer"),
    [{ type: "answer", accept: true, text: "Grace" }],
  );
  output({ kind: "dialog", dialog: null });

  const field = find("header input");
  field.focus();
  output({ kind: "menu", menu: { x: 0, y: 0, editable: false, hasSelection: false, link: "" } });
  output({ kind: "dialog", dialog });
  assert.ok(document.activeElement === field);
});
