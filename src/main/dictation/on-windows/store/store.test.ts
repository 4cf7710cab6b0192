import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../../test/clock.ts";
import { scratchFolder } from "../../../../../test/folders.ts";
import type { DictationRow } from "../../../../common/contract/records/backend.ts";
import type { DictionaryEntry, Expansion } from "../../../../common/contract/records/dictation-lists.ts";
import { createDictationStore } from "./index.ts";

const DAY = 24 * 60 * 60 * 1000;

function openStore(t: TestContext, content?: unknown, maxHistory?: number) {
  const file = join(scratchFolder(t), "data", "store.json");
  if (content !== undefined) {
    mkdirSync(join(file, ".."));
    writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
  }
  const clock = turnedClock();
  const open = () => createDictationStore({ file, clock, log() {}, maxHistory });
  let store = open();
  return {
    file,
    clock,
    reopen() {
      store = open();
    },
    words: (heard: string) => store.applyWords(heard),
    say: (text: string, durationMs = 1000) =>
      store.logDictation({ rawText: text, text, durationMs, releaseToPasteMs: null, changedBy: [] }),
    ask: (method: string, path: string, body?: unknown) => store.handle(method, `/api/${path}`, body),
    /** The answer of a request that must succeed. */
    get<Data>(path: string): Data {
      const answer = store.handle("GET", `/api/${path}`);
      assert.equal(answer?.status, 200, JSON.stringify(answer));
      return answer!.data as Data;
    },
  };
}

test("what can be read of a damaged store survives, and no id comes back", (t) => {
  const { get, ask, words, reopen } = openStore(t, {
    version: 7,
    nextId: { dictionary: 3, expansion: 50 },
    settings: { continuous_dictation: true, auto_enter: "1", later: "kept" },
    dictations: [
      { id: 2, created_at: "2026-01-04T10:00:00.000000+00:00", words: "3", duration_sec: "x", formatted: 5 },
      { id: 2, created_at: "2026-01-04T10:00:00.000000+00:00", formatted: "a second row with that id" },
      { id: "3", created_at: "2026-01-04T10:00:00.000000+00:00" },
      { id: 4 },
      null,
    ],
    dictionary: [
      { id: 10, phrase: "git hub", replacement: "GitHub", enabled: true },
      { id: 11, phrase: " " },
    ],
    expansions: [
      { id: 1, trigger: "gone", expanded_text: "" },
      { id: 2, trigger: "gap", expanded_text: "  ", enabled: 1 },
    ],
    archive: { total: { dictations: 4, words: 8, durationSec: "60" }, utc: { "2026-1-4": {}, x: 1 } },
  });
  assert.deepEqual(
    [get("continuous"), get("auto-enter"), words("git hub").text],
    [{ enabled: true }, { enabled: true }, "GitHub"],
  );
  assert.deepEqual(
    get<DictationRow[]>("history").map((row) => [row.id, row.formatted, row.words, row.duration_sec]),
    [[2, "", 3, 0]],
  );
  const summary = get<Record<string, number>>("stats/summary");
  assert.deepEqual([summary.total_dictations, summary.total_words, summary.total_duration_sec], [5, 11, 60]);

  const add = (path: string, body: object) => (ask("POST", path, body)!.data as { id: number }).id;
  assert.equal(add("dictionary", { phrase: "one" }), 11);
  ask("DELETE", "dictionary/11");
  reopen();
  assert.equal(add("dictionary", { phrase: "two" }), 12);
  assert.equal(add("expansions", { trigger: "three", expanded_text: "3" }), 50);
});

test("a store that is no store is kept beside the new one, and a half-written save is removed", (t) => {
  for (const content of ["{", "[]", "null", "7"]) {
    const { file, get, ask, reopen } = openStore(t, content);
    assert.deepEqual(get("dictionary"), []);
    assert.equal(readFileSync(`${file}.corrupt`, "utf8"), content);
    assert.equal(existsSync(file), false);
    writeFileSync(`${file}.tmp`, "the user's words");
    reopen();
    ask("POST", "dictionary", { phrase: "Wren" });
    assert.deepEqual(readdirSync(join(file, "..")).sort(), ["store.json", "store.json.corrupt"]);
    assert.equal(statSync(file).mode & 0o777, 0o600);
  }
});

test("a change that can't be saved is undone, ids included", (t) => {
  const { file, ask, get } = openStore(t);
  ask("POST", "expansions", { trigger: "sig", expanded_text: "Ada" });
  const before = readFileSync(file, "utf8");
  // A folder in the file's place refuses the rename, also to root.
  rmSync(file);
  mkdirSync(file);
  for (const [method, path, body] of [
    ["POST", "expansions", { trigger: "home", expanded_text: "12 Main Street" }],
    ["PUT", "expansions/1", { expanded_text: "Ada Lovelace" }],
    ["DELETE", "expansions/1"],
    ["POST", "expansions/developer-pack"],
  ] as const) {
    const answer = ask(method, path, body);
    assert.equal(answer?.status, 500, path);
    assert.match(answer!.error!, /EISDIR|ENOTEMPTY|EEXIST/);
  }
  rmSync(file, { recursive: true });
  ask("POST", "auto-enter?enabled=0");
  assert.deepEqual(JSON.parse(readFileSync(file, "utf8")).expansions, JSON.parse(before).expansions);
  assert.equal((ask("POST", "expansions", { trigger: "a", expanded_text: "b" })!.data as Expansion).id, 2);
  assert.equal(get<Expansion[]>("expansions").length, 2);
});

test("a store that the disk refuses to read is not replaced", (t) => {
  const { file, reopen } = openStore(t);
  mkdirSync(file, { recursive: true });
  assert.throws(reopen, /EISDIR/);
});

test("dictations that leave the history stay in the statistics, on the day they were made", async (t) => {
  const { clock, say, get } = openStore(t, undefined, 2);
  say("the oldest words", 30_000);
  await clock.turn(DAY);
  say("hello   world\n", 500);
  say("hello again");
  const last = say("hello world");
  assert.deepEqual([last.id, last.route_reason, last.formatter_route], [4, "as_heard", "agy"]);
  assert.deepEqual(
    get<DictationRow[]>("history?limit=0").map(({ id }) => id),
    [4],
  );
  assert.deepEqual(
    get<DictationRow[]>("history").map(({ id }) => id),
    [4, 3],
  );
  assert.deepEqual(get("stats/summary"), {
    total_dictations: 4,
    total_words: 9,
    total_duration_sec: 32.5,
    est_minutes_saved: 0,
    avg_words_per_dictation: 2.25,
  });
  for (const calendar of ["utc", "local", "LOCAL"]) {
    const days = get<{ date: string; dictations: number; words: number }[]>(
      `stats/daily?days=7&days=3&tz=${calendar}`,
    );
    assert.deepEqual(
      days.map(({ date, dictations, words }) => [date, dictations, words]),
      [
        ["2026-01-04", 0, 0],
        ["2026-01-05", 1, 3],
        ["2026-01-06", 3, 6],
      ],
    );
  }
  assert.equal(get<unknown[]>("stats/daily?days=-4").length, 1);
  assert.equal(get<unknown[]>("stats/daily?days=5000").length, 3660);
});

test("the time saved is typing time less speaking time", (t) => {
  const saved = (words: number, ms: number) => {
    const { say, get } = openStore(t);
    say("word ".repeat(words), ms);
    return get<{ est_minutes_saved: number }>("stats/summary").est_minutes_saved;
  };
  assert.deepEqual([saved(100, 30_000), saved(10, 60_000)], [2, 0]);
});

test("popular words and phrases leave out the common ones, and the first said wins a tie", (t) => {
  const { say, get } = openStore(t);
  say("Alpha beta");
  say("beta alpha. The big dog and cat, it's Ada's");
  assert.deepEqual(get("stats/words?limit=3"), [
    { word: "alpha", count: 2 },
    { word: "beta", count: 2 },
    { word: "big", count: 1 },
  ]);
  assert.deepEqual(
    get<{ phrase: string }[]>("stats/phrases").map(({ phrase }) => phrase),
    ["alpha beta", "beta alpha", "big dog", "alpha the big", "dog and cat", "cat it's ada's"],
  );
});

test("the Dictionary corrects whole words, the longest first, and never a name that it has just written", (t) => {
  const { ask, words } = openStore(t);
  for (const [phrase, replacement] of [
    ["env", "environment"],
    ["dot env", ".env"],
    ["api", "interface"],
    ["price", "$& $1"],
    ["naïve", "NAIVE"],
    ["taught", ""],
    ["off", "on"],
    ["प्रिय", "dear"],
  ])
    ask("POST", "dictionary", { phrase, replacement });
  ask("PUT", "dictionary/7", { enabled: false });
  ask("POST", "dictionary/global", {
    entries: [
      { phrase: "API", replacement: "never" },
      { phrase: "off", replacement: "away" },
      { phrase: "taught", replacement: "learnt" },
      { phrase: "x".repeat(101), replacement: "y" },
      "no entry",
    ],
  });
  for (const [heard, written] of [
    ["open Dot Env and env", "open .env and environment"],
    ["the api.", "the interface."],
    ["rapid re-api api_key", "rapid re-api api_key"],
    ["the price", "the $& $1"],
    ["NAÏVE", "NAIVE"],
    ["taught off", "learnt away"],
    ["प्रिय प्रिया", "dear प्रिया"],
  ])
    assert.equal(words(heard!).text, written);
  assert.deepEqual(words("nothing here").changedBy, []);
});

test("an expansion takes the place of its phrase, and of a whole dictation with its full stop", (t) => {
  const { ask, words } = openStore(t);
  for (const [trigger, expanded_text] of [
    ["sig", "Ada"],
    ["sig long", "Ada, who says sig"],
    ["really?", "Yes."],
    ["straße", "Street"],
  ])
    ask("POST", "expansions", { trigger, expanded_text });
  ask("POST", "dictionary", { phrase: "signature", replacement: "sig" });
  for (const [heard, text, changedBy] of [
    [" Sig . ", "Ada", ["expansions"]],
    ["really?", "Yes.", ["expansions"]],
    ["end with sig long, then sig.", "end with Ada, who says sig, then Ada.", ["expansions"]],
    ["signature", "Ada", ["dictionary", "expansions"]],
    ["design", "design", []],
  ] as const)
    assert.deepEqual(words(heard), { text, changedBy });
  ask("PUT", "expansions/1", { enabled: "off" });
  assert.equal(words("sig").text, "sig");
});

test("the lists refuse what they can't hold, in words for the user", (t) => {
  const { ask } = openStore(t);
  ask("POST", "dictionary", { phrase: "Öl", replacement: "oil" });
  ask("POST", "expansions", { trigger: "home", expanded_text: "12 Main Street" });
  const long = "🙂".repeat(100);
  const entry = (phrase: string, replacement = "") =>
    ["POST", "dictionary", { phrase, replacement }] as const;
  const expansion = (trigger: string, expanded_text: string) =>
    ["POST", "expansions", { trigger, expanded_text }] as const;
  for (const [[method, path, body], status, detail] of [
    [entry(" "), 400, "Phrase is required"],
    [entry(`${long}x`), 400, "Phrase must be 100 characters or fewer"],
    [entry("a", `${long}x`), 400, "Replacement must be 100 characters or fewer"],
    [entry("Ärger", "äRGER"), 400, "Phrase and replacement are the same"],
    [entry("ÖL"), 400, "'ÖL' is already in your dictionary"],
    [["PUT", "dictionary/9", {}], 400, "Entry not found"],
    [["DELETE", "dictionary/9"], 404, "Entry not found"],
    [expansion("", "x"), 400, "Spoken phrase is required"],
    [expansion("x", " "), 400, "Expanded text is required"],
    [expansion("x", "y".repeat(10_001)), 400, "Expanded text must be 10,000 characters or fewer"],
    [expansion("straße", "STRASSE"), 400, "Spoken phrase and expanded text are the same"],
    [expansion("Home", "x"), 400, "'Home' is already in your expansions"],
    [["PUT", "expansions/9", {}], 400, "Expansion not found"],
    [["DELETE", "expansions/9"], 404, "Expansion not found"],
  ] as const)
    assert.deepEqual(ask(method, path, body), { status, data: { detail } });
  // Only A to Z are alike in both cases, as in the backend program's database.
  for (const [method, path, body] of [entry("öl"), entry(long), entry("cafe", "café")])
    assert.equal(ask(method, path, body)?.status, 200);
});

test("the developer pack leaves the user's own phrases alone, and what they rewrote stays", (t) => {
  const { ask, get } = openStore(t);
  const pack = "expansions/developer-pack";
  ask("POST", "expansions", { trigger: "TODO comment", expanded_text: "mine" });
  const added = ask("POST", pack)!.data as { added: Expansion[]; skipped: number };
  assert.deepEqual([added.added.length, added.skipped], [10, 1]);
  assert.equal((ask("POST", pack)!.data as typeof added).skipped, 11);
  const [first, second] = added.added;
  ask("PUT", `expansions/${first!.id}`, { enabled: false });
  ask("PUT", `expansions/${second!.id}`, { expanded_text: "console.debug()" });
  assert.equal(get<{ installed: number }>(pack).installed, 9);
  assert.deepEqual(ask("DELETE", pack)!.data, { deleted: 9 });
  assert.deepEqual(
    get<Expansion[]>("expansions").map(({ expanded_text }) => expanded_text),
    ["console.debug()", "mine"],
  );
  assert.deepEqual(ask("DELETE", pack)!.data, { deleted: 0 });
});

test("a request is answered or refused as the backend program does it", (t) => {
  const { ask, get } = openStore(t);
  ask("POST", "dictionary", { phrase: "Wren" });
  const wrong = (method: string, path: string, body?: unknown) => {
    const { status, data } = ask(method, path, body)!;
    const { detail } = data as { detail: string | { type: string; loc: string[] }[] };
    return [
      status,
      ...(typeof detail === "string" ? [detail] : detail.map(({ type, loc }) => `${type} ${loc}`)),
    ];
  };
  for (const [method, path, body, expected] of [
    ["GET", "dictionary/1", undefined, [405, "Method Not Allowed"]],
    ["PATCH", "history", undefined, [405, "Method Not Allowed"]],
    ["PUT", "dictionary/global", undefined, [422, "int_parsing path,entry_id"]],
    ["PUT", "expansions/1.5", "broken", [422, "int_parsing path,expansion_id"]],
    ["POST", "dictionary", undefined, [422, "missing body"]],
    ["POST", "dictionary", [], [422, "model_attributes_type body"]],
    ["POST", "dictionary", { phrase: "a", replacement: null }, [422, "string_type body,replacement"]],
    ["POST", "expansions", { trigger: 7 }, [422, "string_type body,trigger", "missing body,expanded_text"]],
    ["POST", "dictionary/global", { entries: "x" }, [422, "list_type body,entries"]],
    ["PUT", "dictionary/1", { enabled: 2 }, [422, "bool_parsing body,enabled"]],
    ["GET", "history?limit=ten", undefined, [422, "int_parsing query,limit"]],
    ["POST", "continuous?enabled=perhaps", undefined, [422, "bool_parsing query,enabled"]],
  ] as const)
    assert.deepEqual(wrong(method, path, body), expected, `${method} ${path}`);

  assert.equal(ask("GET", "history/"), null);
  assert.equal(ask("GET", "meetings"), null);
  const { source, ...entry } = get<DictionaryEntry[]>("dictionary")[0]!;
  assert.deepEqual([source, ask("PUT", "dictionary/1", {})!.data], ["manual", entry]);
  assert.deepEqual(ask("POST", "continuous")!.data, { enabled: false });
  assert.deepEqual(ask("post", "auto-enter?enabled=Yes")!.data, { enabled: true });
});
