import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { becomes, drawn, openComposer, queue, queueButton, send, startTurn } from "./composer.fixture.ts";

const ANSWER = { ok: true, route: "answer", text: "In the cart.", model: "Haiku", error: "" } as const;

test("a question is answered beside the turn, and an answer that could not be saved says so", async () => {
  await openComposer();
  await startTurn();
  bridge.answer("chatSideAsk", () => ANSWER);
  await send("where?");
  await until(() => document.body.textContent.includes("That answer could not be saved"));
  assert.equal(
    drawn(".agent-side").textContent,
    "where?In the cart.Answered while the agent worked  ·  Haiku",
  );
  assert.deepEqual([queue(), bridge.calls("chatJoin")], [[], []]);
});

test("a question that is declined goes to the agent, and one that was removed gets no answer", async () => {
  await openComposer();
  await startTurn();
  bridge.answer("chatSideAsk", ({ text }) => (text === "why?" ? ANSWER : Promise.reject(new Error("gone"))));
  await send("where?");
  await until(() => bridge.calls("chatJoin").length === 1);
  // Work goes to the agent at once, also when it begins like a question.
  await send("do the other page too");
  await until(() => bridge.calls("chatJoin").length === 2);
  assert.equal(bridge.calls("chatSideAsk").length, 1);
  await person.click(queueButton(1, "remove"));

  const release = bridge.hold("chatSideAsk");
  await send("why?");
  await becomes(() => queue()[1], "why?: Checking if this can be answered now");
  await person.click(queueButton(1, "remove"));
  release();
  await becomes(queue, ["where?: Waits until the agent finishes"]);
  assert.deepEqual([bridge.calls("chatSideCancel").length, bridge.calls("chatSideSave")], [1, []]);
});

test("a question that is declined after Stop isn't added to a later turn", async () => {
  await openComposer();
  await startTurn();
  bridge.answer("chatSideAsk", () => Promise.reject(new Error("gone")));
  const release = bridge.hold("chatSideAsk");
  await send("why?");
  await person.click(drawn("#agentStopBtn"));
  await until(() => !bridge.turns.has("a"));
  bridge.begin("a");
  release();
  await becomes(queue, ["why?: Not sent yet"]);
  assert.deepEqual(bridge.calls("chatJoin"), []);
});
