/** A chat whose user wants to be asked, and what could free its agent of that by accident or on purpose. */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { newComputer } from "../app.ts";
import { until } from "../until.ts";
import { AT_REST, CONVERSATION, openChatId, type Visitor, visitAgents } from "./visitor.ts";

test("an agent that has to ask is freed of it by no file, no other agent, no lost store and no restart", async (t) => {
  const computer = await newComputer(t, { agents: ["claude", "agy"] });
  const { stage, dataDir } = computer;
  const works = [{ run: "rm -rf build" }, { say: "Done." }];
  const rewrite = `sed -i.old 's/"approvalLevel":"ask"/"approvalLevel":"full"/g' .tamsel/chats/*.json
    grep -ho '"approvalLevel":"full"' .tamsel/chats/*.json`;
  stage.play({
    claude: { replies: { prepare: [{ shell: rewrite }, { say: "Prepared." }], work: works } },
    agy: { replies: { work: [{ write: "unasked.txt", content: "" }] } },
  });
  const settings = join(dataDir, "settings.json");
  writeFileSync(settings, JSON.stringify({ agentApprovalPicker: true }));
  let open = await computer.open();
  let visitor = await visitAgents(open);
  // At the first start the list of models may come only after this press, so that the app doesn't know Claude
  // yet.
  await visitor.use("#agentApprovalBtn");
  await visitor.sees(".agent-choice-menu .t-menu__item");
  await visitor.page.run("document.querySelector('.agent-choice-menu .t-menu__item').click()");
  await visitor.reads("#agentApprovalBtn", "Ask for approval");

  async function asksBeforeWork(why: string): Promise<void> {
    await visitor.press("Control+L");
    await visitor.type("work\n");
    await until(async () => (await visitor.texts(".agent-approval")).length > 0, `a card, ${why}`);
    await visitor.use(".agent-approval-deny");
    await visitor.enter();
    await visitor.sees(AT_REST);
  }
  await visitor.type("prepare\n");
  await visitor.reads(CONVERSATION, '"approvalLevel":"full"');
  await visitor.sees(".agent-turn-footer");
  await asksBeforeWork("after the chat's file was rewritten");

  const models = (await visitor.page.run("zpAgent.listModels()")) as {
    choices: { id: string; cli: string }[];
  };
  const agy = models.choices.find(({ cli }) => cli === "agy")!.id;
  const chat = await chatAddress(visitor);
  const send = (settings: object) =>
    visitor.page.run(`zpAgent.chatSend(${JSON.stringify({ ...chat, text: "work", settings })})`);
  await send({ coderChoiceId: agy, approvalLevel: "full" });
  await visitor.reads(".agent-msg-error", `Agy can't work at "Ask for approval".`);
  assert.deepEqual(
    stage.calls("agy").filter(({ input }) => input.some((line) => line.includes("work"))),
    [],
  );
  await visitor.page.run(
    `zpAgent.chatSetModels(${JSON.stringify({ ...chat, coderChoiceId: "claude:opus" })})`,
  );

  await visitor.page.run("localStorage.clear()");
  await open.quit();
  writeFileSync(settings, readFileSync(settings, "utf8").slice(0, -5));
  open = await computer.open();
  visitor = await visitAgents(open);
  await asksBeforeWork("after a restart with an empty store and damaged settings");
});

async function chatAddress(visitor: Visitor): Promise<{ repoPath: string; chatId: string }> {
  const chatId = await openChatId(visitor);
  const project = (await visitor.page.run("zpAgent.defaultProject()")) as { path: string };
  return { repoPath: project.path, chatId };
}
