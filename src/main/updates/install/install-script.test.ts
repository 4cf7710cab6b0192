import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { stageMac } from "./mac.fixture.ts";

test("the new app takes the old one's place, also under another name, and is opened", async (t) => {
  for (const names of [
    { offers: "Tamsel.app", installed: "Tamsel.app" },
    { offers: "Tamsel.app", installed: "quenbar.app" },
    // One folder by two paths: it must not be taken for the old app and removed.
    { offers: "Tamsel.app", installed: "Tamsel.app/" },
    { offers: "Later Name.app", installed: "Tamsel.app" },
  ]) {
    const mac = stageMac(t);
    const { status } = await mac.run(names);
    assert.deepEqual([status, mac.found()], [0, { [names.offers]: "new" }], names.installed);
    assert.deepEqual(mac.opened(), [join(mac.apps, names.offers)]);
    assert.equal(existsSync(mac.image), false);
  }
});

test("whichever step fails or is cut short, a whole app is there, and the image stays until the new one runs", async (t) => {
  const rehearsal = stageMac(t);
  await rehearsal.run();
  const seen = new Map<string, number>();
  const steps = rehearsal.calls().map((tool) => {
    seen.set(tool, (seen.get(tool) ?? 0) + 1);
    return `${tool} ${seen.get(tool)}`;
  });
  assert.ok(steps.length > 8, steps.join());

  async function tryFault(faults: string, signal: string): Promise<void> {
    const mac = stageMac(t);
    const { log } = await mac.run({ faults, signal });
    const found = mac.found();
    const what = `${faults} ${signal}: ${JSON.stringify(found)}\n${log}`;
    const whole = Object.keys(found).filter((name) => name.endsWith(".app") && found[name] !== "broken");
    assert.notDeepEqual(whole, [], what);
    // Only a power cut between two renames may leave it under another name.
    if (signal !== "KILL") assert.match(found["Tamsel.app"] ?? "", /^(old|new)$/, what);
    if (found["Tamsel.app"] !== "new") assert.ok(existsSync(mac.image), what);
    if (!signal && found["Tamsel.app"] === "old") assert.notDeepEqual(mac.opened(), [], what);
  }
  await Promise.all(
    steps.flatMap((step) =>
      (/^(ditto|mv)/.test(step) ? ["", "TERM", "KILL"] : [""]).map((signal) => tryFault(step, signal)),
    ),
  );
});

test("an image without an app is opened for the user, and an app that can't be opened makes way for the old one", async (t) => {
  const empty = stageMac(t);
  assert.match((await empty.run({ offers: "" })).log, /mount failed; opening dmg/);
  assert.deepEqual([empty.found(), empty.opened()], [{ "Tamsel.app": "old" }, [empty.image]]);

  const unfit = stageMac(t);
  await unfit.run({ faults: "open 1,open 2" });
  assert.deepEqual(
    [unfit.found(), unfit.opened()],
    [{ "Tamsel.app": "old" }, [join(unfit.apps, "Tamsel.app")]],
  );
});

test("nothing is touched while the app still runs", async (t) => {
  const app = spawn("sleep", ["600"]);
  t.after(() => app.kill());
  const mac = stageMac(t);
  const { log } = await mac.run({ pid: app.pid! });
  assert.match(log, /still runs; nothing was changed/);
  assert.deepEqual([mac.found(), existsSync(mac.image)], [{ "Tamsel.app": "old" }, true]);
});
