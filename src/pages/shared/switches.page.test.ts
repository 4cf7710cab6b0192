import { ScriptedBridge } from "../../../test/pages/agents/bridge.ts";
import { assert, frame, test } from "../../../test/pages/harness.ts";
import { followSwitches, onSwitchChange, setSwitch, switches } from "./switches.ts";

const bridge = new ScriptedBridge();
const heard: string[] = [];
const refuse = () => Promise.reject(new Error("The disk is full."));

test("the copies take what is stored, but not over a change that was made meanwhile", async () => {
  bridge.answer("getAgentSendNow", () => true);
  bridge.answer("getAgentNewButton", () => true);
  bridge.answer("getAgentCodeChanges", refuse);
  bridge.answer("getAgentModePicker", () => true);
  bridge.answer("setAgentModePicker", (enabled) => enabled);
  onSwitchChange((name) => heard.push(`${name} ${switches[name]}`));
  followSwitches();
  await setSwitch("agentModePicker", false);
  await frame();
  assert.deepEqual(heard.splice(0), ["agentModePicker false", "agentSendNow true"]);
  assert.equal(switches.agentCodeChanges, true);
});

test("a change shows at once, and goes back to what is stored when it can't be saved", async () => {
  const events: unknown[] = [];
  window.addEventListener("zp-agent-send-now-change", (event) => events.push((event as CustomEvent).detail));
  bridge.answer("setAgentSendNow", refuse);
  const saving = setSwitch("agentSendNow", false);
  assert.equal(switches.agentSendNow, false);
  await assert.rejects(saving, /disk is full/);
  assert.deepEqual(events, [{ enabled: false }, { enabled: true }]);
  assert.deepEqual(heard.splice(0), ["agentSendNow false", "agentSendNow true"]);
});

test("after two quick changes the copy is what is stored, whichever of them failed", async () => {
  for (const outcomes of [
    [false, false],
    [true, false],
    [false, true],
  ]) {
    const before = switches.agentNewWorktree;
    let stored = before;
    const answers = [...outcomes];
    bridge.answer("setAgentNewWorktree", (enabled) => {
      if (!answers.shift()) return refuse();
      stored = enabled;
      return enabled;
    });
    await Promise.allSettled([!before, before].map((enabled) => setSwitch("agentNewWorktree", enabled)));
    assert.equal(switches.agentNewWorktree, stored, String(outcomes));
  }
});
