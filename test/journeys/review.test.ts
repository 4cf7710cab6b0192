import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { repository } from "../git.ts";
import { savePicture } from "../page-runner.ts";
import { makeProject, newChat, visitAgents } from "./visitor.ts";

const VERDICTS = ".agent-review h3";
const verdict = (status: string, issues: object[]) => [
  { think: "The sum starts at one, so every cart is a cent too dear." },
  { say: JSON.stringify({ status, summary: "The total.", issues }) },
];

test("one agent writes a fault, another's review finds it, the first mends it, and the second review approves", async (t) => {
  const open = await openApp(t, { agents: ["claude", "codex"] });
  const { computer } = open;
  const cart = join(repository(join(computer.home, "code", "shop")), "cart.ts");
  const fault = { severity: "CRITICAL", file: "cart.ts", line: 1, title: "The total is a cent too high" };
  computer.stage.play({
    claude: {
      turns: [
        [{ write: cart, content: "let total = 1;\n" }, { say: "Added." }],
        [{ edit: cart, old: "= 1", new: "= 0" }, { say: "Mended." }],
      ],
    },
    codex: {
      reviews: [[{ until: "seen" }, ...verdict("APPROVED", [fault])], verdict("APPROVED", [])],
    },
  });
  const visitor = await visitAgents(open);
  await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.use("#agentModelBtn");
  await visitor.use('.agent-model-menu__tabs [data-value="reviewer"]');
  await visitor.use('[data-focus="review"]');
  await visitor.sees("#agentReviewerBtn:not([hidden])");
  await savePicture(visitor.page, "review-switch");
  await visitor.press("Escape");

  await visitor.press("Control+L");
  await visitor.type("Add a total\n");
  await visitor.reads(".agent-review.is-live", "is reviewing this answer");
  await savePicture(visitor.page, "review-runs");
  computer.stage.release("seen");
  await visitor.readsAll(VERDICTS, ["1 thing to fix"]);
  await savePicture(visitor.page, "review-finds");
  await visitor.use("[data-fix]");
  await visitor.readsAll(VERDICTS, ["1 thing to fix", "Review complete"]);
  await savePicture(visitor.page, "review-approves");
  assert.equal(readFileSync(cart, "utf8"), "let total = 0;\n");
  const [first, second] = computer.stage
    .calls("codex")
    .flatMap(({ input }) => input)
    .filter((text) => text.includes("independent peer review"));
  assert.match(first!, /\+let total = 1;/);
  assert.match(second!, /a cent too high.*-let total = 1;\n\+let total = 0;/s);

  await open.quit();
  const again = await visitAgents(await computer.open());
  await again.readsAll(VERDICTS, ["1 thing to fix", "Review complete"]);
});
