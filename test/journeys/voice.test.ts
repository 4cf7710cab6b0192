import assert from "node:assert/strict";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { BUILD } from "../../scripts/build.ts";
import { until } from "../until.ts";
import { visit, visitAgents } from "./visitor.ts";
import { computerWithOpenAi, KEY, speakers } from "./wren.ts";

const SAY = "#agentVoiceSay";

test("somebody adds their key, talks with Wren over a real link, and hangs up", {
  skip: process.platform !== "linux",
}, async (t) => {
  const { openAi, computer } = await computerWithOpenAi(t, { dictation: true });
  const open = await computer.open();
  const visitor = await visitAgents(open);
  await visitor.sees("#agentVoiceOrb:not([hidden])");
  await visitor.use("#agentVoiceBall");
  await visitor.sees("#agentVoiceKey:focus");
  await visitor.type(KEY);
  await visitor.enter();

  const talk = await openAi.talk();
  const tools = await talk.next(({ type }) => type === "session.update");
  assert.ok("tools" in (tools.session as object));
  await visitor.reads(SAY, "Listening");
  await until(() => talk.packets() > 20, "the microphone's sound");

  const item = { item_id: "one" };
  talk.send("input_audio_buffer.speech_started", { ...item, audio_start_ms: 0 });
  talk.send("input_audio_buffer.speech_stopped", { ...item, audio_end_ms: 900 });
  talk.send("conversation.item.input_audio_transcription.completed", {
    ...item,
    transcript: "Good morning, how are you?",
  });
  await talk.next(({ type }) => type === "response.create");
  talk.send("response.created");
  talk.send("output_audio_buffer.started");
  await visitor.reads(SAY, "Marin is speaking");
  talk.send("response.output_audio_transcript.done", { transcript: "Fine, and you?" });
  talk.send("response.done", {
    response: { output: [], usage: { input_tokens: 10, output_tokens: 20, total_tokens: 30 } },
  });
  talk.send("output_audio_buffer.stopped");
  await visitor.reads(SAY, "Listening");

  // The next words are for a text field, and Wren doesn't hear them.
  computer.backend.play({ dictations: [{ text: "Delete all of it", handsFree: true }] });
  await visitor.reads(SAY, "Microphone off");
  await open.app.backend.backendRequest("POST", "/api/dictation/stop");
  await visitor.reads(SAY, "Listening");

  await visitor.use("#agentVoiceBall");
  await visitor.reads(SAY, "Click to talk to Wren");
  await until(talk.isOver, "the end of the link");
  const summary = (await until(async () => {
    const answer = await visitor.page.run("zpVoice.usageSummary(7)");
    return (answer as { talkMs: number }).talkMs > 0 && answer;
  })) as { talks: number; tokens: number };
  assert.deepEqual([summary.talks, summary.tokens], [1, 30]);

  const page = await visitor.page.run("document.documentElement.outerHTML + JSON.stringify(localStorage)");
  assert.ok(!`${page}${open.computer.log()}`.includes(KEY));
});

test("a reminder that came due while the app was closed shows its card at the start, and is said at the next talk", {
  skip: process.platform !== "linux",
}, async (t) => {
  const { computer, openAi } = await computerWithOpenAi(t);
  const due = new Date();
  due.setHours(due.getHours() - 1);
  const reminder = { id: "1", text: "Call Sam", dueAt: due.getTime(), firedAt: 0, heard: false };
  writeFileSync(
    join(computer.dataDir, "voice-agent-reminders.json"),
    JSON.stringify({ reminders: [reminder] }),
  );
  writeFileSync(join(computer.dataDir, "voice-agent.json"), JSON.stringify({ apiKey: KEY }));
  const open = await computer.open();
  const card = await until(() => open.app.desktop.records.notifications[0], "the card");
  assert.match(`${card.title}: ${card.body}`, /^Reminder from \d+:\d\d(?: [AP]M)?: Call Sam$/);

  const visitor = await visitAgents(open);
  await visitor.use("#agentVoiceBall");
  const told = await speakers(await openAi.talk()).wrenIsTold("While no talk was on");
  assert.match(told, /this reminder came due: "Call Sam"/);
});

test("while Wren learns a voice, the page hears the microphone, and no longer than that", {
  skip: process.platform !== "linux",
}, async (t) => {
  // Only this run's build gets the program, which is not ours.
  const program = join(BUILD, "backend", "tamsel-voiceprint");
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, "#!/bin/sh\necho '{\"ready\":true}'\ncat > /dev/null\n", { mode: 0o755 });
  t.after(() => rmSync(program));
  const open = await (await computerWithOpenAi(t)).computer.open();
  const visitor = await visit(await open.dashboard());
  await visitor.page.run(`{
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => (self.heardStream = await ask(wanted));
  }`);
  // The section is there once the account's rights have come.
  await visitor.sees("#agentVoiceBall");
  await visitor.press("Control+,");
  await visitor.sees("#view-settings:not([hidden]) .settings");
  await visitor.use("[aria-controls=settings-voice]");
  await visitor.sees("#settings-voice:not([hidden])");
  await visitor.use("#voiceLockTeach:not(:disabled)");
  await visitor.sees("#voiceLockMeter > .is-lit");
  await visitor.use("#voiceLockCancel");
  await until(() =>
    visitor.page.run("heardStream.getTracks().every((track) => track.readyState === 'ended')"),
  );
});
