import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { toneFile } from "../../src/main/dictation/agy/sound.fixture.ts";
import { type OpenApp, openApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { until } from "../until.ts";
import { passSetup, visit } from "./visitor.ts";

const WORDS = "Ask Zofia about the invoice.";

/** On a busy computer the speech engine answers only after the window has opened. */
const knowsItsEngine = ({ computer }: OpenApp) =>
  until(() => computer.log().includes("speech probe answered"), "the speech engine's answer");

test("a newcomer chooses dictation in set-up, finds what was said, and teaches it a word", async (t) => {
  const open = await openApp(t, { signedIn: false, dictation: true });
  const { backend, home } = open.computer;
  // The window is opened anew, since one that opens now surely knows of the speech engine.
  await knowsItsEngine(open);
  open.app.mainWindow.window()!.close();
  await until(() => !open.app.mainWindow.window(), "the window has gone");
  await open.app.router.openDashboard();
  const newcomer = await visit(await open.pane("onboarding"));
  await newcomer.sees("#authName:focus");
  await newcomer.fill("Grace Hopper", "grace@example.com", "a bug in relay 70");
  await passSetup(open);
  await newcomer.sees("#dictationTitle:focus");
  await newcomer.use("[aria-label='Set up dictation']");
  await newcomer.choose("Continue");

  const visitor = await visit(await open.dashboard());
  await visitor.use(".rail [data-view=dictation]");
  await visitor.reads(".t-empty", "Nothing dictated yet");
  // The app listens to the dictation key only once the user has chosen dictation.
  backend.play({
    dictations: [{ text: WORDS, msPerWord: 20 }],
    transcript: { text: "Welcome, everybody.", duration_sec: 65 },
  });
  await visitor.reads("summary", WORDS);

  await visitor.use(".dictation-tools [data-value=dictionary]");
  await visitor.choose("Add word");
  await visitor.sees(".dictation-sheet input:focus");
  await visitor.fill("Sofia", "Zofia");
  await visitor.reads(".dictation-row", "SofiaZofia");

  await visitor.use(".dictation-tools [data-value=transcribe]");
  const sound = join(home, "talk.wav");
  writeFileSync(sound, toneFile(60_000));
  await visitor.choose("Transcribe audio…");
  await answerDialog(open.app.desktop, "Choose audio files to transcribe", [sound]);
  await visitor.reads(".dictation-transcript", "Welcome, everybody.");
  await visitor.use("[aria-label='Play talk.wav']");
  await visitor.sees("[aria-label='Pause talk.wav']");
  assert.deepEqual(await visitor.texts(".toast[data-kind=error]"), []);
  assert.doesNotMatch(open.computer.log(), /\[(error|fatal|pages)\]/);
});

test("an update's new speech model is waited for, and then the dashboard opens by itself", async (t) => {
  const open = await openApp(t, { dictation: true });
  await knowsItsEngine(open);
  const appleSpeech = { macos_ok: true, available: true, locale: "en_US" };
  const status = { present: false, ready: false, progress: { active: true, pct: 40 }, appleSpeech };
  open.computer.backend.play({ answers: { "GET /api/model/status": { status: 200, data: status } } });
  // An early onboarding left this file. It set dictation up for everybody.
  writeFileSync(join(open.computer.dataDir, "onboarded.json"), '{"at":0}');
  await open.app.router.openDashboard();

  const visitor = await visit(await open.pane("onboarding"));
  await visitor.reads("#screen-models", "Downloading Apple's speech model for English40%");
  open.computer.backend.play({});
  await open.dashboard();
});
