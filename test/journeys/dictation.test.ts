import assert from "node:assert/strict";
import { test } from "node:test";
import type { DictationRow } from "../../src/common/contract/records/backend.ts";
import { writeWhole } from "../../src/main/base/files/whole-file.ts";
import { provideSpeechHelper } from "../../stand-ins/launchers.ts";
import { newComputer } from "../app.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { visit } from "./visitor.ts";

/** The height of the hands-free pill, with the room for its shadow. */
const HANDS_FREE_HEIGHT = 68;
const WORDS = "Please tell the team that the tests are green.";

test("a dictation shows over another program without taking a key, and ends in History or on its card", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const computer = await newComputer(t, {
    env: { ...display.env, ZP_APPLE_SPEECH_HELPER: provideSpeechHelper() },
  });
  t.after(display.close);
  writeWhole(`${computer.dataDir}/onboarded.json`, '{"at":0,"flow":2,"dictation":true}');
  const open = await computer.open();
  const { host, backend } = open.app;
  const pageOf = (kind: string) =>
    until(() => host.pages.all().find((page) => page.kind === kind && !page.isLoading()), `the ${kind} page`);
  const [, words] = await Promise.all([pageOf("overlay"), pageOf("transcript")]);
  const history = async () => (await backend.backendRequest("GET", "/api/history")).data as DictationRow[];
  const editor = await display.openEditor();

  let typed = "";
  let goesOn = true;
  const typing = (async () => {
    while (goesOn) {
      await display.xdotool("type", "--delay", 15, "abcdefghij");
      typed += "abcdefghij";
    }
  })();
  t.after(() => {
    goesOn = false;
  });
  computer.backend.play({ dictations: [{ text: WORDS, handsFree: true }] });
  const pill = await until(
    async () => (await display.windows()).find(({ height }) => height === HANDS_FREE_HEIGHT),
    "the pill with its buttons",
  );
  await (await visit(words)).reads("[role=status]", WORDS);
  await display.picture("pill-over-another-program");
  assert.equal(pill.x + pill.width / 2, 1280 / 2);
  await display.click(pill.x + pill.width - 32, pill.y + pill.height / 2);
  await until(async () => (await history()).length === 1, "the dictation is in History");
  await until(async () => (await display.windows()).length === 1, "only the main window is left");
  goesOn = false;
  await typing;
  assert.ok(await editor.hasKeyboard());
  await until(() => editor.typed() === typed, "every key reaches the other program");

  computer.backend.play({ dictations: [{ text: WORDS, ending: "no-target", msPerWord: 20 }] });
  await display.cardUnder(640, 640, 450);
  const card = await visit(await pageOf("card"));
  await card.reads(".card__text", WORDS);
  await display.picture("dictation-card-over-another-program");
  await card.page.run("document.querySelector('.card .t-btn').click()");
  await card.reads(".card .t-btn", "Copied");
  assert.ok(await editor.hasKeyboard());

  const starts = computer.backend.starts().length;
  await (await open.dashboard()).run("zpDash.disableDictation()");
  await until(() => !host.pages.all().some(({ kind }) => kind === "overlay"), "the pill's page is gone");
  await until(() => computer.backend.starts().length > starts && backend.status.current() === "ready");
  const requests = () => computer.backend.requests();
  await until(
    () => requests().includes("POST /api/active?active=false"),
    "the new backend listens to nobody",
  );
  assert.deepEqual(
    requests().filter((asked) => /active=true|hotkey.start|model.download/.test(asked)),
    [],
  );
});
