import assert from "node:assert/strict";
import test from "node:test";
import { chatCategory, classify } from "./agent-chat-category.ts";

test("a first message decides the kind by whole words, and a fix wins a tie", () => {
  const cases: [string | undefined, string][] = [
    [undefined, "build"],
    ["Add a CSV export to the report", "build"],
    ["The prefixed guides look fine", "build"],
    ["Rename the errorHandler", "build"],
    ["TypeError in the parser", "fix"],
    ["Sync isn’t working", "fix"],
    ["It does not work, it won't work: new icons and fonts", "fix"],
    ["The save button crashes the app", "fix"],
    ["Fix the layout of the icons", "design"],
    ["A re-styled mock-up that is not working", "design"],
    ["Dark  mode", "build"],
    [`${" ".repeat(2000)}bug`, "build"],
    [`${" ".repeat(1997)}fixture`, "fix"],
  ];
  for (const [text, kind] of cases) assert.equal(classify(text), kind, text?.trim());
});

test("a chat's kind is its mode's, else the saved one, else its title's", () => {
  const cases: [Parameters<typeof chatCategory>[0], string][] = [
    [null, "build"],
    [{ mode: "Planner ", category: "fix" }, "plan"],
    [{ mode: "research" }, "plan"],
    [{ mode: "build", category: "fix", title: "New icons" }, "fix"],
    [{ category: " Design" }, "design"],
    [{ category: "plan", title: "Broken build on CI" }, "fix"],
    [{ category: "robot", title: "New chat" }, "build"],
  ];
  for (const [chat, kind] of cases) assert.equal(chatCategory(chat), kind, JSON.stringify(chat));
});
