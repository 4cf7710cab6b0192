import { assert, person, test, until } from "../../../../test/pages/harness.ts";
import { openWren as openTools, wren } from "./tools/tools.fixture.ts";
import { openWren } from "./wren.ts";

test("a key that is saved after its card was closed starts no talk", async () => {
  await openTools();
  const { promise: saved, resolve: save } = Promise.withResolvers<object>();
  Object.assign(wren.answers, { status: () => ({ available: true, hasKey: false }), setKey: () => saved });
  let microphones = 0;
  navigator.mediaDevices.getUserMedia = async () => {
    microphones++;
    throw new Error("no microphone");
  };
  await openWren(document.getElementById("agentWorkspace")!);

  const orb = document.getElementById("agentVoiceOrb")!;
  await person.click(document.getElementById("agentVoiceBall")!);
  await until(() => document.activeElement?.id === "agentVoiceKey");
  await person.type("sk-0123456789abcdefghijkl\n");
  await until(() => wren.calls.some(({ name }) => name === "setKey"));
  await person.click(document.getElementById("agentVoiceStop")!);
  assert.equal(orb.dataset.phase, "off");
  save({ ok: true });
  await until(() => document.querySelector<HTMLInputElement>("#agentVoiceKey")!.value === "");
  assert.deepEqual([orb.dataset.phase, microphones], ["off", 0]);
});
