import assert from "node:assert/strict";
import test from "node:test";
import { dictationGateState } from "../../backend/index.ts";
import { createLaunchGate } from "./launch-gate.ts";

function gateFor({ signedIn = true, onboarded = true, env = {} } = {}) {
  const world = { signedIn, deleting: false, duringSync() {} };
  const happened: string[] = [];
  const account = {
    isSignedIn: async () => world.signedIn,
    isBeingDeleted: () => world.deleting,
    async syncUsage() {
      world.duringSync();
      return world.signedIn;
    },
  };
  const gate = createLaunchGate({
    env,
    account,
    backend: {
      async setBackendActive(active, reason) {
        happened.push(active ? "listen" : `pause ${reason}`);
        return { status: 0 };
      },
    },
    router: {
      createOnboarding: (how) => happened.push(`onboarding ${how?.reason}`),
      openDashboard: async (_view, how) => happened.push(`dashboard ${how?.reason}`) > 0,
    },
    dictationGate: () =>
      dictationGateState({ account, flags: { isOnboarded: () => onboarded }, dictationChosen: () => true }),
  });
  return { gate, world, happened };
}

test("the launch lets dictation listen, and the dashboard open, only as far as the user has come", async () => {
  const cases = [
    [{}, ["listen", "dashboard launch"]],
    [{ signedIn: false }, ["pause signed_out", "onboarding launch"]],
    [{ onboarded: false }, ["pause onboarding", "dashboard launch"]],
    [{ env: { ZP_FORCE_ONBOARDING: "1" } }, ["listen", "onboarding launch"]],
  ] as const;
  for (const [person, expected] of cases) {
    const { gate, happened } = gateFor(person);
    assert.equal(gate.launchWindowPending(), true);
    await gate.openLaunchWindow();
    assert.deepEqual([happened, gate.launchWindowPending()], [expected, false]);
  }
});

test("a sign-in that has lapsed closes dictation without taking the screen; a deletion stops the sync", async () => {
  const { gate, world, happened } = gateFor();
  await gate.syncAndGate();
  world.signedIn = false;
  await gate.syncAndGate();
  world.duringSync = () => Object.assign(world, { deleting: true });
  await gate.syncAndGate();
  world.duringSync = assert.fail;
  await gate.syncAndGate();
  assert.deepEqual(happened, ["listen", "pause signed_out"]);
});
