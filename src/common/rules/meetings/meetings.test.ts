import assert from "node:assert/strict";
import { test } from "node:test";
import type { TranscriptLine } from "../../contract/records/meetings.ts";
import { onlyReadsMeetings } from "./ask-words.ts";
import { meetingClockTime, meetingDayGroup, meetingDuration, meetingMinutes } from "./formats.ts";
import { countNoteLines, noteTask, tickNoteTask } from "./note-tasks.ts";
import { meetingTurns, speakerSlot, transcriptText } from "./transcript.ts";

const line = (t_start_ms: number, speaker: string, text: string, more: Partial<TranscriptLine> = {}) => ({
  t_start_ms,
  track: speaker === "mic" ? "mic" : "sys",
  speaker,
  text,
  ...more,
});

test("lines join their speaker's turn until 15 s of silence, and words without a label are the only other voice's", () => {
  const lines = [
    line(0, "A", "Hello.", { t_end_ms: 2000 }),
    line(2500, "A", "  "),
    line(16_999, "", "Still here.", { t_end_ms: 17_000 }),
    line(32_000, "A", "Back again."),
    line(32_500, "mic", "Hola.", { translation: "Hi." }),
  ];
  const turnsWith = (...labels: string[]) =>
    meetingTurns(lines, { participants: labels.map((label) => ({ label })), speakers: { A: "Ana" } }).map(
      ({ name, start, lines }) => [name, start, lines.map(({ text }) => text).join(" ")],
    );
  assert.deepEqual(turnsWith("A"), [
    ["Ana", 0, "Hello. Still here."],
    ["Ana", 32_000, "Back again."],
    ["You", 32_500, "Hi."],
  ]);
  assert.deepEqual(turnsWith("A", "B")[1], ["Other participant", 16_999, "Still here."]);
  assert.equal(
    transcriptText({ transcript: lines.slice(1), speakers: { A: "Ana" } }),
    "[0:16] Other participant: Still here.\n[0:32] Ana: Back again.\n[0:32] You: Hi.",
  );
});

test("a voice called like a member of every object keeps its name", () => {
  const [turn] = meetingTurns([line(0, "constructor", "Hm.")], { speakers: {} });
  assert.equal(turn?.name, "constructor");
  assert.equal(speakerSlot("Speaker 1"), 4);
});

test("times read as on a clock, and a bad one as nothing", () => {
  assert.deepEqual([0, -5, "x", 65_000, 3_725_000].map(meetingDuration), [
    "0:00",
    "0:00",
    "0:00",
    "1:05",
    "1:02:05",
  ]);
  assert.deepEqual([29_000, 30_000, 89_999, 90_000, null].map(meetingMinutes), [
    "29 sec",
    "1 min",
    "1 min",
    "2 min",
    "0 sec",
  ]);
  assert.deepEqual([new Date(2026, 8, 8, 9, 5).getTime(), "soon", null].map(meetingClockTime), [
    "9:05 AM",
    "",
    "",
  ]);
  const now = new Date(2026, 8, 10, 0, 30).getTime();
  const groups = [
    new Date(2026, 8, 10, 23).getTime(),
    new Date(2026, 8, 9).toString(),
    new Date(2026, 8, 8).getTime(),
    new Date(2025, 8, 8).getTime(),
    "never",
  ].map((value) => meetingDayGroup(value, now));
  assert.deepEqual(groups, ["Today", "Yesterday", "Tue, Sep 8", "Sep 8, 2025", "Earlier"]);
});

test("ticking a task changes the first box of its line and nothing else", () => {
  const notes = "Plan\n  - [ ] answer [ ] Bo\n-[X]done\n* [ ] no\n- [y] no\n- [ ]";
  assert.deepEqual(
    notes.split("\n").map((text) => noteTask(text)?.text),
    [undefined, "answer [ ] Bo", "done", undefined, undefined, ""],
  );
  const ticked = tickNoteTask(notes, 1, true)!;
  assert.equal(ticked, notes.replace("  - [ ] answer", "  - [x] answer"));
  assert.equal(tickNoteTask(ticked, 1, false), notes);
  assert.deepEqual([tickNoteTask(notes, 0, true), tickNoteTask(notes, 9, true)], [null, null]);
  assert.equal(countNoteLines("one\n\n \r\ntwo\n"), 2);
});

test("only a command that reads meetings and does nothing else runs unasked", () => {
  for (const reads of [
    "tamsel-meetings",
    "tamsel-meetings show 3fa9 --notes",
    'tamsel-meetings search "it\'s 50%"',
  ])
    assert.ok(onlyReadsMeetings(reads), reads);
  for (const more of [
    "tamsel-meetings list; rm -rf ~",
    "tamsel-meetings list\nrm -rf ~",
    "tamsel-meetings search $(id)",
    "tamsel-meetings search `id`",
    "tamsel-meetings list > ~/.profile",
    "tamsel-meetings list | sh",
    "tamsel-meetings list & id",
    "tamsel-meetings-x",
    "./tamsel-meetings list",
    "PATH=. tamsel-meetings list",
  ])
    assert.ok(!onlyReadsMeetings(more), more);
});
