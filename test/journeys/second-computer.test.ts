import assert from "node:assert/strict";
import { renameSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { choicesFence } from "../../src/common/rules/answers/agent-choices.ts";
import { type Computer, newComputer } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { AT_REST, CONVERSATION, makeProject, QUESTIONS, visitAgents } from "./visitor.ts";

const asks = `Which?\n\n${choicesFence([{ title: "Paint it red", detail: "" }])}`;
const EDIT = '[aria-label="Edit and send again"]';
const NEEDS_WRITING = [EDIT, '[aria-label="Repeat this message on a schedule"]', "button.agent-choice"];

test("a project that is taken to its user's second computer goes on there as on the first, and comes back", async (t) => {
  const computers = [
    await newComputer(t, { agents: ["codex"] }),
    await newComputer(t, { agents: ["codex"] }),
  ];
  const [first, second] = computers as [Computer, Computer];
  first.stage.play({ codex: { turns: [[{ say: asks }], [{ say: "Done." }]] } });
  second.stage.play({ codex: { turns: [[{ say: "Done." }], [{ say: "Done." }]] } });

  async function use(computer: Computer) {
    const open = await computer.open();
    const visitor = await visitAgents(open);
    const say = async (text: string) => {
      await visitor.press("Control+L");
      await visitor.type(`${text}\n`);
      await visitor.reads(QUESTIONS, text);
      await visitor.sees(AT_REST);
    };
    const counts = async () =>
      Promise.all(NEEDS_WRITING.map(async (selector) => (await visitor.texts(selector)).length));
    const model = () => visitor.page.run("document.querySelector('#agentModelBtn').ariaLabel");
    return { ...visitor, open, visitor, say, counts, model };
  }

  const here = await use(first);
  const folder = await makeProject(here.open, here.visitor, "shop");
  await here.say("paint the door");
  await here.say("and the wall");
  const chatId = String(
    await here.page.run("document.querySelector('[data-chat-id][aria-current]').dataset.chatId"),
  );
  const model = await here.model();
  assert.deepEqual(await here.counts(), [2, 2, 1]);
  await here.open.quit();

  const taken = join(second.home, "code", "shop");
  // On the other computer the project lies elsewhere, and this folder isn't there.
  renameSync(folder, taken);
  const there = await use(second);
  await makeProject(there.open, there.visitor, "shop");
  await there.use(`[data-chat-id="${chatId}"]`);
  await there.readsAll(QUESTIONS, ["paint the door", "and the wall"]);
  await there.reads(CONVERSATION, "was not written on this computer");
  await savePicture(there.page, "second-computer-before");
  assert.deepEqual([await there.counts(), await there.model()], [[0, 0, 0], model]);
  await there.say("now the roof");
  assert.deepEqual([await there.counts(), await there.model()], [[3, 3, 1], model]);
  await savePicture(there.page, "second-computer-after");
  await there.use("button.agent-choice");
  await there.reads(QUESTIONS, "Paint it red");
  await there.sees(AT_REST);
  await there.open.quit();

  renameSync(taken, folder);
  const back = await use(first);
  await back.readsAll(QUESTIONS, ["paint the door", "and the wall", "now the roof", "Paint it red"]);
  assert.deepEqual([await back.counts(), await back.model()], [[4, 4, 1], model]);
  await back.open.quit();
});
