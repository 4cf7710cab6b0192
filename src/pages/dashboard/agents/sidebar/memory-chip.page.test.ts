import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { refreshMemoryUsage } from "./memory-chip.ts";
import { chat, find } from "./sidebar.fixture.ts";

const MB = 1024 ** 2;

test("the chip and its panel show the last good reading, and pressure lets the unseen chats go", async () => {
  await openAgentsView({ projects: [project("shop")], chats: [chat("One", 1), chat("Two", 2)], open: "One" });
  await openChat("Two");
  const figures = { totalBytes: 1536 * MB, appBytes: 512 * MB, agentBytes: 1024 * MB };
  bridge.answer("memoryUsage", () => ({
    ok: true,
    ...figures,
    measure: "resident",
    processCount: 3,
    memoryPressure: "normal",
  }));
  const answer = bridge.hold("memoryUsage");
  await person.click(find("#agentNavRam"));
  assert.equal(find("#agentRamPop").textContent, "Reading memory...");
  answer();
  await until(() => find("#agentRamPop").textContent === "MemoryTotal1.5 GBTamsel app512 MBAgents1.0 GB");
  await picture("memory");
  await assertAccessible("memory");
  await person.press("Escape");
  assert.deepEqual([document.activeElement?.id, loaded.chatById.size], ["agentNavRam", 2]);

  bridge.answer("memoryUsage", () => ({ ok: false, memoryPressure: "critical" }));
  await refreshMemoryUsage();
  assert.deepEqual([find("#agentNavRam").textContent, [...loaded.chatById.keys()]], ["1.5 GB", ["Two"]]);
});
