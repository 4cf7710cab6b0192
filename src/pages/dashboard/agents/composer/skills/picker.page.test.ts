import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { Skill } from "../../../../../common/contract/records/clis.ts";
import { becomes, box, drawn, openComposer, sent } from "../composer.fixture.ts";

const SKILLS: Skill[] = [
  {
    name: "review",
    description: "Reads a change.",
    sources: ["claude"],
    paths: { claude: "/r" },
    native: ["claude"],
  },
  { name: "simplify", description: "", sources: ["claude"], paths: {}, native: ["claude"] },
];

const rows = () =>
  [...document.querySelectorAll(".agent-slash:not([hidden]) .agent-slash__name")].map(
    (name) => name.textContent,
  );

async function open(): Promise<void> {
  await openComposer({ coderChoiceId: "codex:big" });
  bridge.answer("skillsList", () => ({ ok: true, skills: SKILLS }));
}

test("a slash offers another agent's skill, and Return picks it without sending", async () => {
  await open();
  await person.type("so /");
  await becomes(rows, ["/build", "/planner", "/model", "/review"]);
  await assertAccessible("the list of skills");
  for (const key of ["ArrowUp", "Enter"]) await person.press(key);
  assert.deepEqual([box().value, rows(), sent()], ["so /review ", [], []]);
  assert.match(
    drawn(".agent-slash-note").textContent,
    /^review is a Claude Code skill\. Codex will be given/,
  );

  await person.type("/");
  assert.equal(rows()[0], "/review");
  await picture("composer-skills");
  await person.press("Escape");
  await person.type("r");
  assert.deepEqual(rows(), []);
});

test("a skill that is built into another agent says so, and Return sends the words", async () => {
  await open();
  await person.type("/simplify");
  await until(() => drawn(".agent-slash")?.textContent.includes("/simplify is built into Claude Code"));
  assert.equal(drawn(".agent-slash-note").hidden, true);
  await person.press("Enter");
  await becomes(sent, ["/simplify"]);
});

test("a folder or a page that ends a sentence is sent as it stands, and not taken for a skill", async () => {
  for (const [typed, text, message] of [
    ["It is in /rew", "", ["It is in /rew"]],
    ["It is on /change", "", ["It is on /change"]],
    ["Use /vie", "Use /review ", []],
    ["/rew", "/review ", []],
    ["/change", "/review ", []],
  ] as const) {
    await open();
    await person.type("/");
    await until(() => rows().includes("/review"));
    await person.press("Backspace");
    await person.type(typed);
    await person.press("Enter");
    await becomes(() => [box().value, ...sent()], [text, ...message]);
  }
});
