/**
 * What a talk with Wren asks of the tools that the speech model may call, and what they may ask of the talk. The talk
 * (`talk/`) knows no tool, and the tools (`tools/`) know no microphone.
 */
import type { ControlEnd } from "../../../common/contract/records/voice.ts";
import type { Match, Named } from "../../../common/rules/voice/find-named.ts";
import type { Caption, Heard } from "../../../common/rules/voice/heard-speech.ts";

export type { Caption };

export interface TalkTools {
  /** Null until the Agents view is ready. */
  host(): TalkHost | null;
  actions: VoiceActions;
  match: VoiceMatch;
  memory: { forTalk(): Promise<string> };
  look: {
    /** Whether Wren has asked to look at the screen and waits for the answer. */
    asking(): boolean;
    /** Drops that question. */
    reset(): void;
    /** Whether Wren has handed something to this chat and still has to tell the user the outcome. */
    handedTo(chatId: string): boolean;
    /** What Wren is told when the chat has finished. Null if none of the finished turns was a hand-off. */
    finishNote(chatId: string, finished: FinishedChat): FinishNote | null;
  };
  control: {
    /**
     * Wren's control of the computer has ended. If the user stopped it, nothing more is done there until they
     * speak.
     */
    stopped(reason: ControlEnd): void;
    /** The reason as a sentence. */
    stopNote(reason: ControlEnd): string;
    reset(): void;
  };
}

/** What the speech model can call, and what it is told of the screen. */
export interface VoiceActions {
  TOOLS: readonly VoiceTool[];
  /** One call, with the arguments as the model wrote them. What it throws is answered as a failure. */
  run(name: string, args: Record<string, unknown>, talk: TalkContext): Promise<unknown>;
  screenNow(host: TalkHost | null, front: boolean): ScreenNow;
  /** The sentence that ends the model's instructions. */
  screenLine(now: ScreenNow): string;
  /** The few words that every result carries. */
  screenLabel(now: ScreenNow): string;
}

/** A tool as the speech service is told of it. */
export interface VoiceTool {
  type: "function";
  name: string;
  description: string;
  /** A JSON schema. */
  parameters: Record<string, unknown>;
}

/** What a tool may ask of the talk that it is called in. */
export interface TalkContext {
  /** Whether Tamsel is the app in front. */
  tamselFront(): boolean;
  /** Whether the last words of the user's that counted began after this time, in ms. */
  heardSince(time: number): boolean;
  /** Null unless the user's last words directly follow words of Wren's. */
  lastExchange(): Exchange | null;
  /**
   * Whether the talk contains words that came neither from the user nor from the app, such as a chat's
   * answer.
   */
  hasOthersWords(): boolean;
  /** Called when the result of a tool contains such words. */
  othersWordsCame(): void;
  /** What the user has said last. */
  lastWords(): string;
  /** Shows a few words on the orb. */
  note(text: string): void;
  /** Called when Wren has looked at the screen, which the orb then says for a moment. */
  looked(): void;
}

/** The last words of the talk, as the app has heard them. What the model claims doesn't count. */
export interface Exchange {
  /** What Wren said before the user's last words. */
  asked: string;
  askedAt: number;
  /** The chat that was on screen when Wren said it, or empty. */
  screenChatId: string;
  answer: string;
  /** What the user had said before Wren's question, or "". */
  request: string;
  /** What the user calls Wren. */
  name: string;
}

export interface ScreenNow {
  page: string;
  chat: (Pick<HostChat, "id" | "name"> & Partial<HostChat>) | null;
  /** Whether the chat is visible now, and not only the one that was open last. */
  chatShown: boolean;
  /** Whether Tamsel is the app in front. */
  front: boolean;
}

/** The rules that judge what was heard and find what it names. */
export interface VoiceMatch {
  findChat<T extends Named>(entries: readonly T[], words: string): Match<T>;
  /** The chat that a plain "switch to ..." names, or empty. */
  switchRequest(transcript: string, chats: readonly Named[]): string;
  /** `saying` is what Wren was saying while this was heard. */
  heardSpeech(transcript: string, saying: string): Heard;
  podcastEcho(transcript: string, captions: readonly Caption[], now: number): boolean;
  isHush(transcript: string, name: string): boolean;
  isYes(transcript: string, name: string): boolean;
  /** Whether the user asks where they are. */
  asksWhere(transcript: string): boolean;
}

/** The part of the Agents view that the talk itself needs. `tamselVoiceHost` has more for the tools. */
export interface TalkHost {
  /** Empty when there is none. */
  screenChatId(): string;
  /** Empty for an unknown chat. */
  chatName(chatId: string): string;
  listChats(): HostChat[];
  openChat(chatId: string): Promise<{ ok: boolean; error?: string }>;
  readChat(chatId: string, exchanges?: number): Promise<ReadChat>;
  /** The preview tab with Wren's podcast, or empty. */
  podcastTab(which?: { orActive?: boolean }): string;
  /** Turns the radio and the podcast down while somebody talks, and up again. */
  radioLow(on: boolean, fadeMs: number): void;
}

export interface HostChat {
  id: string;
  name: string;
  /** The sidebar's second line: the model and the branch. */
  agent: string;
  project: string;
  status: string;
  working: boolean;
  onScreen: boolean;
  lastLine: string;
  question: string;
  minutesSinceLast: number | null;
}

export interface SpokenMessage {
  role: "user" | "assistant" | "error";
  text: string;
  at: number;
  /** Whether the agent read this message of the user's in the middle of a turn. */
  joined?: true;
}

export type ReadChat =
  | {
      ok: true;
      name: string;
      status: string;
      working: boolean;
      lastRequest: string;
      lastReply: string;
      messages: SpokenMessage[];
    }
  | { ok: false; error: string };

export interface FinishNote {
  /** What the app tells Wren. */
  note: string;
  /** What the chat has answered, in words that may come from a stranger. Empty for a chat that failed. */
  answers: string[];
}

export interface FinishedChat {
  name: string;
  /** Whether the turn ended without an error. */
  ok: boolean;
  /** Null when the chat couldn't be read. */
  read: ReadChat | null;
}
