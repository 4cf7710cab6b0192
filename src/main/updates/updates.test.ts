import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { serveSite } from "../../../test/site.ts";
import { until } from "../../../test/until.ts";
import type { AppWindow, Page, PowerEvent } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { hostIn } from "../base/host.fixture.ts";
import type { Environment } from "../base/system.ts";
import { createPublisher } from "./feed/releases.fixture.ts";
import { createUpdates } from "./index.ts";
import { RELEASE_NOTES } from "./release-notes.ts";

const [[NOTED, notes]] = Object.entries(RELEASE_NOTES) as [[string, (typeof RELEASE_NOTES)[string]]];

interface Launch {
  version?: string;
  env?: Environment;
  dashboard?: boolean;
  windowShown?: boolean;
}

/** One launch of a Mac's app. Others may follow in the same folder. */
function launch(folder: string, { version = "1.0.0", env = {}, dashboard = true, windowShown }: Launch = {}) {
  const clock = turnedClock();
  const power = new Map<PowerEvent, () => void>();
  const loaded = new Signal<[Page]>();
  const told: unknown[] = [];
  const cards: { title: string; onClick?(): void }[] = [];
  const host = hostIn(folder, {
    os: "darwin",
    clock,
    env,
    desktop: {
      app: { version, isPackaged: false, onDidBecomeActive: new Signal().listen },
      power: {
        on(event, listener) {
          power.set(event, listener);
          return () => {};
        },
      },
    },
    mainWindow: {
      window: () => (windowShown === undefined ? null : ({ isVisible: () => windowShown } as AppWindow)),
      dashboard: () => (dashboard ? ({} as Page) : null),
      openDashboard: async (_, how) => Boolean(told.push(how?.reason)),
    },
  });
  const tell = (payload: unknown) => void told.push(payload);
  Object.assign(host.pages, {
    onLoaded: loaded.listen,
    push: (_: unknown, payload: unknown) => tell(payload),
    pushTo: (_: unknown, __: unknown, payload: unknown) => tell(payload),
  });
  const updates = createUpdates(host, {
    isWorking: () => false,
    isDictating: () => false,
    cloud: { fetchPilotUpdateManifest: async () => null },
    notifications: {
      showCard: (card) => {
        cards.push(card);
        return { close() {} };
      },
      cardActivation: {
        activateForNoticePress() {},
        guardNoticeOpen: async () => {},
        guardNoticeActivation: async () => {},
        isPressRecent: () => false,
      },
    },
  });
  for (const step of Object.values(updates.startSteps?.afterWindow ?? {})) step();
  return { host, clock, power, loaded, told, cards };
}

async function publish(t: TestContext, ...versions: string[]) {
  const publisher = createPublisher();
  const state = { versions };
  const site = await serveSite({
    "/latest": (response) => response.end(JSON.stringify(publisher.manifest(state.versions[0]!))),
  });
  t.after(site.close);
  return { state, site, env: { ZP_LATEST_URL: site.url("/latest"), TAMSEL_UPDATE_KEY: publisher.key } };
}

test("What's New comes once, and only to somebody who knew an older version", async (t) => {
  for (const [seen, version, dashboard, shows, leaves] of [
    [null, NOTED, true, false, NOTED],
    ['{"version":"0.0.9"}', NOTED, true, true, NOTED],
    ['{"version":"0.0.9"}', NOTED, false, false, "0.0.9"],
    ['{"version":"0.0.9"}', "0.0.10", true, false, "0.0.10"],
    ['{"version":"99.0.0"}', NOTED, true, false, NOTED],
    ['{"version":7}', NOTED, true, false, NOTED],
  ] as const) {
    const folder = scratchFolder(t);
    const { host } = launch(folder);
    host.flags.writeLastSeenVersion("");
    const file = join(host.dataDir, "last-seen-version.json");
    writeFileSync(file, seen ?? "damaged");
    const told = [];
    for (let start = 0; start < 2; start++) {
      const app = launch(folder, { version, dashboard });
      await app.clock.turn(700);
      told.push(...app.told);
    }
    assert.deepEqual(told, shows ? [{ version, ...notes }] : [], `${seen} ${version}`);
    assert.equal(host.flags.readLastSeenVersion(), leaves);
  }
});

test("a copy without a feed or a key asks nobody, at no time", async (t) => {
  const { site, env } = await publish(t, "2.0.0");
  for (const part of [{ ZP_LATEST_URL: env.ZP_LATEST_URL }, { TAMSEL_UPDATE_KEY: env.TAMSEL_UPDATE_KEY }]) {
    const { clock, power } = launch(scratchFolder(t), { env: part });
    await clock.turn(600_000);
    assert.deepEqual([site.asked, power.size], [[], 0]);
  }
});

test("a new version is looked for after the start, at a wake and every five minutes, and told to each dashboard", async (t) => {
  const { site, env } = await publish(t, "2.0.0");
  const { clock, power, loaded, told } = launch(scratchFolder(t), { env });
  const offer = { version: "2.0.0", notes: ["New in 2.0.0"] };
  await clock.turn(1500);
  await until(() => told.length === 1);
  power.get("resume")!();
  await clock.turn(300_000);
  await until(() => told.length === 2);
  loaded.emit({ kind: "dashboard" } as Page);
  loaded.emit({ kind: "card" } as Page);
  assert.deepEqual([told, site.asked.length], [[offer, offer, offer], 2]);
});

test("one card for each version calls a user who has no window open", async (t) => {
  const { state, env } = await publish(t, "2.0.0");
  const folder = scratchFolder(t);
  async function start(how: Launch = {}) {
    const app = launch(folder, { env, ...how });
    await app.clock.turn(1500);
    await until(() => app.told.length === 1);
    return app;
  }

  const first = await start();
  assert.deepEqual(first.cards, [], "onboarding is not finished");
  first.host.flags.markOnboarded({ dictation: false });
  const { cards, told } = await start({ windowShown: false });
  assert.deepEqual(
    cards.map(({ title }) => title),
    ["Tamsel 2.0.0 is available"],
  );
  cards[0]!.onClick!();
  assert.equal(told.at(-1), "update-notice-click");
  assert.deepEqual((await start()).cards, []);

  state.versions = ["2.1.0"];
  assert.deepEqual((await start({ windowShown: true })).cards, []);
  assert.deepEqual((await start()).cards, [], "the open window had shown it");
});
