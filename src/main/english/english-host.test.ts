import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { DictionarySense, ToOverlay } from "../../common/contract/records/english.ts";
import type { WebView, WebViewDevTools } from "../../platform/web-view.ts";
import { createEnglishHost } from "./english-host.ts";
import { openWordsStore } from "./words-store.ts";

const LINE = "They might spread the work out";
const SENSE: DictionarySense = { word: "spread", type: "verb", meaning: "Open out.", example: "" };
const reply = (word: string, meaning = "By the AI") => JSON.stringify({ word, meaning });

/** One tab, whose page is played by the test: it reads what the page is told, and speaks for it. */
async function openHost(t: TestContext, dictionary: Record<string, DictionarySense> = {}) {
  const folder = scratchFolder(t);
  const file = join(folder, "words.json");
  const clock = turnedClock();
  const told: ToOverlay[] = [];
  const asked: { prompt: string; stop: AbortSignal; answer(text: string): void; fail(error: Error): void }[] =
    [];
  let say = (_: unknown) => {};
  const tools: Partial<WebViewDevTools> = {
    isOpen: () => true,
    keepDrawing() {},
    close() {},
    on(_, listener) {
      say = listener;
      return () => {};
    },
    async send(method, parameters) {
      if (method === "Page.getFrameTree")
        return { frameTree: { frame: { id: "top", loaderId: "first", url: "video" } } };
      if (method === "Page.createIsolatedWorld") return { executionContextId: 5 };
      if (method === "Runtime.callFunctionOn")
        told.push((parameters as { arguments: { value: ToOverlay }[] }).arguments[0]!.value);
      return {};
    },
  };
  const view = { state: () => ({ url: "video" }), openDevTools: async () => tools } as unknown as WebView;
  const host = createEnglishHost({
    clock,
    store: openWordsStore({ file, clock, report: () => assert.fail() }),
    script: "",
    css: "",
    theme: () => "light",
    isVideoPage: (address) => address === "video",
    lookInDictionary: async (word) => dictionary[word] ?? null,
    askAi(prompt, stop) {
      const { promise, resolve, reject } = Promise.withResolvers<string>();
      asked.push({ prompt, stop, answer: resolve, fail: reject });
      return promise;
    },
    onSettings() {},
  });
  host.setSettings({ enabled: true });
  host.tabChanged(view);
  await clock.turn(0);
  const hear = async (message: object | string, executionContextId = 5) => {
    const payload = typeof message === "string" ? message : JSON.stringify(message);
    say({ name: "tellTamselEnglish", payload, executionContextId });
    await clock.turn(0);
  };
  return {
    host,
    clock,
    asked,
    hear,
    file,
    click: (requestId: number, word: string, line = LINE) =>
      hear({
        type: "lookup",
        requestId,
        word,
        line,
        start: 3,
        context: [line],
        videoId: "one",
        title: "Baking",
      }),
    /** The answers to one click. */
    answers: (requestId: number) =>
      told.flatMap((news) => ("requestId" in news && news.requestId === requestId ? [news] : [])),
    words: () => host.settings() && openWordsStore({ file, clock, report: () => assert.fail() }).history(),
  };
}

test("an AI that hangs holds up one word for its time, and of those that wait only the latest is asked", async (t) => {
  const { clock, click, asked, answers, words } = await openHost(t, { work: { ...SENSE, word: "work" } });
  await click(1, "spread");
  await click(2, "work");
  await click(3, "out");
  assert.equal(asked.length, 1);
  await clock.turn(45_000);
  assert.deepEqual(answers(1).at(-1), {
    type: "lookup-failed",
    requestId: 1,
    text: "The AI took too long to answer.",
    entry: null,
  });
  assert.ok(asked[0]!.stop.aborted);
  assert.match(asked[1]!.prompt, /clicked: out/);
  asked[1]!.answer(`Sure: \`\`\`json\n${reply("spread ... out")}\n\`\`\``);
  await clock.turn(0);
  assert.deepEqual(
    answers(3).map((news) => news.type === "meaning" && news.entry.word),
    [false, "spread ... out"],
  );
  // The second word's AI answer is no longer wanted, but the dictionary had answered before.
  assert.deepEqual(
    answers(2).map(({ type }) => type),
    ["dictionary"],
  );
  assert.deepEqual(
    words()[0]!.words.map(({ word, ai }) => [word, ai]),
    [
      ["work", false],
      ["spread ... out", true],
    ],
  );
});

test("the dictionary's meaning never takes the place of the AI's, which is asked once for each line", async (t) => {
  const { click, asked, answers, clock, words, host } = await openHost(t, { spread: SENSE });
  await click(1, "spread");
  asked[0]!.answer(reply("spread"));
  await clock.turn(0);
  await click(2, "Spread");
  assert.deepEqual(
    answers(2).map(({ type }) => type),
    ["meaning"],
  );
  await click(3, "spread", "Spread the butter");
  asked[1]!.fail(new Error("No credit."));
  await clock.turn(0);
  assert.deepEqual(answers(3).at(-1), {
    type: "lookup-failed",
    requestId: 3,
    text: "No credit.",
    entry: null,
  });
  assert.deepEqual(
    words()[0]!.words.map(({ meaning, line }) => [meaning, line]),
    [["By the AI.", LINE]],
  );

  await click(4, "work");
  host.setSettings({ enabled: false });
  asked[2]!.answer(reply("work"));
  await clock.turn(0);
  assert.equal(words()[0]!.words.length, 1, "it was turned off meanwhile");
});

test("only sound messages of the overlay's own world count", async (t) => {
  const { hear, click, asked, words } = await openHost(t);
  const lookup = { type: "lookup", requestId: 1, word: "work", line: LINE, videoId: "one" };
  const entry = { word: "spread out", meaning: "Share.", line: LINE, videoId: "one" };
  await hear(lookup, 6);
  await hear("{");
  await hear({ ...lookup, context: ["x".repeat(4000)] });
  for (const wrong of [{ word: "net" }, { videoId: "a b" }, { requestId: 0 }, { line: {} }])
    await hear({ ...lookup, ...wrong });
  await hear({ type: "restore", entry: { ...entry, line: "Another line" }, title: "" });
  assert.deepEqual([asked.length, words()], [0, []]);
  await hear({ type: "restore", entry, title: "Baking" });
  await hear({ type: "remove", videoId: "one", word: "work" });
  assert.equal(words()[0]!.title, "Baking");
  await hear({ type: "remove", videoId: "one", word: "Spread out." });
  assert.deepEqual(words(), []);
  await click(1, "work");
  assert.equal(asked.length, 1);
});

test("a file that can't be read is set aside before anything is written, and an old one gives its switch", (t) => {
  const clock = turnedClock();
  const reports: string[] = [];
  const entry = { word: "tea", meaning: "A drink.", line: "", videoId: "one" };
  const cases: [content: string, enabled: boolean, kept: boolean][] = [
    ["{broken", false, true],
    ['{"version": 3, "enabled": true}', true, true],
    ['{"version": 1, "enabled": true, "words": {"tea": {}}}', true, false],
  ];
  for (const [content, enabled, kept] of cases) {
    const folder = scratchFolder(t);
    const file = join(folder, "words.json");
    writeFileSync(file, content);
    const store = openWordsStore({ file, clock, report: (_, error) => reports.push(String(error)) });
    assert.deepEqual([store.settings().enabled, readFileSync(file, "utf8")], [enabled, content]);
    store.save(entry, "");
    const others = readdirSync(folder).filter((name) => name !== "words.json");
    assert.deepEqual(
      others.map((name) => readFileSync(join(folder, name), "utf8")),
      kept ? [content] : [],
    );
    assert.equal(JSON.parse(readFileSync(file, "utf8")).version, 2);
  }
  assert.equal(reports.length, 2);
});

test("a long history loses its oldest words, and a video goes with its last one", (t) => {
  const clock = turnedClock();
  const file = join(scratchFolder(t), "words.json");
  const row = (word: string, videoId: string, at: number) => ({ word, meaning: "M.", line: "", videoId, at });
  const words = Array.from({ length: 3000 }, (_, at) =>
    row(`w${at}`, at === 0 ? "oldest" : `v${at % 499}`, at + 1),
  );
  const videos = Object.fromEntries(words.map(({ videoId, at }) => [videoId, { title: "", at }]));
  writeFileSync(file, JSON.stringify({ version: 2, videos, words: { ...words } }));
  const store = openWordsStore({ file, clock, report: () => assert.fail() });
  assert.equal(store.history().at(-1)!.videoId, "oldest");
  store.save(row("new", "v1", 0), "Title");
  const history = store.history();
  assert.equal(
    history.reduce((sum, { words }) => sum + words.length, 0),
    3000,
  );
  assert.deepEqual(
    [history[0]!.title, history.some(({ videoId }) => videoId === "oldest")],
    ["Title", false],
  );
  for (const videoId of ["x1", "x2"]) store.save(row("new", videoId, 0), "");
  assert.equal(store.history().length, 500);
});
