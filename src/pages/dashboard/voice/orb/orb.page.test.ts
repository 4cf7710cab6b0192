import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { openAgentsView } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { h } from "../../../design/elements.ts";
import { openComposer, send, startTurn } from "../../agents/composer/composer.fixture.ts";
import { closePane } from "../../agents/model/chats/pane-focus.ts";
import { openInSplit } from "../../agents/model/chats/split.ts";
import { paneForChat } from "../../agents/model/panes.ts";
import { previewColumn } from "../../agents/model/preview/column.ts";
import { openTabs } from "../../agents/tabs/tabs.fixture.ts";
import { quietFlags } from "../talk/flags.ts";
import { createOrb, type OrbState } from "./orb.ts";
import { type OrbArea, positionAt, restingPosition, spotOf } from "./orb-place.ts";

const area: OrbArea = {
  width: 600,
  height: 500,
  top: 40,
  preview: null,
  composers: [],
  tools: [],
  scrollBars: [],
};
const preview = { left: 600, width: 400 };

test("the orb rests at the bottom right, above a message box, and keeps its place over a closed preview", () => {
  const place = ({ x, y, side, edge }: ReturnType<typeof spotOf>) => [x, y, side, edge];
  assert.deepEqual(place(spotOf(restingPosition(area), area)), [552, 452, "right", "bottom"]);
  const wide = { ...area, composers: [{ x: 20, y: 400, width: 560, height: 90 }] };
  assert.deepEqual(place(spotOf(restingPosition(wide), wide)), [552, 352, "right", "bottom"]);
  const narrow = { ...area, composers: [{ x: 100, y: 400, width: 400, height: 90 }] };
  assert.equal(restingPosition(narrow).fy, 1);
  const tools = [{ x: 560, y: 50, width: 28, height: 130 }];
  const tall = { ...area, composers: [{ x: 20, y: 200, width: 560, height: 290 }], tools };
  assert.deepEqual(place(spotOf(restingPosition(tall), tall)), [512, 152, "right", "top"]);
  assert.deepEqual(place(spotOf(restingPosition({ ...wide, tools }), wide)), [552, 352, "right", "bottom"]);
  const scrollBars = [{ x: 590, y: 40, width: 10, height: 360 }];
  assert.deepEqual(place(spotOf(restingPosition({ ...wide, scrollBars }), wide)).slice(0, 2), [542, 352]);

  const withPreview = { ...area, preview };
  const dragged = positionAt({ x: 608, y: 48 }, withPreview);
  assert.deepEqual(dragged, { fx: 0, fy: 0, place: "preview" });
  assert.deepEqual(place(spotOf(dragged, withPreview)), [608, 48, "left", "top"]);
  assert.deepEqual(place(spotOf(dragged, area)), [552, 48, "right", "top"]);
});

test("a card of Wren's leaves the message box beside the ball free", async () => {
  await person.resize(1440, 800);
  const { orb, state } = await openOrb(() => openComposer());
  for (const phase of ["key", "error"] as const) {
    state.phase = phase;
    orb.draw("Wren lost its connection. Try again to reconnect.");
    const [card, box] = [".agent-voice-pill", "#agentComposer"].map((part) =>
      document.querySelector(part)!.getBoundingClientRect(),
    );
    assert.ok(card!.height > 0 && card!.bottom <= box!.top, `${phase}: ${card!.bottom} under ${box!.top}`);
    await picture(`wren-card-${phase}`);
  }
  await person.resize(1000, 700);
});

test("a press starts a talk, and one that moves the orb doesn't", async () => {
  const { ball, done, state, orb } = await openOrb();
  assert.equal(ball.dataset.tip, "Click to talk to Wren");
  await person.click(ball);
  assert.deepEqual(done, ["toggle"]);

  const before = ball.getBoundingClientRect();
  await person.drag(ball, { x: 400, y: 300 });
  const after = ball.getBoundingClientRect();
  assert.ok(Math.abs(after.x + 20 - 400) < 3 && Math.abs(after.y + 20 - 300) < 3, JSON.stringify(after));
  assert.notEqual(before.x, after.x);
  assert.deepEqual(done, ["toggle"]);

  await person.click(ball, { button: "right" });
  await until(() => document.querySelector(".t-menu"));
  assert.equal(document.querySelector(".t-menu")!.textContent, "Talk to Wren");
  await person.press("Escape");

  state.phase = "live";
  state.flags.offer = { chatId: "billing", name: "Billing", until: Date.now() + 9000 };
  orb.draw();
  await until(() => !document.querySelector(".t-menu"));
  await person.click(ball, { button: "right" });
  await until(() => document.querySelector(".t-menu"));
  const items = [...document.querySelectorAll(".t-menu__item")].map((item) => item.textContent);
  assert.deepEqual(items, ["Open Billing", "Mute the microphone", "Stop Wren"]);
  await person.press("Escape");
});

test("the orb can be laid over a preview, and is seen and pressed there, also when the preview covers the chat", async () => {
  await person.resize(1440, 700);
  const { ball, done } = await openOrb();
  const column = await previewColumn();
  column.openCustom({ id: "demo", label: "Demo", render: () => h("p", {}, "A page") });
  const side = document.getElementById("agentRightCol")!;
  await until(() => side.checkVisibility() && !side.getAnimations().length);
  const { x, width } = side.getBoundingClientRect();
  await person.drag(ball, { x: x + width / 2, y: 300 });
  const isOnTop = () => {
    const box = ball.getBoundingClientRect();
    return ball.contains(document.elementFromPoint(box.x + 20, box.y + 20));
  };
  assert.ok(ball.getBoundingClientRect().x > x && x > 700, "beside the chat");
  assert.ok(isOnTop());
  await picture("wren-over-preview");
  // For a moment after a drag, clicks are ignored.
  while (done.length === 0) await person.click(ball);
  await person.resize(720, 700);
  await until(isOnTop);
  await picture("wren-over-preview-720");
  await person.resize(1000, 700);
});

test("over an expanded preview the orb lies at the right edge, not in the middle of the page", async () => {
  await person.resize(1440, 700);
  const { ball } = await openOrb();
  (await previewColumn()).openCustom({ id: "demo", label: "Demo", render: () => h("p", {}, "A page") });
  const gap = () => window.innerWidth - ball.getBoundingClientRect().right;
  await until(() => gap() > 400, "the orb in the chat");
  await person.click(document.querySelector("#agentPreviewPane .agent-column-room")!, { count: 2 });
  await until(() => gap() < 40, "the orb at the window's right edge");
  await picture("wren-over-expanded-preview");
  await person.press("Escape");
  await until(() => gap() > 400, "the orb in the chat again");
  await person.resize(1000, 700);
});

test("the orb follows the message boxes when a pane of the split view closes", async () => {
  await person.resize(900, 800);
  const { ball } = await openOrb(() => openTabs("ab"));
  const below = () => window.innerHeight - ball.getBoundingClientRect().bottom;
  const alone = below();
  await openInSplit("b");
  await until(() => below() > alone + 200, "the orb above the upper message box");
  closePane(paneForChat("b")!);
  await until(() => below() === alone, "the orb back in its place");
  await person.resize(1000, 700);
});

test("where panes stand above each other and scroll, the orb leaves each its close button", async () => {
  await person.resize(700, 700);
  const { ball } = await openOrb(() => openTabs("abc"));
  for (const id of ["b", "c"]) await openInSplit(id);
  const panes = document.getElementById("agentSplit")!;
  const isFree = () => {
    const orb = ball.getBoundingClientRect();
    const boxes = [...panes.querySelectorAll(".agent-pane-close, .agent-composer")];
    return boxes.every((element) => {
      const box = element.getBoundingClientRect();
      return box.bottom <= orb.top || box.top >= orb.bottom || box.right <= orb.left;
    });
  };
  for (const top of [0, 140, 280, panes.scrollHeight]) {
    panes.scrollTop = top;
    await until(isFree, `the orb beside what it would cover, scrolled to ${top}`);
  }
  await picture("wren-over-scrolled-panes");
  await person.resize(1000, 700);
});

test("the orb makes room for a message box that a line under it lifts, and for the line over it", async () => {
  await person.resize(700, 700);
  const { ball } = await openOrb(() => openTabs("a"));
  const gap = () =>
    document.getElementById("agentComposer")!.getBoundingClientRect().top -
    ball.getBoundingClientRect().bottom;
  await until(() => gap() === 8);
  document.getElementById("agentNotices")!.append(h("div", { style: "height: 60px" }));
  assert.ok(gap() < 0);
  await until(() => gap() === 8, "the orb above the message box");
  const line = document.getElementById("agentAccessLine")!;
  line.hidden = false;
  await until(
    () => ball.getBoundingClientRect().bottom <= line.getBoundingClientRect().top,
    "the orb above Change",
  );
  await person.resize(1000, 700);
});

test("in a low window the orb rests beside the chat's tools, and leaves a waiting message its buttons", async () => {
  await person.resize(683, 384);
  const { ball } = await openOrb(async () => {
    await openComposer({ coderChoiceId: "kimi:one" });
    await startTurn();
    await send("then the tests");
  });
  const boxOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect();
  await until(() => ball.getBoundingClientRect().right < boxOf(".agent-chat-tools")!.left);
  await until(
    () => (boxOf(".agent-queued__action:last-child")?.right ?? Infinity) < ball.getBoundingClientRect().left,
    "the bin beside the orb",
  );
  await picture("wren-beside-queue");
  await person.resize(1000, 700);
});

test("in a low window the orb leaves an answer its buttons, however long the line before them is", async () => {
  await person.resize(683, 384);
  const { ball } = await openOrb(() => openTabs("a"));
  const footer = document.querySelector(".agent-turn-footer")!;
  footer.querySelector(".agent-msg-meta")!.textContent = "High effort · ".repeat(20);
  const end = () => footer.lastElementChild!.getBoundingClientRect().right;
  await until(() => end() > 0 && end() < ball.getBoundingClientRect().left, "Fork beside the orb");
  await picture("wren-beside-answer");
  await person.resize(1000, 700);
});

test("the key form takes only what looks like a key, and says why another is refused", async () => {
  const { done, state, orb } = await openOrb();
  state.phase = "key";
  orb.draw("Add your OpenAI key to talk to your agents. Audio and chat text go to OpenAI.");
  const field = document.querySelector<HTMLInputElement>("#agentVoiceKey")!;
  const save = document.querySelector<HTMLButtonElement>("#agentVoiceKeySave")!;
  assert.equal(document.activeElement, field);
  await person.type("sk-too-short");
  assert.ok(save.disabled);
  await person.type("-and-now-long-enough");
  assert.ok(!save.disabled);
  await assertAccessible("the key form");
  await picture("wren-key");
  await person.click(save);
  await until(() => field.ariaInvalid === "true");
  assert.equal(document.getElementById("agentVoiceText")!.textContent, "No such key.");
  await person.press("Escape");
  assert.deepEqual(done, ["save", "stop"]);
});

test("the orb shows what Wren does", async () => {
  const { state, orb, ball } = await openOrb();
  Object.assign(state, { phase: "live", chatName: "Login" });
  for (const activity of ["speaking", "listening", "responding", "muted"] as const) {
    state.flags = { ...quietFlags(), [activity]: true };
    orb.draw();
    await picture(`wren-${activity}`);
  }
  assert.equal(ball.ariaLabel, "Wren: Microphone off · in Login");
  state.phase = "error";
  orb.draw("Wren lost its connection. Try again to reconnect.");
  await assertAccessible("an error of Wren's");
  await picture("wren-error");
});

async function openOrb(openView: () => Promise<unknown> = openAgentsView) {
  await openView();
  document.getElementById("agentVoiceOrb")?.remove();
  const done: string[] = [];
  const state: OrbState = { phase: "off", flags: quietFlags(), agentName: "Marin", chatName: "" };
  const note = (what: string) => () => void done.push(what);
  const orb = createOrb(document.getElementById("agentWorkspace")!, () => state, {
    toggle: note("toggle"),
    start: note("start"),
    stop: note("stop"),
    mute: note("mute"),
    acceptOffer: note("accept"),
    saveKey: async () => {
      done.push("save");
      return "No such key.";
    },
  });
  orb.allow(true);
  return { done, state, orb, ball: document.getElementById("agentVoiceBall")! };
}
