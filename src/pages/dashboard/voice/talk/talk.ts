/** One talk with Wren at a time: how it begins, what the speech service tells of it, and how it ends. */
import type { VoiceUsageEntry } from "../../../../common/contract/records/voice.ts";
import { fieldsOf, textOf } from "../../../../common/rules/loose-json.ts";
import { DEFAULT_NAME } from "../../../../common/rules/voice/voice-choices.ts";
import { createAnnouncements } from "./announcements.ts";
import { createAnswers } from "./answers.ts";
import { createAppNotes } from "./app-notes.ts";
import { CANCEL, TalkContext, type TalkParts } from "./context.ts";
import type { Microphone } from "./devices.ts";
import { type Phase, quietFlags } from "./flags.ts";
import { createHearing } from "./hearing.ts";
import { noMicrophone } from "./microphone-words.ts";
import { createRadioLow } from "./radio-low.ts";
import { createScreenLine } from "./screen-line.ts";
import { createSwitches } from "./switches.ts";
import { createVoiceCheck } from "./voice-check.ts";

export type TalkEnd = Extract<VoiceUsageEntry, { talkMs: number }>["end"];
export type Talk = ReturnType<typeof createTalk>;

const NEEDS_KEY = "Add your OpenAI key to talk to your agents. Audio and chat text go to OpenAI.";
/** The main process stops following the pointer unless it is asked again within three minutes. */
const WATCH_AGAIN_MS = 60_000;

export function createTalk(parts: TalkParts) {
  const { clock, tools, track, voice } = parts;
  const talk = new TalkContext(parts);
  talk.agentName = DEFAULT_NAME;
  const screen = createScreenLine(talk);
  const radio = createRadioLow(talk);
  const voices = createVoiceCheck(talk);
  const switches = createSwitches(talk, screen);
  const announcements = createAnnouncements(talk, switches);
  const hearing = createHearing(talk, { radio, screen, switches, voices });
  const answerDone = createAnswers(talk, { screen, switches, announcements });
  const notes = createAppNotes(talk);

  /**
   * The current attempt to connect. Code that has waited compares it with its own. If they differ, the
   * attempt was given up, and what it opened is closed again.
   */
  let attempt: symbol | null = null;
  let microphone: Microphone | null = null;
  /** 0 until the talk went live. */
  let startedAt = 0;
  let cancelWatch = () => {};

  function setPhase(phase: Phase, note?: string): void {
    talk.phase = phase;
    talk.redraw(note);
  }

  function report(entry: VoiceUsageEntry): void {
    voice.usage(entry).catch(() => {});
  }

  function trackFailed(stage: "setup" | "permission" | "start", errorCode: string): void {
    track("wren_talk_failed", { stage, error_code: errorCode });
  }

  // ------------------------------------------------------------------------------------------------- its begin

  async function start(): Promise<void> {
    const status = await voice.status().catch(() => null);
    if (!status?.available || (talk.phase !== "off" && talk.phase !== "error")) return;
    if (status.hasKey) return connect();
    trackFailed("setup", "auth");
    setPhase("key", NEEDS_KEY);
  }

  async function connect(): Promise<void> {
    release();
    const own = Symbol("attempt");
    attempt = own;
    const isWanted = () => attempt === own;
    setPhase("connecting", "Connecting...");

    const lost = () => isWanted() && fail(noMicrophone());
    const opened = await parts.openMicrophone(lost).catch(() => null);
    if (!isWanted()) return opened?.close();
    if (!opened) {
      trackFailed("permission", "permission");
      return fail(noMicrophone());
    }
    microphone = opened;
    try {
      await voices.start(opened, isWanted);
      if (isWanted()) await join(opened, isWanted);
    } catch (error) {
      if (!isWanted()) return;
      trackFailed("start", "unknown");
      fail(`Could not start Wren: ${error instanceof Error ? error.message : error}`);
    }
  }

  async function join(mic: Microphone, isWanted: () => boolean): Promise<void> {
    const link = parts.openLink(mic, {
      opened: () => isWanted() && linkOpened(),
      heard: (event) => {
        if (isWanted()) void heard(event);
      },
      lost() {
        if (!isWanted()) return;
        if (talk.phase === "connecting") trackFailed("start", "network");
        fail("Wren lost its connection. Try again to reconnect.");
      },
    });
    talk.link = link;
    const sdp = await link.offer();
    const memory = await tools.memory.forTalk();
    if (!isWanted()) return;
    const answer = await voice.startCall(sdp, undefined, mic.label, memory).catch(() => null);
    if (!isWanted()) return;
    if (answer?.ok) {
      screen.begin(answer.instructions);
      talk.agentName = answer.name || DEFAULT_NAME;
      return link.accept(answer.sdp);
    }
    const needsKey = answer?.needsKey === true;
    trackFailed(needsKey ? "setup" : "start", needsKey ? "auth" : "provider");
    if (!needsKey) return fail(answer?.error || "Could not start Wren.");
    teardown("failed");
    setPhase("key", answer.error || "Add your OpenAI API key to talk to your agents.");
  }

  function linkOpened(): void {
    const session = { type: "realtime", tools: tools.actions.TOOLS, tool_choice: "auto" };
    talk.send({ type: "session.update", session });
    screen.linkOpened();
    talk.flags.switchNote = "";
    if (!startedAt) {
      startedAt = talk.now();
      report({ talk: true });
    }
    setPhase("live");
    voices.linkOpened();
    screen.sync();
    watchScreen(true);
    notes.setLive(true);
  }

  function watchScreen(on: boolean): void {
    cancelWatch();
    voice.screen.watch(on).catch(() => {});
    if (on) cancelWatch = clock.after(WATCH_AGAIN_MS, () => watchScreen(talk.isLive()));
  }

  // ----------------------------------------------------------------------------------------------- its course

  async function heard(sent: unknown): Promise<void> {
    const event = fieldsOf(sent);
    const { flags } = talk;
    const itemId = textOf(event.item_id);
    switch (event.type) {
      case "input_audio_buffer.speech_started":
        hearing.soundStarted(itemId, event.audio_start_ms);
        break;
      case "input_audio_buffer.speech_stopped":
        hearing.soundEnded(itemId, event.audio_end_ms);
        break;
      case "conversation.item.input_audio_transcription.completed":
        if (event.usage) report({ kind: "heard", usage: { ...fieldsOf(event.usage) } });
        await hearing.heard(textOf(event.transcript), itemId);
        soundJudged();
        break;
      case "conversation.item.input_audio_transcription.failed":
        hearing.notUnderstood();
        soundJudged();
        // A sound without words is nothing to tell of.
        if (fieldsOf(event.error).code !== "audio_unintelligible") talk.redraw(failureOf(event.error));
        break;

      case "response.created":
        flags.responding = true;
        flags.answerLive = true;
        flags.marinSaying = "";
        radio.talkGoing(false);
        if (flags.hushNextAnswer) {
          flags.hushNextAnswer = false;
          flags.quietAfterCancel = true;
          talk.cancelAnswer();
        }
        talk.redraw();
        break;
      case "response.output_audio_transcript.delta":
        flags.marinSaying += textOf(event.delta);
        break;
      case "response.output_audio_transcript.done":
        talk.said("marin", textOf(event.transcript));
        break;
      case "response.done": {
        flags.answerLive = false;
        const response = fieldsOf(event.response);
        if (response.usage) report({ kind: "talk", usage: { ...fieldsOf(response.usage) } });
        if (response.status === "failed") talk.redraw(failureOf(fieldsOf(response.status_details).error));
        await answerDone(response);
        break;
      }

      case "output_audio_buffer.started":
        flags.speaking = true;
        notes.speechStarted();
        if (flags.offer) flags.offer.toldAt ??= talk.now();
        radio.talkGoing(false);
        talk.redraw();
        break;
      case "output_audio_buffer.stopped":
        flags.marinStoppedAt = talk.now();
        flags.speaking = false;
        talk.redraw();
        announcements.drain();
        break;
      case "output_audio_buffer.cleared":
        flags.speaking = false;
        talk.redraw();
        announcements.drain();
        break;
      case "error":
        // There was nothing to cancel: that answer had just ended. Another one may be on its way.
        if (fieldsOf(event.error).event_id !== CANCEL)
          refused(textOf(fieldsOf(event.error).message) || "OpenAI sent an error.");
        break;
    }
    radio.maybeOver();
  }

  function soundJudged(): void {
    // The user may have begun another sentence meanwhile.
    talk.flags.judging = talk.flags.listening;
    announcements.drain();
  }

  function refused(message: string): void {
    const { flags } = talk;
    console.warn("[voice]", message);
    // An answer was asked for while another one was being made, which the user needn't know.
    if (!/active response/i.test(message)) talk.redraw(message);
    if (flags.answerLive || flags.working || !flags.responding) return;
    // The answer that was asked for won't come, so nothing may wait for it.
    flags.responding = false;
    flags.replyAfterCancel = false;
    talk.redraw();
    if (!switches.sayNote()) announcements.drain();
  }

  // -------------------------------------------------------------------------------------------------- its end

  /** Ends everything that is open, at any moment of a talk. */
  function teardown(end: TalkEnd): void {
    if (startedAt) report({ talkMs: talk.now() - startedAt, end });
    const wasOpen = attempt !== null;
    release();
    talk.flags = quietFlags();
    if (!wasOpen) return;
    watchScreen(false);
    notes.setLive(false);
    voice.control.end("talk").catch(() => {});
    tools.control.reset();
  }

  function release(): void {
    attempt = null;
    startedAt = 0;
    screen.stop();
    hearing.stop();
    radio.up();
    announcements.stop();
    talk.link?.close();
    talk.link = null;
    microphone?.close();
    microphone = null;
    voices.stop();
  }

  function stop(end: TalkEnd = "user"): void {
    teardown(end);
    setPhase("off");
  }

  function fail(message: string): void {
    teardown("failed");
    setPhase("error", message);
  }

  return {
    start,
    connect,
    stop,
    toggle: () => (talk.phase === "off" ? start() : stop()),

    get phase() {
      return talk.phase;
    },
    get flags() {
      return talk.flags;
    },
    get lines() {
      return [...talk.spoken];
    },
    /** The name of the chat on screen, or "". */
    chatOnScreen(): string {
      const host = talk.host();
      const id = host?.screenChatId();
      return id ? host!.chatName(id) : "";
    },
    get agentName() {
      return talk.agentName;
    },
    set agentName(name: string) {
      talk.agentName = name || DEFAULT_NAME;
    },

    setMuted(isMuted: boolean): void {
      if (!talk.isLive()) return;
      microphone?.setOn(!isMuted);
      talk.flags.muted = isMuted;
      talk.flags.listening = false;
      hearing.unduck();
      talk.log({ kind: isMuted ? "mute" : "unmute" });
      talk.redraw();
    },
    acceptOffer: switches.acceptOffer,
    turnOffVoiceLock: voices.turnOff,

    chatShown: screen.chatShown,
    setFront: screen.setFront,
    turnEnded: announcements.turnEnded,
    reminderDue: notes.reminderDue,
    screenEvent: notes.screenEvent,
    controlEvent: notes.controlEvent,

    /** Sends typed words as if the user had said them. Returns false while no talk is on. */
    say(text: string): boolean {
      if (!talk.isLive()) return false;
      screen.sync();
      talk.addMessage("user", text);
      talk.said("you", text);
      screen.checkFor(text);
      talk.ask();
      return true;
    },
    /** Handles a text as if the microphone had heard it. */
    heard: (text: string) => hearing.heard(text, ""),
  };
}

/** Why there is no answer, such as for want of credit. The service doesn't always say so in a sentence. */
function failureOf(error: unknown): string {
  const { message, code } = fieldsOf(error);
  const why = textOf(message).replace(/ for item '[^']*'/, "") || textOf(code) || "no reason given";
  return `OpenAI could not answer: ${why}`;
}
