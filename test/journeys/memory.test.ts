/** What one agent records, and what the user writes down, reaches the next chat. */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, newChat, savedChat, visitAgents } from "./visitor.ts";

test("an agent's lesson and the user's rule reach a new chat, whose context can be read and given a note", async (t) => {
  const open = await openApp(t);
  const { stage } = open.computer;
  const record = `tamsel-memory trap "The staging deploy needs the VPN" --proof "it timed out" && tamsel-memory search vpn`;
  stage.play({ claude: { turns: [[{ shell: record }], [{ say: "Noted." }]] } });
  const visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.type("remember this\n");
  await visitor.reads(CONVERSATION, "1 closest, by words");

  await visitor.use("#agentMemoryBtn");
  await visitor.use(".agent-memory-field[data-key=rules]");
  await visitor.type("Run a staging deploy only on Tuesdays");
  await visitor.use("#agentMemorySave");
  await visitor.reads("body", "Shared memory saved.");
  await visitor.use("#agentMemoryClose");

  const chatId = await newChat(visitor);
  await visitor.type("staging deploy\n");
  await visitor.reads(CONVERSATION, "Noted.");
  const sent = stage.calls("claude").flatMap(({ input }) => input);
  assert.match(
    sent.findLast((line) => line.includes("PICKED FOR")) ?? "",
    /(?=.*needs the VPN)(?=.*only on Tuesdays)/s,
  );

  await until(() => !open.app.turns.isAnswering(chatId));
  await visitor.type("/context\n");
  await visitor.reads(CONVERSATION, "Your messages");
  await until(() => savedChat(folder, chatId).messages.at(-1)?.kind === "context");

  await visitor.use("#agentContextMeter");
  await visitor.choose("See the summary");
  await visitor.reads(".agent-viewer-page", "No summary yet.");
  await visitor.use(".agent-viewer-tools > button");
  await visitor.sees(".agent-editor textarea:focus");
  await visitor.type("Always use the staging database");
  await savePicture(visitor.page, "context-note-editor");
  await visitor.use(".agent-editor-foot button:last-child");
  await visitor.reads(".agent-viewer-page", "Written by: you");
  await visitor.reads(".agent-viewer-tools > button", "Edit");
  await savePicture(visitor.page, "context-page");
  assert.equal(savedChat(folder, chatId).contextNote, "Always use the staging database");
});
