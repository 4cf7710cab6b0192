import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person } from "../../../../../test/pages/harness.ts";
import { timedTest } from "../../../design/page.fixture.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { box, openComposer } from "./composer.fixture.ts";

timedTest("the first keys of a draft start the agent once, and only when that is of use", async (pass) => {
  const byCode = async () => {
    box().value = "put here";
    box().dispatchEvent(new Event("input"));
  };
  const cases: [what: string, model: string, steps: () => Promise<unknown>, starts: number][] = [
    ["typed", "claude:opus", () => person.type("ten letters"), 1],
    ["deleted again", "claude:opus", () => person.type("x").then(() => person.press("Backspace")), 0],
    ["left for another chat", "claude:opus", () => person.type("x").then(() => openChat("b")), 0],
    ["put there by code", "claude:opus", byCode, 0],
    ["for an agent that keeps no process", "kimi:one", () => person.type("x"), 0],
  ];
  for (const [what, coderChoiceId, steps, starts] of cases) {
    await openComposer({ coderChoiceId });
    await steps();
    await pass(400);
    assert.equal(bridge.calls("chatPrewarm").length, starts, what);
  }
});
