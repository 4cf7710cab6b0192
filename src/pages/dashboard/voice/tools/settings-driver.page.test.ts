import { assert, test } from "../../../../../test/pages/harness.ts";
import { showScreensWith } from "../../agents/model/other-screens.ts";
import { openDashboard } from "../../settings/settings.fixture.ts";
import { createSettingsDriver } from "./settings-driver.ts";

type Told = { ok: boolean; error: string; options: { name: string; kind: string; value: string }[] };

async function open() {
  const frame = await openDashboard({ features: { wren: true } });
  showScreensWith((name, tab) => frame.showView(name, tab));
  return createSettingsDriver();
}

const told = (answer: object) => answer as Told;

test("a switch, a choice and a text are changed by the words beside them, and the last change is taken back", async () => {
  const driver = await open();
  assert.ok((await driver.pages()).some(({ name }) => name === "Appearance"));

  const size = told(await driver.set("chat text size", "17"));
  assert.deepEqual(size, { ok: true, page: "Agents", option: "Chat text size", was: "", now: "17" } as never);
  assert.equal(((await driver.set("chat text size", "17")) as { unchanged?: boolean }).unchanged, true);
  assert.equal(told(await driver.undo()).ok, true);
  assert.equal(told(await driver.undo()).error, "There is no settings change to undo.");

  const choice = told(await driver.set("agent", "agent default", { page: "models" }));
  assert.equal(choice.ok, true, JSON.stringify(choice));
  assert.match(told(await driver.set("theme", "plaid")).error, /^Theme has no choice "plaid"\.$/);
});

test("what is the user's alone is neither told nor changed", async () => {
  const driver = await open();
  const account = told(await driver.set("delete account", "yes"));
  assert.equal(account.error, "Account settings are yours to change. The page is open.");
  assert.deepEqual(told(await driver.list("account")).options, []);
  const wren = told(await driver.list("wren"));
  assert.equal(wren.ok, true, JSON.stringify(wren));
  const names = wren.options.map(({ name }) => name);
  assert.ok(names.includes("Voice") && names.includes("Agent's name"), names.join());
  for (const own of ["Turn on Wren", "Let Wren see your screen", "Only answer my voice", "OpenAI API key"])
    assert.ok(!names.includes(own), own);

  // These words must not change another option that also fits, such as "Your name".
  const sight = told(await driver.set("let wren see your screen", "on"));
  assert.equal(sight.error, "Let Wren see your screen is yours to change. The page is open.");
  assert.match(told(await driver.set("only answer my voice", "off")).error, /is yours to change/);
});
