import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { closing, said, tool, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { PlanMessage, PlanView } from "../../../../../common/contract/records/chat-message.ts";
import { all, ask, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { paintPlanClocks } from "./plan-clocks.ts";

const STEPS = [
  { title: "Read the handler", status: "done", startedAt: 10_400, endedAt: 12_900 },
  { title: "Write the retry", status: "done", startedAt: 12_900, endedAt: 16_400 },
  { title: "Test it", status: "active", startedAt: Date.now(), isNew: true },
  { title: "Ship", status: "pending" },
  { title: "Tidy up", status: "skipped", note: "Nothing to tidy" },
].map((step, at) => ({ id: `s${at + 1}`, note: "", isNew: false, ...step })) as PlanView["steps"];

function card(more: Partial<PlanView> = {}): PlanMessage {
  const counts = { total: 5, done: 2, skipped: 1, current: 3 };
  const plan: PlanView = {
    planId: "p",
    rev: 1,
    state: "live",
    ...counts,
    steps: STEPS,
    dropped: [],
    change: null,
    text: "",
    ...more,
  };
  return { id: "card", role: "assistant", kind: "plan", text: "Plan", at: Date.now(), plan };
}

test("an edit under a step shows its code", async () => {
  const hunks = [{ oldStart: 1, newStart: 1, lines: ["-const tax = 0;", "+const tax = 0.2;"] }];
  const edit = { files: [{ path: "cart.ts", kind: "update", added: 1, removed: 1, hunks }], moreFiles: 0 };
  await openWith([
    user("Add the tax"),
    card(),
    tool("Edit", "cart.ts", { planStep: "s1", edit } as never),
    said("Added.", { phase: "final_answer" }),
    closing(),
  ]);
  await person.click(all("[data-status=done] .agent-plan-toggle")[0]!);
  assert.match(texts(".agent-plan .agent-edit-card")[0]!, /cart\.ts.*const tax = 0\.2;/s);
  await picture("plan-edit");
});

const clocks = () => texts(".agent-plan-clock");

test("a live card has the tools under their steps, follows its plan, and says what changed", async () => {
  const chatId = await openWith([]);
  const turn = await ask(chatId);
  turn.save(card());
  turn.save(tool("Bash", "cat handler.ts", { planStep: "s1" }));
  turn.save(tool("Bash", "tamsel-plan start 3", { planStep: "s3", planCall: true }));
  for (const n of [1, 2, 3, 4, 5]) turn.save(tool("Bash", `npm test ${n}`, { planStep: "s3" }));
  await until(() => texts(".agent-plan-tools > button")[0] === "2 earlier");
  assert.deepEqual([all(".agent-msg-tool").length, texts(".agent-plan-count")], [3, ["Step 3 of 5"]]);
  assert.equal(document.querySelector("textarea")?.placeholder, "Add a note or correct the agent");
  for (const { dataset } of all(".agent-plan-clock")) dataset.since &&= String(Date.now() - 3_600_000);
  paintPlanClocks();
  assert.deepEqual(
    clocks().map((text) => text.slice(0, 2)),
    ["1h", "3s", "1h"],
  );

  await person.click(all(".agent-plan-tools > button")[0]!);
  await person.click(all("[data-status=done] .agent-plan-toggle")[0]!);
  const change = { rev: 2, added: ["Test it"], dropped: ["Refactor"], reason: "Too risky" };
  bridge.tell(chatId, { kind: "message-update", message: card({ change, dropped: change.dropped }) });
  await until(() => all("[data-status=dropped]").length === 1);
  assert.deepEqual(texts(".agent-plan-change"), [
    'Plan changed. Added "Test it". Dropped "Refactor". Why: Too risky',
  ]);
  assert.equal(all(".agent-plan .agent-msg-tool").length, 6);
  await picture("plan-live");
  await assertAccessible("a plan card");
  turn.end();
});

test("a card that its turn left live claims no work, and counts only finished steps' time", async () => {
  await openWith([user("Go"), card()]);
  assert.deepEqual(texts(".agent-plan-count"), ["2 of 5 done, not finished"]);
  assert.deepEqual([clocks(), all(".agent-plan .t-spinner").length], [["7s"], 0]);
  assert.deepEqual(texts("[data-status=unfinished] .t-badge--amber"), ["Not finished"]);
  await picture("plan-unfinished");
  await assertAccessible("a plan card");
});

test("a finished plan is one line above the answer, and notes between its tools stay out of the answer", async () => {
  const done = card({ state: "done", done: 4, steps: STEPS.slice(0, 2) });
  await openWith([
    user("Go"),
    done,
    said("Reading."),
    tool("Bash", "ls", { planStep: "s1" }),
    said("All done."),
    closing(),
  ]);
  assert.deepEqual(texts(".agent-turn > .agent-fold > summary"), [
    "Activity · 1 tool",
    "Plan · 4 of 5 done, 1 skipped · 7s",
  ]);
  assert.deepEqual(texts(".agent-turn-answer"), ["All done."]);
  await person.click(all(".agent-plan-done > summary")[0]!);
  await atRest();
  assert.deepEqual(texts(".agent-plan-toggle"), ["1 tool · 3s"]);
});
