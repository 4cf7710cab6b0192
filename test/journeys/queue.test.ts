import assert from "node:assert/strict";
import { test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { type OpenApp, openApp } from "../app.ts";
import { savePicture } from "../pages/runner.ts";
import { personAt } from "../person.ts";
import { until } from "../until.ts";

/** The Agents view with the caret in the box, and what a person sees of their own messages. */
async function atComposer(app: OpenApp) {
  const page = await app.dashboard();
  const person = await personAt(page);
  await until(() => page.run("document.querySelector('.rail [data-view=agents]').click() ?? true"));
  await until(() => page.run("document.activeElement.id === 'agentComposerInput'"), "the caret in the box");
  const texts = (selector: string) =>
    page.run(`[...document.querySelectorAll("${selector}")].map((node) => node.textContent)`);
  const shows = (selector: string, wanted: string[]) =>
    until(async () => isDeepStrictEqual(await texts(selector), wanted), `${selector} reads ${wanted}`);
  return { page, person, texts, shows };
}

const SAID = ".agent-question";
const WAITING = ".agent-queued:not(.is-leaving) :is(.agent-queued__text, .agent-queued__status)";

test("a message that waits behind a turn outlasts a reload and a restart, and goes once, when the person says so", async (t) => {
  const first = await openApp(t);
  const { computer } = first;
  computer.stage.play({ claude: { turns: [[{ say: "Looking." }, { until: "never" }]] } });
  let view = await atComposer(first);
  await view.person.type("fix the cart\n\n");
  await until(async () => String(await view.texts("#agentChatMessages")).includes("Looking."));
  // At another effort it cannot join the running turn.
  await view.person.press("Shift+Tab");
  await view.person.type("then the tests\nhalf a thought");
  await view.shows(WAITING, ["then the tests", "Waits until the agent finishes"]);

  view.page.reload();
  view = await atComposer(first);
  await view.shows(WAITING, ["then the tests", "Waits until the agent finishes"]);
  await first.quit();

  computer.stage.play({ claude: { turns: [[{ say: "Tests added." }]] } });
  view = await atComposer(await computer.open());
  await view.shows(WAITING, ["then the tests", "Not sent yet"]);
  await view.shows(SAID, ["fix the cart"]);
  assert.equal(await view.page.run("document.activeElement.value"), "half a thought");
  await savePicture(view.page, "queue-after-restart");

  await view.page.run("document.querySelector('.agent-queued__send').focus()");
  await view.person.press("Enter");
  await until(async () => String(await view.texts("#agentChatMessages")).includes("Tests added."));
  await view.shows(SAID, ["fix the cart", "then the tests"]);
  await view.shows(WAITING, []);
});
