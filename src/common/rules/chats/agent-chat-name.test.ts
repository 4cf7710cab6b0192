import assert from "node:assert/strict";
import test from "node:test";
import { shownName } from "./agent-chat-name.ts";

test("an untitled chat shows the telling words of its first message", () => {
  const cases = [
    ["Hey, could you add dark mode to notes.txt?", "add dark mode"],
    ["open «Safari» notes.txt?", "open Safari notes.txt"],
    ["I’m stuck on the build", "stuck build"],
    ["Explain how tide tables are made", "tide tables made"],
    ["Please run the build as a job", "run build job"],
    ["Can you help me?", "Can you help"],
    ["修复 登录", "修复 登录"],
    ["प्रिया की मदद!", "प्रिया की मदद"],
    ["?! --", "untitled"],
    ["New chat", "untitled"],
  ];
  for (const [title, shown] of cases) assert.equal(shownName({ agentName: " untitled ", title }), shown);
});

test("the agent's own name wins, and a chat from before names shows its title", () => {
  assert.equal(shownName({ agentName: "Login fix", title: "Please look at this" }), "Login fix");
  assert.equal(shownName({ title: "The release notes for May" }), "The release notes for May");
  assert.equal(shownName({}), "New chat");
  assert.equal(shownName(null), "New chat");
});
