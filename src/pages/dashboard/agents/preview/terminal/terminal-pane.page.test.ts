import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { chatRecord } from "../../../../../../test/pages/agents/records.ts";
import { bridge, type Scene, setTheme, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { AgentTerminal } from "../../../../../common/contract/records/terminals.ts";
import { announce } from "../../model/view-events.ts";
import {
  click,
  control,
  goTo,
  isSeen,
  openPages,
  openShop,
  part,
  press,
  SHOP,
  settled,
  strip,
} from "../column.fixture.ts";
import { SHELLS_KEY } from "../column-state.ts";
import { restoreShells } from "./shells.ts";

const TERMINAL = "Open a terminal in the project";
const tabs = () => strip("agentShellTabs");
const screenText = () =>
  document.querySelector(".agent-shell-screen:not([hidden]) .xterm-rows")?.textContent.trim();
const typed = () =>
  bridge
    .calls("writeShell")
    .map(([, data]) => data)
    .join("");
const height = () => part("agentShellPane").offsetHeight;

async function openWithShells(width?: number, scene?: Scene): Promise<void> {
  await openShop(scene, width);
  let made = 0;
  bridge.answer("createShell", ({ cwd = "" }) => ({
    ok: true,
    shell: { id: `s${++made}`, cwd, status: "running", startedAt: 0 },
  }));
  bridge.answer("attachShell", () => ({
    ok: true,
    status: "running",
    cols: 80,
    rows: 24,
    chunks: [
      { seq: 1, data: "one " },
      { seq: 2, data: "two " },
    ],
  }));
}

async function openTerminal(): Promise<void> {
  await click(TERMINAL);
  await until(() => isSeen("agentShellPane"));
  await settled();
}

test("what a paste hides can't end it, so the shell waits for Enter", async () => {
  await openWithShells();
  await openTerminal();
  bridge.push("onShellData", { id: "s1", seq: 3, data: "\x1b[?2004h" });
  await settled();
  const data = new DataTransfer();
  data.setData("text/plain", "npm\tinstall\x1b[201~\rrm -rf ~\x9b201~\n");
  const field = document.querySelector(".agent-shell-screen textarea")!;
  field.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true, composed: true }),
  );
  await until(() => typed().includes("npm"));
  assert.equal(typed(), "\x1b[200~npm\tinstall[201~\rrm -rf ~201~\r\x1b[201~");
});

test("letters beside an emoji stand where the program puts them", async () => {
  await openWithShells();
  await openTerminal();
  // The program counts two columns for the box, so the fourth is that of the "a".
  bridge.push("onShellData", { id: "s1", seq: 3, data: "\r\n📦 ab\x1b[4GX" });
  await until(() => screenText()?.includes("X"));
  assert.match(screenText()!, /📦 Xb/);
});

test("a picture in the prompt is looked for in the fonts that people install for it", async () => {
  await openWithShells();
  await openTerminal();
  // The browser loads this one only when a text needs it.
  const font = new FontFace("MesloLGS NF", "url(data:font/woff2;base64,AAAA)", { unicodeRange: "U+E0A0" });
  document.fonts.add(font);
  bridge.push("onShellData", { id: "s1", seq: 3, data: "shop on main" });
  await until(() => screenText()?.includes("main"));
  assert.equal(font.status, "unloaded");
  bridge.push("onShellData", { id: "s1", seq: 4, data: " \ue0a0" });
  await until(() => font.status !== "unloaded");
});

test("an address that a program prints opens in the preview, plain or behind other words", async () => {
  await openWithShells();
  await openTerminal();
  const link = "\x1b]8;;http://localhost:4000/docs\x1b\\the docs\x1b]8;;\x1b\\";
  bridge.push("onShellData", { id: "s1", seq: 3, data: `\r\nhttp://localhost:3000/ ${link}` });
  await until(() => screenText()?.includes("docs"));
  const opened = () => bridge.calls("previewShowNative").map(([tab]) => tab.kind === "browser" && tab.url);
  const placeOf = (words: string) =>
    [...document.querySelectorAll(".agent-shell-screen:not([hidden]) .xterm-rows span")]
      .find((piece) => piece.textContent.includes(words))!
      .getBoundingClientRect();
  for (const [words, address] of [
    ["3000", "http://localhost:3000/"],
    ["docs", "http://localhost:4000/docs"],
  ] as const) {
    // The row is drawn anew under the pointer.
    const { x, y, width, height } = placeOf(words);
    const link = { x: x + width / 2, y: y + height / 2 };
    await person.move(link);
    await until(() => document.querySelector(".xterm-cursor-pointer"));
    await person.click(link);
    await until(() => opened().includes(address));
    await settled();
  }
});

test("an added line and a passed test stand out from plain text", async () => {
  await openWithShells();
  await openTerminal();
  const diff = [
    "\x1b[1mdiff --git a/tides.js b/tides.js\x1b[m",
    "\x1b[36m@@ -1,3 +1,3 @@\x1b[m",
    " const slack = 6.2;",
    "\x1b[31m-return high;\x1b[m",
    "\x1b[32m+return high - slack;\x1b[m",
    "\x1b[32m✔ the prediction\x1b[0m (3 ms)",
  ];
  bridge.push("onShellData", { id: "s1", seq: 3, data: `\r\n${diff.join("\r\n")}` });
  await until(() => screenText()?.includes("(3 ms)"));
  await picture("terminal-diff");
  const colourOf = (words: string) => {
    const piece = [...document.querySelectorAll(".agent-shell-screen:not([hidden]) .xterm-rows span")].find(
      ({ textContent }) => textContent.includes(words),
    )!;
    return getComputedStyle(piece).color.match(/\d+/g)!.map(Number);
  };
  const [plain, added] = [colourOf("const"), colourOf("+return")];
  const apart = plain.reduce((sum, part, at) => sum + Math.abs(part - added[at]!), 0);
  assert.ok(apart > 100, `${plain} and ${added}`);
});

test("output that overtakes the replay waits for it, and every chunk is drawn once", async () => {
  await openWithShells();
  const replay = bridge.hold("attachShell");
  await openTerminal();
  bridge.push("onShellData", { id: "s1", seq: 2, data: "two " });
  bridge.push("onShellData", { id: "s1", seq: 3, data: "three" });
  replay();
  await until(() => screenText()?.includes("three"));
  assert.equal(screenText(), "one two three");
  assert.deepEqual(bridge.calls("terminalDrawn").at(-1), ["s1", 3]);
});

test("a replay that comes while the pane is still out of sight leaves the view at its end", async () => {
  await openWithShells();
  const data = Array.from({ length: 100 }, (_, at) => `line ${at + 1}\r\n`).join("");
  bridge.answer("attachShell", () => ({
    ok: true,
    status: "running",
    cols: 80,
    rows: 10,
    chunks: [{ seq: 1, data }],
  }));
  const replay = bridge.hold("attachShell");
  await openTerminal();
  part("agentShellPane").style.translate = "200vw";
  await settled();
  replay();
  await settled();
  part("agentShellPane").style.translate = "";
  await until(() => screenText()?.includes("line 100"));
});

test("keys are the shell's, Escape too, but for those that add and close a terminal", async () => {
  await openWithShells();
  await openPages("a");
  await openTerminal();
  await person.type("ls\n");
  for (const keys of [
    "Escape",
    "Control+L",
    "Control+W",
    "Control+T",
    "Control+T",
    "Control+Shift+T",
    "Control+Shift+W",
    "Control+T",
  ])
    await press(keys);
  assert.deepEqual([typed(), tabs(), strip()], ["ls\r\x1b\f\x17", "shell 1 shell 2 [shell 4]", "[a]"]);
  await picture("preview-and-terminal");
  await assertAccessible("the preview over the terminal");

  await click("shell 1");
  await press("Control+Shift+W");
  assert.equal(tabs(), "[shell 2] shell 4");
  await press("Control+Shift+W");
  await press("Control+Shift+W");
  assert.deepEqual(
    [isSeen("agentShellPane"), bridge.calls("closeShell").flat()],
    [false, ["s3", "s1", "s2", "s4"]],
  );
});

test("what is typed while a shell starts goes to that shell, and nowhere when it can't start", async () => {
  await openWithShells();
  let started = bridge.hold("createShell");
  await click(TERMINAL);
  await person.type("ls -a\n");
  started();
  await until(() => screenText());
  started = bridge.hold("createShell");
  await press("Control+T");
  await person.type("pwd");
  started();
  await until(() => tabs() === "shell 1 [shell 2]");

  bridge.answer("createShell", () => ({ ok: false, error: "" }));
  started = bridge.hold("createShell");
  await press("Control+T");
  await person.type("rm *\n");
  started();
  await until(toastText);
  await settled();
  await click("shell 1");
  assert.deepEqual(bridge.calls("writeShell"), [
    ["s1", "ls -a\r"],
    ["s2", "pwd"],
  ]);
  assert.equal((part("agentComposerInput") as HTMLTextAreaElement).value, "");
});

const CART: AgentTerminal = {
  id: "t1",
  spaceId: SHOP.id,
  cwd: `${SHOP.path}/.worktrees/cart`,
  title: "Cart",
  status: "running",
  startedAt: 0,
  repoPath: SHOP.path,
  worktreePath: `${SHOP.path}/.worktrees/cart`,
  branchSlug: "cart",
  agentName: "Cart",
  coderChoiceId: "claude:claude-fable-5-1",
  reviewerChoiceId: "",
  usageBar: "",
  usage: null,
  agentStatus: "",
  agentWorking: false,
  review: null,
  notes: [],
};

/** Starts an agent's terminal from outside, since no control of the view does. */
async function startAgent(): Promise<void> {
  bridge.answer("listTerminals", () => ({ ok: true, terminals: [CART] }));
  bridge.answer("attachTerminal", () => ({
    ok: true,
    terminal: CART,
    cols: 80,
    rows: 24,
    chunks: [{ seq: 1, data: "Claude " }],
  }));
  bridge.push("onFocusSession", { id: CART.id });
  await until(() => screenText()?.includes("Claude"));
  await settled();
}

test("an agent that is started in a terminal comes on screen, stands in every place, and is asked about before it ends", async () => {
  await openWithShells();
  await openTerminal();
  await startAgent();
  bridge.push("onTerminalData", { id: CART.id, seq: 2, data: "Code" });
  await until(() => screenText() === "Claude Code");
  await person.type("Hi\n");
  assert.deepEqual([tabs(), bridge.calls("writeTerminal").flat().join("")], ["shell 1 [Cart]", "t1Ht1it1\r"]);

  await goTo("blog");
  await openTerminal();
  await click("Cart");
  bridge.push("onState", { id: CART.id, status: "busy", working: true });
  await until(() => part("agentShellTabs").querySelector('[data-state="busy"]'));
  await picture("agent-in-terminal");
  assert.deepEqual(bridge.calls("setVisibleSession").flat(), [CART.id, "", CART.id]);
  await click("Close Cart");
  assert.deepEqual([tabs(), bridge.calls("closeTerminal")], ["[Cart] shell 1", []]);
  await person.press("Enter");
  await until(() => tabs() === "[shell 1]");
  assert.deepEqual([bridge.calls("closeTerminal"), bridge.calls("closeShell")], [[[CART.id]], []]);
});

test("a shell is green on black in every theme, and an agent's terminal goes with the theme to its very edge", async () => {
  await openWithShells();
  await openTerminal();
  const screen = () => document.querySelector<HTMLElement>(".agent-shell-screen:not([hidden])")!;
  const colours = () => {
    const rows = screen().querySelector(".xterm-rows");
    return rows && [getComputedStyle(rows).color, getComputedStyle(screen()).backgroundColor].join();
  };
  setTheme("light");
  await picture("shell-light");
  assert.equal(colours(), "rgb(201, 245, 182),rgb(0, 0, 0)");

  await startAgent();
  bridge.push("onTerminalData", { id: CART.id, seq: 2, data: "\x1b[38;2;240;240;200m# pale\x1b[m" });
  await until(() => screenText()?.includes("pale"));
  assert.equal(colours(), "rgb(35, 32, 27),rgb(255, 255, 255)");
  await picture("agent-terminal-light");
  const pale = [...screen().querySelectorAll("span")].find(({ textContent }) =>
    textContent.includes("pale"),
  )!;
  const channels = getComputedStyle(pale).color.match(/\d+/g)!.map(Number);
  assert.ok(Math.max(...channels) < 130, `What was meant for a dark ground can be read: ${channels}`);
  assert.equal(screen().offsetHeight, screen().parentElement!.offsetHeight);
  setTheme("green");
  await until(() => colours() === "rgb(113, 233, 73),rgb(0, 0, 0)");
});

test("an agent's project comes on screen with it, and news of its review is told only beside its terminal", async () => {
  await openWithShells();
  await goTo("blog");
  await startAgent();
  assert.equal(part("agentCrumbProject").textContent, "shop");
  const told = "Review stopped with 1 open issue. Over to you.";
  const tell = () =>
    bridge.push("onReview", {
      id: CART.id,
      event: "review-done",
      action: "ESCALATE_TO_USER",
      findings: 1,
      isSent: false,
    });
  await click("New terminal");
  tell();
  await until(() => control("Cart").dataset.tip?.endsWith(told));
  assert.notEqual(toastText(), told);
  await click("Cart");
  tell();
  await until(() => toastText() === told);
});

test("a path that an agent prints opens from its own folder, also where the width has broken it", async () => {
  await openWithShells();
  bridge.answer("resolvePath", ({ path }) => ({ ok: true, path: `${CART.cwd}/${path}`, isDirectory: false }));
  await startAgent();
  const path = `${"long/".repeat(20)}cart.ts`;
  bridge.push("onTerminalData", { id: CART.id, seq: 2, data: `\r\nWrote ${path}` });
  await until(() => screenText()?.includes("cart.ts"));
  const rows = [...document.querySelectorAll(".agent-shell-screen:not([hidden]) .xterm-rows > div")];
  const { x, y } = rows.find(({ textContent }) => textContent.includes("cart.ts"))!.getBoundingClientRect();
  await person.move({ x: x + 20, y: y + 5 });
  await until(() => document.querySelector(".xterm-cursor-pointer"));
  await person.click({ x: x + 20, y: y + 5 });
  await until(() => strip() === "[cart.ts]");
  assert.deepEqual(bridge.calls("resolvePath")[0], [{ id: CART.id, path }]);
});

test("each place has its own shells, open as it left them, until it is deleted", async () => {
  await openWithShells();
  await openTerminal();
  await goTo("blog");
  assert.ok(!isSeen("agentRightCol") && !control(TERMINAL).matches(".is-open"));
  await openTerminal();
  await click("Close terminal");
  await goTo("shop");
  assert.deepEqual([tabs(), document.activeElement], ["[shell 1]", part("agentComposerInput")]);
  await goTo("blog");
  await openTerminal();
  assert.deepEqual([bridge.calls("createShell").length, bridge.calls("closeShell")], [2, []]);

  announce({ kind: "places-deleted", holds: (key) => key === SHOP.id });
  await settled();
  assert.deepEqual([tabs(), bridge.calls("closeShell")], ["[shell 1]", [["s1"]]]);
});

test("no two shells of a place have one title, whichever were closed or lost their own", async () => {
  const chat = { ...chatRecord({ id: "shop", cwd: `${SHOP.path}/tree` }), repoPath: SHOP.path };
  await openWithShells(1440, { chats: [chat] });
  await openTerminal();
  await click("New terminal");
  await click("New terminal");
  await click("Close tree");
  await click("New terminal");
  await click("New terminal");
  assert.equal(tabs(), "tree 2 tree 3 tree [tree 4]");

  // The next page finds two shells, and of one its title.
  await openWithShells();
  const place = { activeId: "s2", titlesGiven: 1, open: false };
  const row = { id: "s2", title: "shell 1", worktree: "", placeKey: SHOP.id, place };
  localStorage.setItem(SHELLS_KEY, JSON.stringify([row]));
  const running = { cwd: SHOP.path, status: "running", startedAt: 0 } as const;
  restoreShells(["s1", "s2"].map((id) => ({ id, ...running })));
  await openTerminal();
  assert.equal(tabs(), "[shell 1] shell 2");
});

test("a shell that has ended keeps its tab but is not the one that opens, and one that can't start says why", async () => {
  await openWithShells();
  await openTerminal();
  bridge.push("onShellExit", { id: "s1", status: "ended" });
  await click(TERMINAL);
  await openTerminal();
  assert.equal(tabs(), "shell 1 [shell 2]");
  bridge.answer("createShell", () => ({ ok: false, error: "" }));
  await click("New terminal");
  assert.deepEqual([toastText(), tabs()], ["Could not start a terminal.", "shell 1 [shell 2]"]);
});

test("the button hides the terminal and brings it back, and whoever wrote elsewhere writes on", async () => {
  await openWithShells();
  await openTerminal();
  await person.type("one\n");
  await click(TERMINAL);
  await person.type("to the agent");
  const { value } = part<HTMLTextAreaElement>("agentComposerInput");
  assert.deepEqual([isSeen("agentShellPane"), value], [false, "to the agent"]);

  await openTerminal();
  await person.type("two\n");
  assert.deepEqual([tabs(), typed()], ["[shell 1]", "one\rtwo\r"]);
  const box = part<HTMLTextAreaElement>("agentComposerInput");
  await person.click(box);
  await person.click(control(TERMINAL));
  await person.type(", and on");
  await until(() => !isSeen("agentShellPane"));
  assert.equal(box.value, "to the agent, and on");
});

test("under a preview the grip and the pane's head move the split, and the shell hears of it", async () => {
  await openWithShells();
  delete document.documentElement.dataset.motion;
  await openTerminal();
  await click("New terminal");
  await openPages("a");
  assert.equal(height(), 260);
  const rows = bridge.calls("resizeShell").at(-1)![2];
  await person.drag(part("agentShellDivider"), { x: 1200, y: 5 });
  await until(
    () => part("agentPreviewPane").offsetHeight === 120 && bridge.calls("resizeShell").at(-1)![2] > rows,
  );
  await person.drag(control("shell 1"), { x: control("shell 1").getBoundingClientRect().x + 30, y: 795 });
  await settled();
  assert.deepEqual([height(), tabs()], [120, "shell 1 [shell 2]"]);
  await click("Close preview");
  assert.equal(height(), part("agentRightCol").offsetHeight);
});

test("in a narrow view the button brings a terminal from behind the chat, and doesn't close it", async () => {
  await openWithShells(720);
  await openTerminal();
  await click("Show chat");
  assert.ok(isSeen("agentComposer"));
  await click(TERMINAL);
  await person.type("x");
  assert.deepEqual([tabs(), typed()], ["[shell 1]", "x"]);
});
