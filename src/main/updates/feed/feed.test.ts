import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { serveSite } from "../../../../test/site.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { createChecks, UPDATE_RECHECK_MS } from "./checks.ts";
import { feedFrom } from "./feed.ts";
import { compareVersions, updateInfoFromManifest } from "./release.ts";
import { createPublisher } from "./releases.fixture.ts";

const { key, manifest } = createPublisher();
const stranger = createPublisher();

test("only a newer release that the publisher signed is on offer", () => {
  const good = manifest("1.10.0");
  const unsigned = "unsigned or invalid update signature";
  for (const [what, sent, expected] of [
    ["newer", good, true],
    ["hash in capitals", { ...good, sha256: good.sha256.toUpperCase() }, true],
    ["the running one", manifest("1.9.0"), false],
    ["older", manifest("1.8.99"), false],
    ["another's signature", stranger.manifest("1.10.0"), unsigned],
    ["no signature", { ...good, sig: undefined }, unsigned],
    ["a later version under the same signature", { ...good, version: "1.11.0" }, unsigned],
    ["another image", { ...good, dmg: "https://elsewhere/app.dmg" }, unsigned],
    ["another hash", { ...good, sha256: "0".repeat(64) }, unsigned],
    ["a path for a version", manifest("../../1.10.0"), false],
    ["no image", { ...good, dmg: null }, false],
    ["no record", "latest", false],
  ] as const) {
    const { available, error } = updateInfoFromManifest(sent, "1.9.0", key);
    assert.equal(error ?? available, expected, what);
  }
  assert.equal(updateInfoFromManifest(good, "1.9.0", "no key").error, unsigned);
  assert.ok(compareVersions("2.0.0", "1.99.99") > 0);
});

test("a feed needs its hosts and its key, and each kind of processor has a manifest of its own", () => {
  const hosts = { TAMSEL_UPDATE_HOSTS: "https://a/, https://b" };
  assert.equal(feedFrom(hosts), null);
  assert.equal(feedFrom({ TAMSEL_UPDATE_KEY: key }), null);
  const addresses = (env: object, arch: string) =>
    feedFrom({ ...env, TAMSEL_UPDATE_KEY: key }, arch)?.addresses;
  assert.deepEqual(addresses(hosts, "arm64"), ["https://a/latest.json", "https://b/latest.json"]);
  assert.deepEqual(addresses(hosts, "x64"), ["https://a/latest-intel.json", "https://b/latest-intel.json"]);
  assert.deepEqual(addresses({ ...hosts, ZP_LATEST_URL: "http://c/one" }, "x64"), ["http://c/one"]);
});

/** Three hosts, and a feed of the account's own. Each answers a manifest, or fails with a status. */
async function openFeed(t: TestContext, answers: (object | number)[], arch = "arm64") {
  const state = { answers, pilot: null as object | null, installing: false, pilotCalls: 0 };
  const site = await serveSite(
    Object.fromEntries(
      [0, 1, 2].map((at) => [
        `/${at}`,
        (response) => {
          const answer = state.answers[at];
          response.writeHead(typeof answer === "number" ? answer : 200).end(JSON.stringify(answer));
        },
      ]),
    ),
  );
  t.after(site.close);
  const clock = turnedClock();
  const announced: string[] = [];
  const events: unknown[] = [];
  const host = hostIn("/nowhere", {
    clock,
    desktop: { app: { version: "1.0.0" } },
    analytics: { track: (name, props) => void events.push([name, props?.version_to, props?.update_channel]) },
  });
  const checks = createChecks(host, {
    arch,
    feed: { addresses: ["/0", "/1", "/2"].map((path) => site.url(path)), publicKey: key },
    isInstalling: () => state.installing,
    onFound: ({ version }) => announced.push(version),
    async fetchPilotUpdateManifest() {
      state.pilotCalls++;
      return state.pilot;
    },
  });
  return { state, site, clock, checks, announced, events };
}

test("the first host that can be trusted decides, and a failure names every host", async (t) => {
  const { state, site, checks } = await openFeed(t, [500, manifest("0.9.0"), manifest("2.0.0")]);
  const [found, shared] = await Promise.all([checks.run(), checks.run()]);
  assert.deepEqual([found.available, found === shared, site.asked], [false, true, ["/0", "/1"]]);

  state.answers = [stranger.manifest("2.0.0"), 302, 404];
  const { error } = await checks.run();
  const causes = ["unsigned or invalid update signature", "HTTP 302", "HTTP 404"];
  assert.equal(error, causes.map((cause, at) => `${site.url(`/${at}`)}: ${cause}`).join("; "));
});

test("the newest release ever seen stays on offer, whichever feed had it", async (t) => {
  const { state, checks, announced, events } = await openFeed(t, [manifest("1.1.0")]);
  state.pilot = manifest("1.2.0");
  assert.equal((await checks.run()).version, "1.2.0");
  state.pilot = stranger.manifest("3.0.0");
  assert.equal((await checks.run()).version, "1.2.0");
  state.answers = [503, 503, 503];
  state.pilot = null;
  assert.equal((await checks.run()).available, false);
  assert.deepEqual([checks.newest()?.version, announced], ["1.2.0", ["1.2.0", "1.2.0"]]);
  assert.deepEqual(events, [
    ["app_update_available", "1.2.0", "account"],
    ["app_update_available", "1.1.0", "public"],
  ]);

  const intel = await openFeed(t, [manifest("1.1.0")], "x64");
  await intel.checks.run();
  assert.equal(intel.state.pilotCalls, 0);
});

test("a wake that tells of itself three times costs one check, and an install none", async (t) => {
  const { state, site, clock, checks } = await openFeed(t, [manifest("1.1.0")]);
  for (let event = 0; event < 3; event++) checks.runWhenDue();
  await checks.run();
  checks.runWhenDue();
  assert.equal(site.asked.length, 1);
  await clock.turn(UPDATE_RECHECK_MS);
  checks.runWhenDue();
  await checks.run();
  assert.equal(site.asked.length, 2);
  state.installing = true;
  assert.equal((await checks.run()).version, "1.1.0");
  assert.equal(site.asked.length, 2);
});
