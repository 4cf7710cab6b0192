import assert from "node:assert/strict";
import { test } from "node:test";
import { newComputer } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, newChat, visitAgents } from "./visitor.ts";

const OPEN_TAB = ".agent-tab.active .agent-tab-label";
const FOCUSED_PANE = ".is-split .is-focused .agent-pane-title";

test("the keys of a real keyboard move between tabs and panes, and a restart brings all of them back", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const computer = await newComputer(t, { env: display.env });
  t.after(display.close);
  const open = await computer.open();
  const visitor = await visitAgents(open);
  const key = (keys: string) => display.xdotool("key", keys);
  await makeProject(open, visitor, "shop");
  await key("ctrl+t");
  await visitor.readsAll(OPEN_TAB, ["Untitled"]);
  await key("ctrl+w");
  await visitor.readsAll("[data-chat-id], .agent-tab", []);

  const chatIds = [];
  for (const name of ["One", "Two", "Three"]) {
    chatIds.push(await newChat(visitor));
    await visitor.page.run("document.querySelector('.agent-tab.active > button').focus()");
    await key("shift+F10");
    await visitor.sees("[role=menu]:focus");
    await key("Return");
    await visitor.sees(".agent-row-rename:focus");
    await visitor.fill(name);
    await visitor.readsAll(OPEN_TAB, [name]);
  }

  const { x, y, width, height } = (await display.windows())[0]!;
  await display.xdotool("mousemove", x + Math.round(width / 2), y + Math.round(height / 2));
  const steps: [string[], string][] = [
    [["key", "ctrl+1"], "One"],
    [["key", "ctrl+9"], "Three"],
    [["click", "8"], "Two"],
    [["click", "9"], "Three"],
    [["key", "ctrl+grave"], "Two"],
    [["key", "ctrl+shift+grave"], "One"],
    [["key", "ctrl+w"], "Two"],
    [["key", "ctrl+shift+t"], "One"],
    [["key", "ctrl+f"], "One fork"],
  ];
  for (const [input, opened] of steps) {
    await display.xdotool(...input);
    await until(
      async () => (await visitor.texts(OPEN_TAB))[0] === opened,
      `${input.join(" ")} to open ${opened}`,
    );
  }

  await display.xdotool("keydown", "ctrl", "key", "grave");
  await visitor.sees(".agent-switcher");
  await display.picture("switcher-on-display");
  await display.xdotool("key", "Escape", "keyup", "ctrl");
  await visitor.readsAll(".agent-switcher", []);

  await visitor.page.run(`document.querySelector('[data-chat-id="${chatIds[2]}"]').focus()`);
  await key("shift+F10");
  await visitor.reads("[role=menu]", "Open in split view");
  await key("Return");
  await visitor.readsAll(FOCUSED_PANE, ["Three"]);
  await visitor.readsAll("[role=menu]", []);
  await key("ctrl+backslash");
  await visitor.sees(".agent-pane-hidden");
  for (const [step, title] of [
    ["ctrl+alt+Left", "One fork"],
    ["F6", "Three"],
    ["shift+F6", "One fork"],
  ] as const) {
    await key(step);
    await visitor.readsAll(FOCUSED_PANE, [title]);
  }
  await visitor.page.run("document.activeElement.blur()");
  await key("ctrl+l");
  await visitor.sees("#agentComposerInput:focus");
  await key("ctrl+u");
  await answerDialog(open.app.desktop, "Attach files", [import.meta.filename]);
  await visitor.reads("#agentAttachments", "tabs.test.ts");
  await visitor.sees("#agentComposerInput:focus");
  await display.xdotool("type", "half a thought");
  const draft = "document.getElementById('agentComposerInput').value";
  await until(async () => (await visitor.page.run(draft)) === "half a thought", "the draft");
  await display.picture("split-on-display");
  await open.quit();

  const again = await visitAgents(await computer.open());
  await again.readsAll(".agent-tab-label", ["One", "One fork", "Two", "Three"]);
  await again.readsAll(".is-split .agent-pane-title", ["One fork", "Three"]);
  await again.sees(`.agent-pane-hidden ${CONVERSATION}`);
  assert.equal(await again.page.run(draft), "half a thought");
});
