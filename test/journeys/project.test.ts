import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { CONVERSATION, makeProject, newChat, openChatId, type Visitor, visitAgents } from "./visitor.ts";

const row = (chatId: string) => `#agentNavList [data-chat-id="${chatId}"]`;

/** Waits for a chat's status as assistive technology reads it: the row's label names what its face shows. */
function statusIs({ page }: Visitor, chatId: string, status: RegExp) {
  const label = () => page.run(`document.querySelector('${row(chatId)}').ariaLabel`);
  return until(async () => status.test(String(await label())), `${chatId} is ${status}`);
}

test("three chats in a new project change their status live, and a reload and a restart find all as it was", async (t) => {
  let open = await openApp(t);
  const { computer } = open;
  computer.stage.play({
    claude: {
      replies: {
        "sum the cart": [{ until: "cart" }, { say: "The cart adds up." }],
        "rank the search": [{ until: "search" }, { fail: "The model gave up." }],
        "write the notes": [{ until: "notes" }, { say: "The notes are written." }],
      },
    },
  });
  let visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "shop");

  const chats: string[] = [];
  for (const words of ["sum the cart\nand the tax", "rank the search\n", "write the notes\nhalf a thought"]) {
    chats.push(await newChat(visitor));
    await visitor.type(words);
    await statusIs(visitor, chats.at(-1)!, /working/i);
  }
  const [cart, search, notes] = chats as [string, string, string];
  await visitor.reads(".agent-nav-pane", "Active (3)");
  await visitor.sees(".rail [data-view=agents].has-badge");

  computer.stage.release("cart");
  computer.stage.release("search");
  await statusIs(visitor, cart, /new reply|unread/i);
  await statusIs(visitor, search, /error|failed/i);

  visitor.page.reload();
  visitor = await visitAgents(open);
  await statusIs(visitor, notes, /working/i);
  computer.stage.release("notes");
  await visitor.reads(CONVERSATION, "The notes are written.");
  await visitor.readsAll(".rail .has-badge", []);
  await open.quit();

  open = await computer.open();
  visitor = await visitAgents(open);
  const box = () => visitor.page.run("document.getElementById('agentComposerInput').value");
  await visitor.reads(CONVERSATION, "The notes are written.");
  assert.deepEqual([await openChatId(visitor), await box()], [notes, "half a thought"]);
  await statusIs(visitor, cart, /new reply|unread/i);
  await visitor.use(row(cart));
  await visitor.reads(CONVERSATION, "The cart adds up.");
  assert.equal(await box(), "and the tax");

  const untracked = execFileSync("git", ["status", "--porcelain"], { cwd: folder, encoding: "utf8" });
  assert.equal(untracked, "", "the project has Git, and its chats don't show there");
});
