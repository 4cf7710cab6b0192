/**
 * Judges what the microphone hears. The service neither interrupts Wren nor answers by itself. A sound only
 * lowers Wren's voice. When its words are known they either count, or the sound is treated as if nothing had
 * been heard.
 */
import { textOf } from "../../../../common/rules/loose-json.ts";
import type { Caption } from "../talk-tools.ts";
import type { TalkContext } from "./context.ts";
import type { RadioLow } from "./radio-low.ts";
import type { ScreenLine } from "./screen-line.ts";
import type { Switches } from "./switches.ts";
import { keepNewest, type UserVoiceCheck } from "./voice-check.ts";

const DUCK_VOLUME = 0.1;
/** Wren's voice gets loud again after this time, in case no words ever come. */
const DUCK_MAX_MS = 4000;
/** For so long after Wren has spoken, a sound may still be the echo of that. */
const ECHO_TAIL_MS = 1000;
export const HUSH_MS = 30_000;
const CAPTION_SECONDS = 30;
const MAX_ITEMS = 50;

export interface Hearing {
  soundStarted(itemId: string, ms: unknown): void;
  soundEnded(itemId: string, ms: unknown): void;
  /** Called when a sound could not be turned into words. */
  notUnderstood(): void;
  /** Resolves when the words have been dealt with. */
  heard(transcript: string, itemId: string): Promise<void>;
  /** Sets Wren's voice to its full volume again. */
  unduck(): void;
  stop(): void;
}

export interface HearingParts {
  radio: RadioLow;
  screen: ScreenLine;
  switches: Switches;
  voices: UserVoiceCheck;
}

export function createHearing(talk: TalkContext, { radio, screen, switches, voices }: HearingParts): Hearing {
  const { clock, tools, voice } = talk.parts;
  const { match, look } = tools;
  /** When each sound began, by the id of its item. */
  const starts = new Map<string, number>();
  let cancelDuck = () => {};

  function unduck(): void {
    cancelDuck();
    talk.link?.setVolume(1);
  }

  const podcastTab = () => talk.host()?.podcastTab() ?? "";

  /** The podcast's last captions, or null unless it is playing. */
  async function podcastNow(): Promise<{ lines: Caption[]; time: number } | null> {
    const id = podcastTab();
    if (!id) return null;
    const asked = { id, action: "heard", seconds: CAPTION_SECONDS } as const;
    const answer = await voice.podcast(asked).catch(() => null);
    return answer?.ok && "lines" in answer && answer.playing ? answer : null;
  }

  function pausePodcast(): void {
    voice.podcast({ id: podcastTab(), action: "act", step: "pause" }).catch(() => {});
    talk.log({ kind: "podcast-paused" });
  }

  /** Makes Wren quiet for a while, as the user has asked. */
  function hush(itemId: string): void {
    const { flags } = talk;
    talk.removeItem(itemId);
    flags.hushedUntil = talk.now() + HUSH_MS;
    flags.switchNote = "";
    flags.replyAfterCancel = false;
    talk.cutOff();
    if (flags.answerLive) {
      flags.quietAfterCancel = true;
      talk.cancelAnswer();
    } else if (flags.responding) flags.hushNextAnswer = true;
    talk.log({ kind: "hush" });
    talk.redraw();
  }

  function drop(itemId: string): void {
    // Removed from the conversation too. Otherwise the model would take it for the user's words in a later
    // answer.
    talk.removeItem(itemId);
    starts.delete(itemId);
    radio.wasNoise();
  }

  /** Whether a bare yes, which is mostly noise, answers something that Wren has just asked. */
  function answersQuestion(isYes: boolean, reason: string): boolean {
    if (!isYes || reason === "echo") return false;
    const last = talk.spoken.at(-1);
    return (look.asking() && reason !== "podcast") || (last?.who === "marin" && /\bdelet/i.test(last.text));
  }

  async function isSomebodyElse(itemId: string): Promise<boolean> {
    const { answer, reason, score, seconds, error } = await voices.isUsersVoice(itemId);
    if (reason !== "off")
      talk.log({
        kind: "voice-lock",
        reason,
        ...(score !== undefined && { score }),
        ...(seconds !== undefined && { seconds }),
        ...(error && { error }),
      });
    return !answer;
  }

  async function heard(transcript: string, itemId: string): Promise<void> {
    const isSame = talk.sameTalk();
    const wasOverMarin = talk.flags.heardOverMarin;
    const saying = wasOverMarin ? talk.flags.marinSaying : "";
    talk.flags.heardOverMarin = false;
    unduck();

    const podcast = await podcastNow();
    if (!isSame()) return;
    const isPodcast = podcast !== null && match.podcastEcho(transcript, podcast.lines, podcast.time);
    const { real, reason } = isPodcast
      ? { real: false, reason: "podcast" }
      : match.heardSpeech(transcript, saying);
    const fromSpeakers = reason === "echo" || reason === "podcast";
    const isYes = match.isYes(transcript, talk.agentName);

    if (voices.isOn() && (real || isYes)) {
      const isOther = await isSomebodyElse(itemId);
      if (!isSame()) return;
      if (isOther) return drop(itemId);
    } else voices.forgetTurn(itemId);

    const { flags } = talk;
    // A yes that was begun before Wren told of the chat answers something else.
    const { toldAt = Infinity, until = 0 } = flags.offer ?? {};
    const began = starts.get(itemId) ?? talk.now();
    if (toldAt <= began && until > talk.now() && isYes && !fromSpeakers) {
      radio.wasWords();
      talk.said("you", transcript);
      return switches.acceptOffer();
    }
    if (!real && !answersQuestion(isYes, reason)) {
      if (wasOverMarin || isPodcast) talk.log({ kind: "sound-ignored", reason });
      return drop(itemId);
    }

    radio.wasWords();
    talk.said("you", transcript);
    flags.lastHeardAt = Math.max(flags.lastHeardAt, starts.get(itemId) ?? 0);
    starts.delete(itemId);
    if (match.isHush(transcript, talk.agentName)) {
      // If Wren is silent, the user meant the podcast.
      if (podcast && !flags.speaking && !flags.responding) pausePodcast();
      return hush(itemId);
    }
    await answer(transcript, isSame);
  }

  async function answer(transcript: string, isSame: () => boolean): Promise<void> {
    const { flags } = talk;
    flags.hushedUntil = 0;
    flags.hushNextAnswer = false;
    // The offer to open a chat ends here. Only a plain yes right after it counts, so that a later "okay"
    // about something else never changes the screen.
    flags.offer = null;
    if ((await switches.switchIfAsked(transcript)) || !isSame()) return;
    screen.checkFor(transcript);
    talk.cutOff();
    if (flags.answerLive) {
      flags.replyAfterCancel = true;
      talk.cancelAnswer();
    } else if (!flags.responding) talk.ask();
    // Otherwise an answer is still to come, and will take these words into account. If that one may not act,
    // another follows it.
    else if (flags.onlySpeaks) flags.replyAfterCancel = true;
  }

  return {
    soundStarted(itemId, ms) {
      const { flags } = talk;
      if (itemId) keepNewest(starts, MAX_ITEMS).set(itemId, talk.now());
      if (itemId) voices.turnStarted(itemId, ms);
      flags.listening = true;
      flags.judging = true;
      flags.heardOverMarin =
        flags.speaking || flags.responding || talk.now() - flags.marinStoppedAt < ECHO_TAIL_MS;
      cancelDuck();
      if (flags.speaking) talk.link?.setVolume(DUCK_VOLUME);
      radio.talkGoing(true);
      screen.sync();
      talk.redraw();
    },
    soundEnded(itemId, ms) {
      voices.turnEnded(itemId, ms);
      talk.flags.listening = false;
      talk.redraw();
      cancelDuck();
      cancelDuck = clock.after(DUCK_MAX_MS, unduck);
    },
    notUnderstood() {
      unduck();
      radio.wasNoise();
    },
    heard: (transcript, itemId) => heard(textOf(transcript), itemId),
    unduck,
    stop() {
      cancelDuck();
      starts.clear();
    },
  };
}
