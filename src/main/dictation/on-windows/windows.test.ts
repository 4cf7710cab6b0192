import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { zpMicrophone } from "../../../common/contract/microphone.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Page, PowerEvent } from "../../../platform/desktop.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { callsFrom, senderFrom } from "../../base/page-calls.fixture.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import { createWindowsDictation } from "./index.ts";
import { createPageMicrophone } from "./microphone.ts";
import { playScripts } from "./powershell/scripts.fixture.ts";

const pillPage = {
  kind: "overlay",
  send() {},
  onDestroyed: () => () => {},
  onGone: () => () => {},
} as unknown as Page;
const SIGNED_OUT = "Sign in to Tamsel before using dictation.";

function openWindows(
  t: TestContext,
  { choice, breakStore = false }: { choice?: object; breakStore?: boolean } = {},
) {
  const folder = scratchFolder(t);
  const dataDir = join(folder, "data");
  const choiceFile = join(dataDir, "windows-dictation.json");
  mkdirSync(dataDir);
  if (choice) writeFileSync(choiceFile, JSON.stringify(choice));
  if (breakStore) mkdirSync(join(dataDir, "windows-dictation-store.json"));
  const world = {
    user: { sub: "ada" } as object | null,
    agy: "",
    login: "one",
    loggedIn: null as boolean | null,
    scriptsFail: "",
  };
  const power: Partial<Record<PowerEvent, () => void>> = {};
  const notices: string[] = [];
  const played = playScripts();
  const clock = turnedClock();
  const usual = hostIn(folder);
  const dictation = createWindowsDictation(
    {
      ...usual,
      os: "win32",
      clock,
      pages: { ...usual.pages, all: () => [pillPage] },
      account: { ...usual.account, currentUser: () => world.user as never },
      desktop: {
        power: {
          on(event: PowerEvent, listener: () => void) {
            power[event] = listener;
            return () => {};
          },
        },
        clipboard: { writeText: async () => {} },
        windows: { canShowPanels: async () => false },
        notifications: { show: ({ body }: { body: string }) => notices.push(body) },
      } as never,
    },
    {
      logins: {
        envFor: () => ({ AGY_LOGIN: world.login }),
        statusOf: async () => ({ loggedIn: world.loggedIn }) as never,
      },
      shell: {
        runEnv: (own) => ({ PATH: "C:\\\\bin", ...(own as object) }),
        resolveExecutable: () => world.agy,
        warmLoginPath: async () => "",
      },
      chosenChanged() {},
      startScript(script, events) {
        const run = played.start(script, events);
        const own = played.last();
        setImmediate(() => {
          if (world.scriptsFail) own.end(world.scriptsFail);
          else own.say(script.includes("DictationKey") ? { type: "ready" } : { ready: true });
        });
        return run;
      },
    },
  );
  t.after(dictation.close);
  const dashboard = callsFrom("dashboard", dictation.registerOperations);
  const ask = async (action: string, fields = {}) =>
    fieldsOf(await dashboard.request("zpWindowsDictation.request", { action, ...fields }));
  const saved = () => (existsSync(choiceFile) ? JSON.parse(readFileSync(choiceFile, "utf8")) : null);
  return { dictation, world, played, clock, power, notices, ask, saved };
}

test("the dashboard controls dictation, and nobody else", async (t) => {
  const { dictation, world, ask, saved } = openWindows(t);
  const pill = callsFrom("overlay", dictation.registerOperations);
  assert.deepEqual(await pill.request("zpWindowsDictation.request", { action: "status" }), {
    ok: false,
    error: "This page cannot control dictation.",
  });
  assert.equal((await ask("erase")).error, "Unknown dictation action.");
  assert.deepEqual([(await ask("status")).state, saved()], ["off", null]);
  const { enabled, shortcut } = await ask("enabled", { enabled: true });
  assert.deepEqual([enabled, shortcut, dictation.isChosen()], [true, "Right Ctrl", true]);
  assert.match(String((await ask("key", { key: { code: "KeyQ" } })).error), /used for typing/);
  assert.deepEqual(saved().key, { code: "ControlRight", mods: [] });
  assert.equal((await ask("key", { key: { code: "F9" } })).shortcut, "F9");

  world.user = null;
  assert.equal((await ask("toggle")).error, SIGNED_OUT);
  assert.equal((await ask("enabled", { enabled: false })).error, SIGNED_OUT);
  world.user = {};
  assert.equal((await ask("enabled", { enabled: "true" })).enabled, false);
  assert.deepEqual(
    [dictation.isChosen(), saved()],
    [false, { enabled: false, key: { code: "F9", mods: [] } }],
  );
});

test("a start that fails says so, keeps the choice, and can still be switched off for good", async (t) => {
  const { dictation, world, notices, ask, saved } = openWindows(t, {
    choice: { enabled: true, key: "damaged" },
  });
  world.scriptsFail = "No PowerShell.";
  await dictation.start();
  const { state, error, shortcut } = await ask("status");
  assert.deepEqual(
    [state, error, shortcut, dictation.isChosen()],
    ["error", "No PowerShell.", "Right Ctrl", true],
  );
  assert.deepEqual(notices, ["No PowerShell."], "where there is no pill");
  assert.deepEqual([dictation.hasNews(), dictation.isDictating()], [true, false]);
  await dictation.setChosen(false);
  assert.equal(saved().enabled, false);

  const unclear = openWindows(t, { choice: { enabled: "true" } });
  await unclear.dictation.start();
  assert.deepEqual([unclear.dictation.isChosen(), unclear.played.runs.length], [false, 0]);
});

test("a history that can't be read keeps dictation off, and costs the app nothing else", async (t) => {
  const { dictation, ask } = openWindows(t, { choice: { enabled: true }, breakStore: true });
  await dictation.start();
  assert.match(String((await ask("status")).error), /cannot read its dictation history/);
  assert.match(String((await ask("enabled", { enabled: true })).error), /cannot read its dictation history/);
  assert.equal(await dictation.answer("GET", "/api/history", null), null);
});

test("agy has to be a program of its own, and is asked for its sign-in under the active login", async (t) => {
  const { world, ask, played } = openWindows(t);
  assert.deepEqual((await ask("agy")).agy, { installed: false, signedIn: false });
  await ask("enabled", { enabled: true });
  world.agy = "C:\\\\bin\\\\agy.cmd";
  assert.deepEqual((await ask("agy")).agy, { installed: true, signedIn: null });
  const toggled = ask("toggle");
  const { id } = await until(() => played.runs.flatMap(({ sent }) => sent).at(-1));
  for (const run of played.runs) run.say({ id, ok: true, target: "42" });
  assert.equal((await toggled).error, "Install agy in Settings > Agents, then sign in.");
});

test("only the page that was asked to record is heard, and its bad blocks are dropped", () => {
  const registry = createPageRegistry();
  const { page } = senderFrom("overlay");
  const sent: unknown[] = [];
  const heard: (number | string)[] = [];
  const open = Object.assign(page, {
    onDestroyed: () => () => {},
    onGone: () => () => {},
  }) as Page;
  const shown: Page[] = [];
  const microphone = createPageMicrophone(
    {
      pages: {
        all: () => shown,
        push() {},
        pushTo: (_, __, ...[on]) => void sent.push(on),
        onLoaded: () => () => {},
      },
      mainWindow: { window: () => null, dashboard: () => null, openDashboard: async () => false },
    },
    {
      hear: (pcm) => heard.push(pcm.readInt16LE()),
      level: (value) => heard.push(value.toFixed(1)),
      failed: (why) => heard.push(why),
    },
  );
  microphone.registerOperations(registry);
  const say = (from: Page, samples: Uint8Array) =>
    registry.receiver.notice({ ...senderFrom("overlay"), page: from }, zpMicrophone.members.sound.name, [
      samples,
    ]);
  const block = new Uint8Array(Float32Array.of(0.05, -0.05).buffer);

  microphone.start();
  assert.deepEqual(heard.splice(0), ["Open Tamsel's window to dictate."]);
  shown.push(open);
  microphone.start();
  say(open, block);
  say(open, block.subarray(1));
  say({ ...open, id: 8 } as Page, block);
  microphone.stop();
  say(open, block);
  assert.deepEqual(
    [heard, sent],
    [
      ["0.6", 1638],
      [true, false],
    ],
  );
});
