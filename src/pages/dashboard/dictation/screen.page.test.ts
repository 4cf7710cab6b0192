import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { DictationRow } from "../../../common/contract/records/backend.ts";
import type { DictionaryEntry, Expansion } from "../../../common/contract/records/dictation-lists.ts";
import { bridge, control, openDashboard, texts, toast } from "../settings/settings.fixture.ts";
import { howWritten } from "./history-row.ts";
import { QUICK_ADD_EVENT } from "./quick-add.ts";

const at = (daysAgo: number, time = "11:39") => {
  const day = new Date();
  day.setDate(day.getDate() - daysAgo);
  day.setHours(...(time.split(":").map(Number) as [number, number]), 0, 0);
  return day.toISOString();
};

const spoken = (
  id: number,
  formatted: string,
  changes: Partial<DictationRow> = {},
): Partial<DictationRow> => ({
  id,
  formatted,
  raw: formatted.toLowerCase(),
  words: formatted.split(" ").length,
  duration_sec: 2.5,
  created_at: at(0),
  formatter_route: "fast",
  route_reason: "rules:short_text",
  format_ms: 999,
  release_to_paste_ms: 800,
  ...changes,
});

/** The backend's lists, which the page may change. `refuse` fails every request but the reads. */
async function open(tab: string, changes = {}) {
  const world = {
    refuse: "",
    transcribe: (_path: string): unknown => ({ status: 501 }),
    transcriptions: [
      {
        id: "t1",
        filename: "call.m4a",
        text: "Welcome.",
        duration_sec: 65,
        created_at: new Date().toISOString(),
      },
    ],
    history: [
      spoken(3, "Send the invoice on Thursday."),
      spoken(2, "", { raw: "mumbled", created_at: at(1) }),
      { id: 1, created_at: "long ago", duration_sec: null, formatted: null } as never,
    ] as Partial<DictationRow>[],
    dictionary: [
      { id: 2, phrase: "mac book", replacement: "MacBook", pronunciation_aliases: ["mack book"] },
      { id: 1, phrase: "Zofia", replacement: "" },
    ] as DictionaryEntry[],
    expansions: [
      { id: 1, trigger: "my address", expanded_text: "12 Main Street\nLondon", enabled: 1, source: "manual" },
    ] as Expansion[],
  };
  Object.assign(world, changes);
  const sent: string[] = [];
  const request = (method: string, path: string, body?: Record<string, unknown>) => {
    const [, list, id] = path.split(/\/api\/|\/|\?/).filter((part, index) => index === 0 || part);
    if (method !== "GET") sent.push(`${method} ${path} ${JSON.stringify(body ?? null)}`);
    if (method !== "GET" && world.refuse) return { status: 400, data: { detail: world.refuse } };
    if (path === "/api/transcribe") return world.transcribe(String(body?.path));
    if (path.endsWith("developer-pack")) {
      if (method === "POST") world.expansions.push({ ...world.expansions[0]!, id: 9, source: "devpack:v1" });
      return { status: 200, data: { total: 11, added: [{}], skipped: 10 } };
    }
    const rows = world[list as "history"] as { id?: number }[] | undefined;
    if (!rows) return { status: 0 };
    if (method === "POST") rows.unshift({ id: 7, ...body });
    if (method === "PUT") Object.assign(rows.find((row) => row.id === Number(id))!, body);
    return {
      status: 200,
      data: method === "GET" ? structuredClone(rows) : (rows.find((row) => row.id === Number(id)) ?? rows[0]),
    };
  };
  const frame = await openDashboard({
    features: { dictation: true, dictationOffered: true },
    prepare: () => bridge.answer("request" as never, request as never),
  });
  await frame.showView(tab as never);
  return { world, sent };
}

test("History groups the dictations by day, opens each to its words, and takes new ones at the top", async () => {
  await open("history");
  await until(() => texts("summary").length === 3);
  assert.deepEqual(texts(".dictation-history h2"), ["Today", "Yesterday", "Earlier"]);
  assert.deepEqual(texts("summary"), [
    "11:39 AMSend the invoice on Thursday.5 words, 2.5 s",
    "11:39 AMmumbled1 word, 2.5 s",
    "(empty)0 words, 0.0 s",
  ]);
  await person.click(document.querySelector("summary")!);
  await until(() => texts(".dictation-entry__route").length === 1);
  assert.deepEqual(texts(".dictation-entry__route"), [
    "Formatted by Fast path, rules · short text, 999ms. Pasted 0.8s after you let go.",
  ]);
  await person.click(document.querySelector(".dictation-entry__bar [data-value=raw]")!);
  assert.deepEqual(texts(".dictation-entry__words"), ["send the invoice on thursday."]);
  await picture("dictation-history");
  await assertAccessible("an open dictation");

  bridge.push("onEvent", { type: "dictation", ...spoken(4, "Newest") });
  assert.equal(texts("summary")[0], "11:39 AMNewest1 word, 2.5 s");
  assert.deepEqual(texts("details[open] .dictation-entry__words"), ["send the invoice on thursday."]);
});

test("a list that can't be read is not called empty, and comes by itself once it can", async () => {
  const { world } = await open("expansions", { expansions: undefined });
  const notes = () =>
    [...document.querySelectorAll<HTMLElement>(".t-empty")].filter((note) => note.checkVisibility());
  await until(() => notes().length === 1);
  assert.match(notes()[0]!.textContent, /could not be read/);
  await assertAccessible("a list that could not be read");

  world.expansions = [];
  bridge.push("onEvent", { type: "backend_ready" });
  await until(() => notes()[0]?.textContent.includes("No expansions yet"));
  assert.equal(notes().length, 1);
});

test("a search hides what doesn't match, and stays with its tab", async () => {
  await open("history");
  await until(() => texts("summary").length === 3);
  const field = control<HTMLInputElement>("Search dictations");
  await person.click(field);
  await person.type("INVOICE");
  assert.deepEqual([texts("summary").length, texts(".dictation-history h2")], [1, ["Today"]]);
  await person.type("x");
  assert.deepEqual(texts(".dictation-no-match h2"), ["No matches for “INVOICEx”"]);
  await person.click(document.querySelector(".dictation-tools [data-value=dictionary]")!);
  await until(() => texts(".dictation-row").length === 2);
  assert.equal(field.value, "");
  await person.click(document.querySelector(".dictation-tools [data-value=history]")!);
  assert.equal(texts("summary").length, 3);
});

test("a word is added, refused in its sheet, and deleted only after a question", async () => {
  const { world, sent } = await open("dictionary");
  await until(() => texts(".dictation-row").length === 2);
  assert.deepEqual(texts(".dictation-row"), ["mac bookMacBookAlso corrects “mack book”", "ZofiaVocabulary"]);
  await picture("dictation-dictionary");
  await assertAccessible("the Dictionary");

  window.dispatchEvent(
    new CustomEvent(QUICK_ADD_EVENT, { detail: { text: "k8s ".repeat(40), truncated: true } }),
  );
  await until(() => texts("[role=alert]").length === 1);
  assert.match(texts("[role=alert]")[0]!, /longer than 100 characters/);
  await person.type("git hub");
  world.refuse = "'git hub' is already in your dictionary";
  await person.press("Enter");
  await until(() => texts("[role=alert]")[0] === world.refuse);
  await assertAccessible("a refused word");
  world.refuse = "";
  await person.press("Enter");
  await until(() => texts(".dictation-row").length === 3 && texts(".t-dialog").length === 0);
  assert.equal(sent.at(-1), 'POST /api/dictionary {"phrase":"git hub","replacement":""}');

  await person.click(control("Delete “mac book → MacBook”"));
  await until(() => document.activeElement?.closest(".t-dialog"));
  await person.press("Enter");
  assert.equal(sent.length, 2);
  await until(() => texts(".t-dialog").length === 0);
  await person.click(control("Delete “mac book → MacBook”"));
  await person.click(control("Delete", ".t-dialog"));
  await until(() => texts(".dictation-row").length === 2);
  assert.equal(texts(".dictation-tools [data-value=dictionary]")[0], "Dictionary2");
});

test("an expansion that can't be switched goes back, and the pack's button follows the list", async () => {
  const { world } = await open("expansions");
  await until(() => texts(".dictation-row").length === 1);
  assert.deepEqual(texts(".dictation-row__sub"), [
    "Ready-made shortcuts for coding. Adds 11 expansions you can edit or delete like any other.",
    "12 Main Street…",
  ]);
  const toggle = control("Use “my address”");
  world.refuse = "Out of reach.";
  await person.click(toggle);
  await until(() => toast() === "Out of reach." && !toggle.disabled);
  assert.equal(toggle.ariaChecked, "true");
  world.refuse = "";
  await person.click(toggle);
  await until(() => texts(".dictation-row .t-badge")[0] === "Off");
  await picture("dictation-expansions");
  await assertAccessible("the Expansions");

  await person.click(control("Add pack"));
  await until(() => texts(".t-inline-ok").length === 1);
  assert.deepEqual(texts(".t-inline-ok"), ["Added 1 expansion (10 already existed)"]);
  control("Remove pack");
});

test("an expansion that was begun is there again, until it is added", async () => {
  await open("expansions");
  await until(() => texts(".dictation-row").length === 1);
  async function openSheet(): Promise<string[]> {
    await until(() => texts(".t-dialog").length === 0);
    await person.click(control("Add expansion"));
    const fields = [...document.querySelectorAll<HTMLInputElement>(".dictation-sheet .t-field")];
    return fields.map(({ value }) => value);
  }
  await openSheet();
  await person.type("my sign-off");
  await person.press("Tab");
  await person.type("Best regards");
  await person.press("Escape");
  assert.deepEqual(await openSheet(), ["my sign-off", "Best regards"]);
  await person.press("Enter");
  await until(() => texts(".dictation-row").length === 2);
  assert.deepEqual(await openSheet(), ["", ""]);
});

test("files are transcribed one batch after another, and one that fails costs no other", async () => {
  const { world, sent } = await open("transcribe");
  await until(() => texts(".dictation-row").length === 1);
  assert.deepEqual(texts(".dictation-row__title"), ["call.m4a1m 5s, just now"]);
  await picture("dictation-transcription");
  await assertAccessible("the transcriptions");

  const release = [] as (() => void)[];
  world.transcribe = (path) =>
    new Promise((resolve) =>
      release.push(() =>
        resolve(path.includes("bad") ? { status: 400, data: { detail: "No sound." } } : { status: 200 }),
      ),
    );
  const picks = [
    ["/a/one.wav", "/a/bad.wav", "/a/three.wav"],
    ["/a/four.wav"],
    ["/a/five.wav", "/a/bad.wav"],
  ];
  bridge.answer("pickFile", () => ({ ok: true, path: "", paths: picks.shift()! }));
  await person.click(control("Transcribe audio…"));
  await person.click(control("Transcribe audio…"));
  const line = () => texts("[role=status] .dictation-row__title")[0];
  const steps = ["“one.wav” (1 of 3)", "“bad.wav” (2 of 3)", "“three.wav” (3 of 3)", "“four.wav”"];
  for (const step of steps) {
    await until(() => line() === `Transcribing ${step}` && release.length === 1);
    if (step.includes("three")) assert.equal(toast(), "Transcription failed for bad.wav: No sound.");
    release.pop()!();
  }
  await until(() => toast() === "Audio transcribed successfully" && line() === undefined);
  assert.equal(sent.filter((request) => request.startsWith("POST /api/transcribe")).length, 4);

  await person.click(control("Transcribe audio…"));
  for (const step of ["“five.wav” (1 of 2)", "“bad.wav” (2 of 2)"]) {
    await until(() => line() === `Transcribing ${step}` && release.length === 1);
    release.pop()!();
  }
  await until(() => line() === undefined);
  assert.equal(toast(), "Transcription failed for bad.wav: No sound.");
});

test("a transcription that plays shows Pause, also when its list was drawn anew just after the press", async () => {
  const address = Promise.withResolvers<object>();
  await open("transcribe", { transcriptions: [{ id: "t1", filename: "call.m4a", audio_path: "/call.m4a" }] });
  bridge.answer("recordingAddress", (() => address.promise) as never);
  await until(() => texts(".dictation-row").length === 1);
  const pressed = control("Play call.m4a");
  await person.click(pressed);
  bridge.push("onEvent", { type: "transcription_complete" });
  await until(() => !pressed.isConnected);
  Object.assign(window, {
    Audio: class extends EventTarget {
      play() {}
    },
  });
  address.resolve({ ok: true, url: "call" });
  await until(() => document.querySelector("[aria-label='Pause call.m4a']"));
});

test("how the words were written is told in one sentence", () => {
  const agy = (route_reason: string, raw = "mac book") =>
    howWritten({ formatter_route: "agy", route_reason, raw, formatted: "MacBook" });
  assert.deepEqual(
    [
      agy("dictionary,expansions"),
      agy("expansions"),
      agy("unknown"),
      agy("as_heard"),
      agy("unknown", "MacBook "),
      howWritten({ formatter_route: "none", format_ms: 1250 }),
      howWritten({}),
    ],
    [
      "Written by agy, then your Dictionary and Expansions changed it.",
      "Written by agy, then your Expansions changed it.",
      "Written by agy, then your Dictionary or Expansions changed it.",
      "Written by agy, as heard.",
      "Written by agy, as heard.",
      "Formatted by nothing (skipped), unknown, 1.25s.",
      "The formatter route was not recorded by this older version.",
    ],
  );
});
