import assert from "node:assert/strict";
import { realpathSync } from "node:fs";
import { test } from "node:test";
import { formatTokens } from "../../src/common/rules/chats/format-tokens.ts";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { makeProject, newChat, openChatId, savedChat, visitAgents } from "./visitor.ts";

test("Home shows an agent at work, then what it cost and what its login has left, and leads back to its chat", async (t) => {
  const open = await openApp(t);
  const { stage } = open.computer;
  const turns = [[{ until: "go" }, { say: "Done." }]];
  stage.play({ claude: { turns, usageReport: "Current session: 81% used · resets 8pm" } });
  const visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "shop");
  const chatId = await newChat(visitor);
  await visitor.type("round the totals\n");
  await visitor.sees(".agent-working");

  await visitor.use(".rail [data-view=today]");
  await visitor.reads(".home-row[data-state=working]", "shop");
  stage.release("go");
  await visitor.reads(".home-row[data-state=unread]", "Finished · new answer");
  await visitor.reads(".home-card", "1 chat · 1 project");
  const { usage } = savedChat(folder, chatId).messages.find((row) => row.kind === "meta")!;
  await visitor.reads(".home-shares", `shop${formatTokens(usage!.input + usage!.output)} · 1 turn`);
  await visitor.reads(".home-window.is-warning", "81%Resets 20:00");
  await savePicture(visitor.page, "home");

  await visitor.use(".home-row[data-state=unread]");
  await visitor.sees("#agentComposerInput:focus");
  assert.equal(await openChatId(visitor), chatId);
  assert.ok((await open.app.usage.projects.list()).includes(realpathSync(folder)));
});
