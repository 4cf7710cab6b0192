/** "key": the user is asked for their OpenAI key. */
export type Phase = "off" | "key" | "connecting" | "live" | "error";

/** One talk's flags. They are the only thing that ties its events together, because their handlers may overlap. */
export interface TalkFlags {
  /** An answer is asked for or being made, its tools run, or an announcement has the turn. */
  responding: boolean;
  /** The service is making an answer. */
  answerLive: boolean;
  /** The answer that was asked for last passes on somebody else's words, and may call no tool because of them. */
  onlySpeaks: boolean;
  /** A chat's answer, or something else that a stranger may have written, stands in the talk. It stays there. */
  hasOthersWords: boolean;
  /** Tools run, or a chat is read for an announcement: `responding` is set, and no answer is awaited. */
  working: boolean;
  /** Wren's voice can be heard. */
  speaking: boolean;
  /** A sound from the user is going on. */
  listening: boolean;
  muted: boolean;

  /** What Wren has said so far in this answer. */
  marinSaying: string;
  marinStoppedAt: number;
  /** The sound that is being judged began while Wren spoke, or so soon after that it may be her echo. */
  heardOverMarin: boolean;
  /** When the user's last words that counted began. */
  lastHeardAt: number;

  /** Until then no chat's news is said: the user wants quiet. */
  hushedUntil: number;
  /** The user spoke over the answer, so the next one is asked for when it has ended. */
  replyAfterCancel: boolean;
  /** The user wants quiet, so nothing is asked for when the answer has ended. */
  quietAfterCancel: boolean;
  /** The user wants quiet while tools run, so the answer that follows them is cancelled. */
  hushNextAnswer: boolean;
  /** What the app did for the user's words, to be said when the current answer has ended. */
  switchNote: string;
  /** The finished chat that a yes opens. */
  offer: { chatId: string; name: string; until: number } | null;
  /** For so long the orb says that Wren looked at the screen. */
  lookedUntil: number;
}

export const quietFlags = (): TalkFlags => ({
  responding: false,
  answerLive: false,
  onlySpeaks: false,
  hasOthersWords: false,
  working: false,
  speaking: false,
  listening: false,
  muted: false,
  marinSaying: "",
  marinStoppedAt: 0,
  heardOverMarin: false,
  lastHeardAt: 0,
  hushedUntil: 0,
  replyAfterCancel: false,
  quietAfterCancel: false,
  hushNextAnswer: false,
  switchNote: "",
  offer: null,
  lookedUntil: 0,
});
