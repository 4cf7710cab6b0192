import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { openMeetingStore } from "../../../../stand-ins/backend/meetings/store.ts";
import { BACKEND_SCENARIO } from "../../../../stand-ins/backend/scenario.ts";
import { provideBackend } from "../../../../stand-ins/launchers.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { runMeetingsCommand } from "./meetings-command.ts";
import { runTranscribeCommand } from "./transcribe-command.ts";

function recorded(t: TestContext) {
  const store = openMeetingStore(scratchFolder(t));
  t.after(store.close);
  const run = async (...args: string[]) => {
    const { ok, text } = await runMeetingsCommand(args, { TAMSEL_MEETINGS_DB: ` ${store.file} ` });
    return ok ? text : `refused: ${text}`;
  };
  const said = (t_start_ms: number, speaker: string, text: string) => ({
    t_start_ms,
    track: speaker ? "sys" : "mic",
    speaker,
    text,
  });
  return { store, run, said };
}

test("an agent finds a meeting in the list, and reads its notes and what was said", async (t) => {
  const { store, run, said } = recorded(t);
  const startedAt = new Date(2026, 8, 9, 13, 30).getTime();
  const id = store.begin({ title: "Launch\nplan", startedAt, status: "ready" });
  store.begin({ title: "", startedAt: startedAt - 1, status: "failed" });
  store.change(id, { duration_ms: 65 * 60_000, user_notes: "\n- [ ] mine\nmore\n" });
  store.addLines(id, [said(3_725_000, "S1", "We ship\non Friday."), said(1000, "", "Hello.")]);
  store.nameSpeaker(id, "S1", "Dana", "user");
  store.saveInsights(id, {
    summary: "It ships.",
    next_steps: [{ task: "Send  the notes", owner: "Bo" }, "Rest", { task: "" }],
    done: ["Send the notes"],
    decisions: [
      { text: "Friday", children: ["noon"] },
      { text: "", children: ["lost"] },
    ],
    sections: [{ title: "", bullets: ["A point"] }],
  });

  const list = await run("list", "--limit=1");
  assert.match(list, /^1 of 2 meetings recorded with Tamsel, newest first\. Use --limit/);
  assert.ok(
    list.includes(
      `1. Launch plan · id ${id.slice(0, 8)}\n   Sep 9, 2026, 1:30 PM · 1 h 5 min · 2 speakers · ready\n   It ships.`,
    ),
  );
  assert.equal(
    await run("show", id.slice(0, 8).toUpperCase()),
    `# Launch plan
Sep 9, 2026, 1:30 PM · 1 h 5 min · 2 speakers · ready · id ${id}

## Summary
It ships.

## Action items
- [x] Send the notes · Bo
- [ ] Rest

## Key decisions
- Friday
  - noon

## Notes
- A point

## Your notes
- [ ] mine
more

## Transcript (2 lines)
[00:01] You: Hello.
[1:02:05] Dana: We ship on Friday.`,
  );
  assert.ok(!(await run("read", "latest", "--notes")).includes("Transcript"));
  assert.match(
    await run("search", "SHIP"),
    /appears in 1 meeting\.\n\n## Launch plan .*\nMentioned in the notes\.\n\[1:02:05\] Dana/,
  );
});

test("nothing in an argument changes what is asked of the database", async (t) => {
  const { store, run, said } = recorded(t);
  const id = store.begin({ title: "Sales", status: "ready" });
  store.addLines(id, [said(0, "S1", "It is 50% off_now, isn't it? C:\\new")]);
  for (const found of ["50%", "off_now", "isn't", "C:\\new"])
    assert.match(await run("search", found), /appears in 1 meeting/, found);
  for (const absent of ["o_f", "5%0", "' OR '1'='1"])
    assert.match(await run("search", absent), /^Nothing in any meeting/, absent);
  for (const odd of ["%", "a' OR '1'='1", "f".repeat(33), "a"])
    assert.match(await run("show", odd), /^refused: ".*" is not a meeting id/, odd);
});

test("a long transcript is cut, unless all of it is wanted", async (t) => {
  const { store, run, said } = recorded(t);
  const id = store.begin({ title: "Long", status: "recording" });
  store.addLines(
    id,
    Array.from({ length: 301 }, (_, at) => said(at * 1000, "", `line ${at}`)),
  );
  const shown = await run("show", "latest");
  assert.match(shown, /Warning: this meeting is still recording/);
  assert.match(
    shown,
    /line 299\n\[Transcript continues: 1 more lines\. Run "tamsel-meetings show [\da-f]{32} --full"/,
  );
  assert.match(await run("show", "latest", "--full"), /line 300$/);
  assert.match(await run("search", "line"), /line 5\n\[295 more matching lines in this meeting\]$/);
});

test("the database is read while it is written, and once nobody writes it, without making a file", async (t) => {
  const { store, run } = recorded(t);
  store.begin({ title: "One", status: "ready" });
  assert.match(await run("list"), /One/);
  store.close();
  assert.match(await run("list"), /One/);
  // The command must make no file, because an agent's sandbox would not let it.
  assert.deepEqual(readdirSync(store.folder), ["meetings.db"]);
});

test("each refusal tells the agent what to do", async (t) => {
  const { store, run } = recorded(t);
  const without = (db: string, ...args: string[]) => runMeetingsCommand(args, { TAMSEL_MEETINGS_DB: db });
  for (const help of [[], ["HELP"], ["-h"]]) assert.ok((await without("", ...help)).ok);
  assert.match((await without("", "list", "--bogus")).text, /^Unknown option --bogus\.\n\ntamsel-meetings: /);
  assert.match((await without("", "list")).text, /^Meetings are not available in this chat/);
  assert.match((await without(join(store.folder, "none.db"), "list")).text, /^No meetings database at /);
  assert.equal(await run("list"), "No meetings have been recorded with Tamsel yet.");
  assert.match(await run("constructor"), /^refused: Unknown command "constructor"/);
  for (const limit of [["--limit", "0"], ["--limit"], ["--limit=abc"]])
    assert.match(await run("list", ...limit), /needs a whole number/);
  assert.match(await run("show"), /Say which meeting/);
  writeFileSync(
    join(store.folder, "broken.db"),
    "not a database, and longer than a header of one hundred bytes ".repeat(9),
  );
  assert.match(
    (await without(join(store.folder, "broken.db"), "list")).text,
    /^Could not read the meetings database: /,
  );
});

test("transcriptions are listed and shown, and an id that begins another one is still found", async (t) => {
  const folder = scratchFolder(t);
  const env = { TAMSEL_TRANSCRIBE_DB: join(folder, "transcriptions.db") };
  const run = (...args: string[]) =>
    runTranscribeCommand(args, { env, cwd: folder, toolsDir: join(folder, "a", "tools") });
  assert.match((await run("list")).text, /^No transcriptions database yet/);

  const db = new DatabaseSync(env.TAMSEL_TRANSCRIBE_DB);
  db.exec(
    "CREATE TABLE transcriptions (id TEXT, filename TEXT, audio_path TEXT, text TEXT, duration_sec REAL, status TEXT, created_at INTEGER)",
  );
  const add = db.prepare("INSERT INTO transcriptions VALUES (?, ?, '/a.wav', ?, ?, 'done', ?)");
  add.run("1", "memo.m4a", "x".repeat(61), 4.25, null);
  add.run("12", "", " two\nlines ", 4503, 1000);
  add.run("a_b", "c.wav", "", 0, 2000);
  db.close();

  const { text } = await run("list");
  assert.ok(text.includes(`• [12] 1970-01-01 00:00:01 (75:03) audio\n  "two lines"`));
  assert.ok(text.includes(`• [1] 1970-01-01 00:00:00 (00:04) memo.m4a\n  "${"x".repeat(57)}..."`));
  assert.match((await run("show", "1")).text, /^File: memo\.m4a\nID: 1\nDuration: 00:04 \(4\.3s\)/);
  assert.match((await run("show", "latest")).text, /--- Raw Transcript ---\n\(empty\)$/);
  for (const pattern of ["%", "a%b", "_"])
    assert.match((await run("show", pattern)).text, /^No transcription found/);
});

test("a sound file goes through the backend program; a failure is told, and silence counts as one", async (t) => {
  const folder = scratchFolder(t);
  const toolsDir = join(folder, "agent-tools");
  const engine = join(folder, "backend", "zenpod-backend");
  const counts = join(folder, "counts");
  const env = { PATH: process.env.PATH, TAMSEL_TRANSCRIBE_DB: "/db", TAMSEL_ANALYTICS_SPOOL: counts };
  const run = (...args: string[]) => runTranscribeCommand(args, { env, cwd: folder, toolsDir });
  writeFileSync(join(folder, "list"), "");
  assert.deepEqual(await run("help", "me"), { ok: false, text: "Audio file not found: help" });
  assert.match((await run("transcribe", "list")).text, /could not find its transcription engine/);

  mkdirSync(dirname(engine));
  writeFileSync(engine, '#!/bin/sh\necho " $* "\n', { mode: 0o755 });
  assert.deepEqual(await run("transcribe", "list"), {
    ok: true,
    text: `--transcribe ${join(folder, "list")} --db /db`,
  });
  writeFileSync(engine, "#!/bin/sh\necho half; exit 3\n");
  assert.deepEqual(await run("transcribe", "list"), {
    ok: false,
    text: "Transcription failed: the engine ended with code 3",
  });
  writeFileSync(engine, "#!/bin/sh\n");
  assert.deepEqual(await run("transcribe", "list"), { ok: true, text: "" });
  const counted = readdirSync(counts).map(
    (name) => JSON.parse(readFileSync(join(counts, name), "utf8")).type,
  );
  assert.equal(counted.filter((type) => type === "file_transcription_failed").length, 2);
});

test("what the backend program transcribes is found again in its database", async (t) => {
  const folder = scratchFolder(t);
  const toolsDir = join(dirname(dirname(provideBackend())), "agent-tools");
  const env = {
    PATH: process.env.PATH,
    TAMSEL_TRANSCRIBE_DB: join(folder, "transcriptions-data", "transcriptions.db"),
    [BACKEND_SCENARIO]: join(folder, "scenario.json"),
  };
  const run = (...args: string[]) => runTranscribeCommand(args, { env, cwd: folder, toolsDir });
  writeFileSync(join(folder, "memo.wav"), "");
  assert.equal((await run("memo.wav")).ok, false, "without a scenario nothing is heard");
  writeFileSync(
    env[BACKEND_SCENARIO]!,
    JSON.stringify({ transcript: { text: "Buy milk.", duration_sec: 3 } }),
  );
  assert.deepEqual(await run("memo.wav"), { ok: true, text: "Buy milk." });
  assert.match((await run("show", "latest")).text, /^File: memo\.wav\n.*\nBuy milk\.$/s);
});
