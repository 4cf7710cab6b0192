import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { h } from "../../../../design/elements.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { NAV_WIDTH_KEY } from "../../sidebar/layout/dividers.ts";
import {
  click,
  control,
  goTo,
  isSeen,
  openPages,
  openShop,
  part,
  press,
  settled,
  strip,
} from "../column.fixture.ts";
import { PANEL_WIDTH_KEY } from "./sizes.ts";

const width = () => part("agentRightCol").offsetWidth;
const chatWidth = () => document.querySelector<HTMLElement>(".agent-middle")!.offsetWidth;

async function dragDividerTo(x: number): Promise<void> {
  await person.drag(part("agentPreviewDivider"), { x, y: 400 });
  await settled();
}

test("the width follows the divider and its keys within its limits, and is stored", async () => {
  await openShop({ stored: { [PANEL_WIDTH_KEY]: "5000" } });
  await openPages("a");
  assert.equal(chatWidth(), 360);
  await dragDividerTo(1430);
  assert.equal(width(), 360);
  part("agentPreviewDivider").focus();
  await press("ArrowLeft");
  assert.deepEqual([width(), localStorage.getItem(PANEL_WIDTH_KEY)], [384, "384"]);
  await dragDividerTo(10);
  assert.equal(chatWidth(), 360);
});

test("the widest sidebar leaves the chat its room when the preview opens beside it", async () => {
  await openShop({ stored: { [NAV_WIDTH_KEY]: "380" } }, 1110);
  const navWidth = () => document.querySelector<HTMLElement>(".agent-nav-pane")!.offsetWidth;
  assert.equal(navWidth(), 380);
  await openPages("a");
  assert.deepEqual([chatWidth(), width()], [360, 360]);
  await person.drag(part("agentNavResizer"), { x: 700, y: 400 });
  await settled();
  assert.deepEqual([chatWidth(), width()], [360, 360]);
  await click("Close preview");
});

test("an opener's share of the view holds only for a closed column, and until that closes", async () => {
  await openShop();
  const preview = await previewColumn();
  const node = h("p", {}, "Helper");
  const openHelper = async (openShare: number) => {
    preview.openCustom({ id: "helper", label: "Helper", render: () => node, openShare });
    await settled();
    return width();
  };
  const share = Math.round(part("agentWorkspace").offsetWidth * 0.3);
  assert.deepEqual([await openHelper(0.3), await openHelper(0.5)], [share, share]);
  await click("Close preview");
  assert.equal(await openHelper(0), 560);
  assert.ok(node.checkVisibility());
});

test("the chat has its new width from the first frame, and a column that is asked back turns where it is", async () => {
  await openShop();
  const whole = chatWidth();
  const [id] = await openPages("a");
  document.documentElement.dataset.motion = "slow";
  const box = part("agentRightCol");
  const resting = box.getBoundingClientRect().left;
  control("Close preview").click();
  await until(() => box.matches(".is-leaving"));
  assert.equal(chatWidth(), whole);
  const [exit] = box.getAnimations();
  exit!.pause();
  exit!.currentTime = 700;
  const reached = box.getBoundingClientRect().left;
  (await previewColumn()).selectTab(id!);
  await frame();
  delete document.documentElement.dataset.motion;
  assert.ok(reached > resting && Math.abs(box.getBoundingClientRect().left - reached) < 2);
  await settled();
  assert.deepEqual([box.getBoundingClientRect().left, strip()], [resting, "[a]"]);
});

test("expanded, the preview covers the chat and tells of a reply; Escape takes one step back at a time", async () => {
  await openShop();
  delete document.documentElement.dataset.motion;
  await openPages("a");
  const resting = chatWidth();
  await person.click(document.querySelector("#agentPreviewPane .agent-column-room")!, { count: 2 });
  await settled();
  assert.deepEqual([isSeen("agentComposer"), chatWidth(), width()], [false, resting, resting + 561]);
  bridge.begin("shop").end("Done again.");
  await settled();
  assert.equal(control("Show chat. The agent replied.").dataset.tip, "Show chat, new reply");
  await picture("preview-expanded");

  await press("Escape");
  assert.ok(isSeen("agentComposer") && !control("Expand preview").matches(".has-reply"));
  await press("Escape");
  assert.ok(!isSeen("agentRightCol"));
  assert.equal(document.activeElement, part("agentComposerInput"));
});

test("Escape in the composer of a working chat stops the agent and leaves the preview", async () => {
  await openShop();
  await openPages("a");
  const turn = bridge.begin("shop");
  await person.click(part("agentComposerInput"));
  await press("Escape");
  assert.deepEqual([bridge.calls("chatStop").length, strip()], [1, "[a]"]);

  // Pressed once more, since the agent has not stopped at once.
  let now = performance.now();
  Object.defineProperty(performance, "now", { value: () => now, configurable: true });
  try {
    turn.end();
    await press("Escape");
    assert.equal(strip(), "[a]");
    now += 1000;
    await press("Escape");
    assert.equal(strip(), "");
  } finally {
    Reflect.deleteProperty(performance, "now");
  }
});

test("a narrow view shows the chat or the column, and opening a chat always shows the chat", async () => {
  await openShop({}, 720);
  await openPages("a", "b");
  assert.ok(!isSeen("agentComposer"));
  await picture("preview-narrow");
  await assertAccessible("the column in a narrow view");
  await click("Show chat");
  assert.ok(isSeen("agentComposer") && !isSeen("agentRightCol"));
  await click("Show the preview");
  assert.equal(strip(), "a [b]");

  await goTo("blog");
  await goTo("shop");
  assert.equal(document.activeElement, part("agentComposerInput"));
  await person.resize(1440, 800);
  await until(() => strip() === "a [b]" && isSeen("agentComposer"));
});

test("a view that grows narrow leaves in front what the user is at", async () => {
  await openShop();
  await openPages("a");
  const resize = async (width: number, shown: string) => {
    await person.resize(width, 800);
    await until(() => ["agentComposer", "agentRightCol"].filter(isSeen).join(" ") === shown);
  };
  await goTo("blog");
  await goTo("shop");
  await resize(720, "agentComposer");
  await resize(1440, "agentComposer agentRightCol");
  for (const [field, shown] of [
    ["agentComposerInput", "agentComposer"],
    ["agentPreviewAddress", "agentRightCol"],
  ] as const) {
    await person.click(part(field));
    await resize(720, shown);
    assert.equal(document.activeElement, part(field));
    await resize(1440, "agentComposer agentRightCol");
  }
  await person.click(part("agentComposerInput"));
  const [id] = await openPages("b");
  await resize(720, "agentRightCol");
  await resize(1440, "agentComposer agentRightCol");

  // Of a page in its own window, the column has only a note.
  bridge.push("onPreviewWindow", { id, open: true });
  await settled();
  await resize(720, "agentComposer");
  bridge.push("onPreviewWindow", { id, open: false });
  await settled();
  assert.ok(!isSeen("agentComposer"));
  assert.ok(part("agentRightCol").contains(document.activeElement), "what is typed next is for the page");
  bridge.push("onPreviewWindow", { id, open: true });
  await settled();
  assert.ok(isSeen("agentComposer"));
});

test("the key for the message box also works while the preview covers the chat", async () => {
  await openShop({}, 720);
  (await previewColumn()).openCustom({ id: "note", label: "Note", render: () => h("p") });
  await settled();
  assert.ok(!isSeen("agentComposer"));
  await press("Control+L");
  assert.equal(document.activeElement, part("agentComposerInput"));
});

test("only the bare part of the top rows moves the window, and not before 3 pixels", async () => {
  await openShop();
  await openPages("a");
  const { x, y } = document.querySelector("#agentPreviewPane .agent-column-room")!.getBoundingClientRect();
  const from = { x: x + 20, y: y + 10 };
  await person.drag(from, { x: from.x + 2, y: from.y });
  await person.drag(part("agentPreviewAddress"), from);
  assert.deepEqual([bridge.calls("winDragStart").length, bridge.calls("winDragMove").length], [1, 0]);
  await person.drag(from, { x: from.x + 40, y: from.y });
  assert.equal(bridge.calls("winDragMove").at(-1)![0].x - bridge.calls("winDragStart").at(-1)![0].x, 40);
  assert.equal(bridge.calls("winDragEnd").length, 2);
});
