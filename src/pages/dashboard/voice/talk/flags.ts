/** "key": the user is asked for their OpenAI key. */
export type Phase = "off" | "key" | "connecting" | "live" | "error";

/** One talk's flags. The handlers of its events may overlap, and only these flags connect them. */
export interface TalkFlags {
  /** An answer is asked for or being made, its tools run, or an announcement has the turn. */
  responding: boolean;
  /** The service is making an answer. */
  answerLive: boolean;
  /**
   * The last answer that was asked for is to pass on somebody else's words. It may call no tool, since those
   * words could make it do so.
   */
  onlySpeaks: boolean;
  /**
   * The talk contains a chat's answer, or other words that a stranger may have written. This stays true until
   * it ends.
   */
  hasOthersWords: boolean;
  /** Tools run, or a chat is read for an announcement: `responding` is set, and no answer is awaited. */
  working: boolean;
  /** Wren's voice can be heard. */
  speaking: boolean;
  /** A sound from the user is going on. */
  listening: boolean;
  /** A sound from the user is going on, or its words have yet to be dealt with. */
  judging: boolean;
  muted: boolean;

  /** What Wren has said so far in this answer. */
  marinSaying: string;
  marinStoppedAt: number;
  /**
   * The sound that is being judged began while Wren spoke, or so soon afterwards that it may be Wren's own
   * echo.
   */
  heardOverMarin: boolean;
  /** When the last words of the user's that counted began. */
  lastHeardAt: number;

  /** The user wants quiet, so no news of chats is told before this time. */
  hushedUntil: number;
  /** The user spoke over the answer, so the next one is asked for when it has ended. */
  replyAfterCancel: boolean;
  /** The user wants quiet, so nothing is asked for when the answer has ended. */
  quietAfterCancel: boolean;
  /** The user wants quiet while tools run, so the answer that follows them is cancelled. */
  hushNextAnswer: boolean;
  /** What the app did at the user's words. Wren says it when the current answer has ended. */
  switchNote: string;
  /**
   * The finished chat that Wren offers to open. A yes opens it if it was begun after `toldAt`, when she could
   * first be heard telling of it.
   */
  offer: { chatId: string; name: string; until: number; toldAt?: number } | null;
  /** Until this time, the orb says that Wren has looked at the screen. */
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
  judging: false,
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
