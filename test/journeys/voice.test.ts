import assert from "node:assert/strict";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { BUILD } from "../../scripts/build.ts";
import { until } from "../until.ts";
import { visitAgents } from "./visitor.ts";
import { computerWithOpenAi, KEY, speakers } from "./wren.ts";

const SAY = "#agentVoiceSay";

test("talking with Wren", { skip: process.platform !== "linux" }, async (t) => {
  // A stand-in for the program that knows voices, which is not ours. Only this run's build gets it.
  const program = join(BUILD, "backend", "tamsel-voiceprint");
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, "#!/bin/sh\necho '{\"ready\":true}'\ncat > /dev/null\n", { mode: 0o755 });
  t.after(() => rmSync(program));
  const { openAi, computer } = await computerWithOpenAi(t, { dictation: true });
  const due = new Date();
  due.setHours(due.getHours() - 1);
  const reminder = { id: "1", text: "Call Sam", dueAt: due.getTime(), firedAt: 0, heard: false };
  writeFileSync(
    join(computer.dataDir, "voice-agent-reminders.json"),
    JSON.stringify({ reminders: [reminder] }),
  );
  const open = await computer.open();
  const visitor = await visitAgents(open);

  await t.test("a reminder that came due while the app was closed shows its card at the start", async () => {
    const card = await until(() => open.app.desktop.records.notifications[0], "the card");
    assert.match(`${card.title}: ${card.body}`, /^Reminder from \d+:\d\d(?: [AP]M)?: Call Sam$/);
  });

  await t.test("somebody adds their key, hears of it from Wren, talks with her, and hangs up", async () => {
    await visitor.sees("#agentVoiceOrb:not([hidden])");
    await visitor.use("#agentVoiceBall");
    await visitor.sees("#agentVoiceKey:focus");
    await visitor.type(KEY);
    await visitor.enter();

    const talk = await openAi.talk();
    const tools = await talk.next(({ type }) => type === "session.update");
    assert.ok("tools" in (tools.session as object));
    const { wrenIsTold, wrenSays } = speakers(talk);
    assert.match(await wrenIsTold("While no talk was on"), /this reminder came due: "Call Sam"/);
    wrenSays("While you were away, it was time to call Sam.");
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

  await t.test("the page hears the microphone while Wren learns a voice, and no longer", async () => {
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
});
