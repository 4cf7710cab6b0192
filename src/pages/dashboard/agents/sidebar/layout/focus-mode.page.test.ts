import { bridge, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { one } from "../../../../design/page.fixture.ts";
import { openTabs } from "../../tabs/tabs.fixture.ts";

const sidebar = () => one(".agent-nav-pane");
const chatLeft = () => one(".agent-middle").offsetLeft;

test("the key hides the sidebar and takes the focus out of it, and a restart keeps it hidden", async () => {
  await openTabs("a");
  one("#agentNewSpaceBtn").focus();
  await person.press("Control+\\");
  await until(() => chatLeft() === 0);
  assert.equal(document.activeElement!.ariaLabel, "Show sidebar");
  await reloadAgentsView();
  assert.deepEqual([sidebar().inert, chatLeft()], [true, 0]);
  await person.click(one("#agentFocusToggle"));
  await until(() => chatLeft() > 100);
});

test("resting on the edge shows it over the chat, and Escape ends that without stopping the turn", async () => {
  await openTabs("a", "a", { stored: { tamsel_agent_focus_mode: "1" } });
  const turn = bridge.begin("a");
  const peek = async () => {
    await person.move({ x: 600, y: 300 });
    await person.move(one("#agentFocusEdge"));
    await until(() => !sidebar().inert && sidebar().getAnimations().length === 0);
  };
  await peek();
  assert.equal(chatLeft(), 0);
  await picture("peek");
  await person.press("Escape");
  await until(() => sidebar().inert);
  assert.deepEqual(bridge.calls("chatStop"), []);
  await until(() => sidebar().getAnimations().length === 0);
  await peek();
  await person.move({ x: 600, y: 300 });
  await until(() => sidebar().inert);
  turn.end("Done.");
});
