import assert from "node:assert/strict";
import { test } from "node:test";
import { modelParameters, modelSelection } from "./cursor-models.ts";
import { interactionReply } from "./cursor-requests.ts";

test("a model's id as a base and its parameters", () => {
  const offer = (id: string, ...values: string[]) => ({ id, options: values.map((value) => ({ value })) });
  const options = [
    offer("model", "low"),
    offer("reasoning", "low", "high", "xhigh", "max"),
    offer("context", "1m", "max"),
    offer("fast", "true", "false"),
  ];
  const read = (model: string) => {
    const { base, variant } = modelSelection(model, ["default", "gpt-5", "gpt-5-mini"]);
    return [base, ...[...modelParameters(variant, options)].map((pair) => pair.join("="))].join(" ");
  };
  for (const [model, expected] of [
    ["auto", "default"],
    ["gpt-5-mini-low", "gpt-5-mini reasoning=low"],
    ["gpt-5-extra-high-fast", "gpt-5 reasoning=xhigh fast=true"],
    ["gpt-5[context=1m,,fast=true,fast=false]", "gpt-5 context=1m fast=false"],
  ] as const)
    assert.equal(read(model), expected);
  for (const [model, refusal] of [
    ["gpt-55", /offer model "gpt-55"\. Choose/],
    ["gpt-5-max", /model variant "-max"/],
    ["gpt-5-low-high", /model variant "-low-high"/],
    ["gpt-5[fast=true=1]", /model parameter "fast=true=1"/],
    ["gpt-5[fast]", /model parameter "fast"/],
  ] as const)
    assert.throws(() => read(model), refusal);
});

test("an answer reaches Cursor only when every question has a valid one", () => {
  const options = [{ id: "a" }, { id: "b" }];
  const questions = [
    { id: "one", options },
    { id: "many", options, allowMultiple: true },
  ];
  const replyTo = (answer: string) =>
    interactionReply({ method: "cursor/ask_question", params: { questions } }, "allow", answer).outcome;
  const choosing = (one: string[], many: string[]) => [
    { questionId: "one", selectedOptionIds: one },
    { questionId: "many", selectedOptionIds: many },
  ];
  assert.deepEqual(
    replyTo(JSON.stringify(choosing(["a", "a", "z"], ["b", "a"]))).answers,
    choosing(["a"], ["b", "a"]),
  );
  for (const answer of [choosing(["a", "b"], ["a"]), choosing(["a"], ["z"]), "words"])
    assert.equal(replyTo(JSON.stringify(answer)).outcome, "skipped");
  assert.deepEqual(interactionReply({ method: "cursor/create_plan" }, "deny", "Too big").outcome, {
    outcome: "rejected",
    reason: "Too big",
  });
});
