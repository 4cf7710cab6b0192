/** The whole road of a dictation on Windows, on this computer: only Windows' own calls are played. */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { BUILD } from "../../../../scripts/build.ts";
import type { AgentScript } from "../../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../../stand-ins/stage.ts";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { trackAppPages } from "../../base/app-pages.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { senderFrom } from "../../base/page-calls.fixture.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import { createAgentShell } from "../../clis/index.ts";
import { toneFile } from "../agy/sound.fixture.ts";
import { createWindowsDictation } from "./index.ts";
import { playScripts } from "./powershell/scripts.fixture.ts";

/**
 * Gives back a dictation that is ready for use: the played agy, the desktop, the host and the
 * scripts stand before it is created, and the pill's page has loaded before this returns.
 */
async function openRoad(t: TestContext, agy: AgentScript) {
  const folder = scratchFolder(t);
  const stage = openStage(["agy"]);
  stage.play({ agy });
  const env = { ...process.env, ...stage.env };
  const shell = createAgentShell({ env });
  const agyProgram = join(folder, "agy.exe");
  // The played agy is looked up on the stage's PATH and linked under a Windows name. The shell
  // below answers with this link whatever program it is asked for.
  symlinkSync(shell.resolveExecutable("agy", stage.env.PATH), agyProgram);

  const sound = join(folder, "voice.wav");
  writeFileSync(sound, toneFile(2000));
  const desktop = await openTestDesktop(join(BUILD, "pages"), [
    "--use-fake-device-for-media-stream",
    `--use-file-for-fake-audio-capture=${sound}`,
  ]);
  // One registry serves both sides: the desktop's bridge hands it the calls of the pages, and the
  // dictation registers its operations there further down.
  const registry = createPageRegistry();
  const pages = trackAppPages(desktop.app, registry);
  desktop.bridge.setReceiver(registry.receiver);

  // Takes what would go to the system's clipboard, so a test can compare it and the real one stays
  // as it was.
  const clipboard: string[] = [];
  const account = { currentUser: () => ({ sub: "ada" }) };
  const host = hostIn(folder, {
    os: "win32",
    env,
    pages,
    account: { ...hostIn(folder).account, ...(account as object) },
    desktop: { ...desktop, clipboard: { writeText: async (text: string) => void clipboard.push(text) } },
  });
  const played = playScripts();
  // `envFor` hands out this same object at each call, so a field that a test sets on it counts as
  // another login from then on.
  const login: Record<string, string> = {};
  const dictation = createWindowsDictation(host, {
    logins: { envFor: () => login, statusOf: async () => ({ loggedIn: null }) as never },
    shell: { ...shell, runEnv: () => env as Record<string, string>, resolveExecutable: () => agyProgram },
    chosenChanged() {},
    startScript(script, events) {
      const run = played.start(script, events);
      // Held here, because another script may be the last one by the time the callback runs. The
      // ready record waits for `setImmediate`, so that the caller has its run in hand before the
      // first record comes. The two scripts report it in different forms.
      const own = played.last();
      setImmediate(() => own.say(script.includes("DictationKey") ? { type: "ready" } : { ready: true }));
      return run;
    },
  });
  // Closed in the reverse order of their opening, so the dictation ends while the desktop and the
  // stage that it uses still stand.
  t.after(async () => {
    await dictation.close();
    await desktop.close();
    stage.close();
  });
  dictation.registerOperations(registry);
  const events: BackendEvent[] = [];
  dictation.onEvent((event) => events.push(event));

  const pill = desktop.windows.createPage({
    kind: "overlay",
    file: "overlay/overlay.html",
    bridgeScript: readFileSync(join(BUILD, "bridges", "small-windows-bridge.js"), "utf8"),
  });
  desktop.windows.create({ width: 400, height: 100 }).addView(pill);
  await until(() => !pill.isLoading());

  // Looked up anew at each call and from the end, so that a script which was started again is
  // found by its latest run.
  const run = (kind: "DictationKey" | "DictationPaste") =>
    played.runs.findLast(({ script }) => script.includes(kind))!;
  // Waits until the paste script was sent a request of this kind, then replies under the request's
  // own id. Requests stay in `sent`, so without the ids in `answered` the second "target" of a
  // test would find the first one again.
  const answerPaste = async (action: "target" | "paste", reply: object) => {
    const { id } = await until(() =>
      run("DictationPaste").sent.find((request) => request.action === action && !answered.has(request.id)),
    );
    answered.add(id);
    run("DictationPaste").say({ id, ...reply });
  };
  const answered = new Set<unknown>();
  const store = join(host.dataDir, "windows-dictation-store.json");
  /** As Settings do when they are opened. */
  const checkAgy = () =>
    registry.receiver.request(senderFrom("dashboard"), "zpWindowsDictation.request", [{ action: "agy" }]);
  return {
    dictation,
    events,
    pill,
    stage,
    clipboard,
    run,
    answerPaste,
    store,
    login,
    checkAgy,
    ask: dictation.answer,
  };
}

test("a held key turns the microphone's sound into corrected words in the window in front", async (t) => {
  const road = await openRoad(t, {
    dictations: ["ask git hub for my address please", "words that nobody wants"],
  });
  const { dictation, events, pill, stage, clipboard, run, answerPaste, store, ask } = road;
  // Corrections run before expansions: "ask git hub for my address please" becomes "ask GitHub for
  // my address please", and then "ask GitHub for 12 Main Street please".
  await ask("POST", "/api/dictionary", { phrase: "git hub", replacement: "GitHub" });
  await ask("POST", "/api/expansions", { trigger: "my address", expanded_text: "12 Main Street" });
  await ask("POST", "/api/auto-enter?enabled=true", null);
  // The key script must have been started when this resolves, as the next line speaks through its
  // run without waiting.
  await dictation.setChosen(true);

  run("DictationKey").say({ type: "down" });
  await answerPaste("target", { ok: true, target: "4242" });
  // "for my" stands only in the words as they were heard, since the expansion later turns it into
  // "for 12". So this is met by a partial that comes while the key is still down.
  await until(() => events.some((event) => event.type === "transcript_partial" && /for my/.test(event.text)));
  assert.equal(await pill.run("document.querySelector('.pill').dataset.state"), "listening");
  assert.ok(events.some((event) => event.type === "level" && event.value > 0.5));
  run("DictationKey").say({ type: "up" });
  await answerPaste("paste", { ok: true });
  await until(() => !dictation.isDictating());

  const words = "ask GitHub for 12 Main Street please";
  assert.deepEqual(clipboard, [words]);
  // The id is split off, so that the rest can be compared exactly: the target is the one from the
  // reply above, and `enter` comes from the auto-enter switch.
  const { id: _, ...request } = run("DictationPaste").sent.at(-1)!;
  assert.deepEqual(request, { action: "paste", target: "4242", enter: true });
  const history = (await ask("GET", "/api/history", null))?.data as {
    formatted: string;
    route_reason: string;
  }[];
  assert.deepEqual(
    history.map(({ formatted, route_reason }) => [formatted, route_reason]),
    [[words, "dictionary,expansions"]],
  );
  // At the wrong speed or with gaps, the sound would have another pitch. A busy computer's has a few.
  const hertz = Number(/(\d+) Hz/.exec(stage.calls("agy")[0]!.input.join())?.[1]);
  // When agy noted no pitch, this is NaN, which fails both comparisons and so the test.
  assert.ok(hertz > 350 && hertz < 500, `${hertz} Hz`);

  // With the same login, the check must not lead to a second agy. After the change of login there
  // must be one more, and the count of two at the end shows that the second dictation brings no
  // third.
  await road.checkAgy();
  assert.equal(stage.calls("agy").length, 1);
  road.login.AGY_LOGIN = "another";
  await road.checkAgy();

  // Neither the other app nor the disk takes the next words, so they are shown.
  rmSync(store);
  // Removing the file alone would not stop a save, as the store holds its state in memory and
  // writes the file anew. The folder in its place does.
  mkdirSync(store);
  run("DictationKey").say({ type: "down" });
  await answerPaste("target", { ok: true, target: "4242" });
  // The fourth word. At the third, a quick computer has recorded for less than half a second, which is dropped.
  await until(() => events.some((event) => event.type === "transcript_partial" && /wants/.test(event.text)));
  run("DictationKey").say({ type: "up" });
  await answerPaste("paste", { ok: false, error: "The focused window changed." });
  const card = await until(() => events.find((event) => event.type === "no_target"));
  assert.deepEqual([card.text, card.words], ["words that nobody wants", 4]);
  const error = { type: "error", message: "The focused window changed.", windowsDictation: true };
  // The error has to come after the card, and carries the paste script's own message.
  assert.deepEqual(events.at(-1), error);
  assert.equal(stage.calls("agy").length, 2, "an agy for each login");
});
