import assert from "node:assert/strict";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { savePicture } from "../page-runner.ts";
import { AT_REST, QUESTIONS, visitAgents } from "./visitor.ts";

test("a chat whose agent is out of usage goes on with another, which knows what was said and asks in a card", async (t) => {
  const app = await openApp(t, { agents: ["claude", "cursor-agent"] });
  const { stage } = app.computer;
  const questions = [{ id: "q", prompt: "Which shade?", options: [{ id: "navy", label: "Navy" }] }];
  stage.play({
    claude: { turns: [[{ say: "Blue it is." }], [{ refuse: "usage-limit" }]] },
    "cursor-agent": { turns: [[{ tool: "cursor/ask_question", input: { questions }, ask: true }]] },
  });
  const visitor = await visitAgents(app);
  await visitor.type("my colour is blue\n");
  await visitor.sees(".agent-turn-footer");
  await visitor.sees(AT_REST);
  await visitor.type("paint the door\n");
  await visitor.reads(".agent-holdup-ways", "Continue with Cursor");
  await savePicture(visitor.page, "limit-offer");

  await visitor.use(".agent-holdup-ways button:last-of-type");
  await visitor.reads(".agent-approval", "Which shade?");
  await savePicture(visitor.page, "cursor-question");
  await visitor.use(".agent-approval .t-choice");
  await visitor.use(".agent-approval .t-btn--primary");
  await visitor.reads(".agent-turn-answer", '"selectedOptionIds":["navy"]');
  await visitor.readsAll(QUESTIONS, ["my colour is blue", "paint the door"]);
  const heard = stage.calls("cursor-agent").flatMap(({ input }) => input);
  assert.match(heard.join("\n"), /my colour is blue.*Blue it is\..*paint the door/);
});
