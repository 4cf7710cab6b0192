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
    /** Whether Wren waits for the user's leave to look at the screen. */
    asking(): boolean;
    /** Forgets that question. */
    reset(): void;
    /** Whether Wren handed this chat something whose outcome it still owes the user. */
    handedTo(chatId: string): boolean;
    /** What Wren is told of the outcome. Null when no finished turn was one that it had asked for. */
    finishNote(chatId: string, finished: FinishedChat): FinishNote | null;
  };
  control: {
    /** Wren no longer works the computer. After a stop by the user no step runs until they speak. */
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
  /** Whether the user's last words that counted began after this time, in ms. */
  heardSince(time: number): boolean;
  /** Null unless the user's last words directly follow words of Wren's. */
  lastExchange(): Exchange | null;
  /** Whether words that are neither the user's nor the app's stand in the talk, such as a chat's answer. */
  hasOthersWords(): boolean;
  /** A tool's result brings some. */
  othersWordsCame(): void;
  /** What the user has said last. */
  lastWords(): string;
  /** Shows a few words on the orb. */
  note(text: string): void;
  /** The orb says for a moment that Wren has looked at the screen. */
  looked(): void;
}

/** The end of the talk as the app heard it, whatever the model claims. */
export interface Exchange {
  /** What Wren said before the user's last words. */
  asked: string;
  askedAt: number;
  /** The chat that was on screen when Wren said it, or empty. */
  screenChatId: string;
  answer: string;
  /** The user's words before that, or empty. */
  request: string;
  /** What the user calls Wren. */
  name: string;
}

export interface ScreenNow {
  page: string;
  chat: (Pick<HostChat, "id" | "name"> & Partial<HostChat>) | null;
  /** The chat is in sight, and not only the one that was open last. */
  chatShown: boolean;
  /** Tamsel is the app in front. */
  front: boolean;
}

/** The rules that judge what was heard and find what it names. */
export interface VoiceMatch {
  findChat<T extends Named>(entries: readonly T[], words: string): Match<T>;
  /** The chat that a plain "switch to ..." names, or empty. */
  switchRequest(transcript: string, chats: readonly Named[]): string;
  /** `saying`: Wren's own words while this was heard. */
  heardSpeech(transcript: string, saying: string): Heard;
  podcastEcho(transcript: string, captions: readonly Caption[], now: number): boolean;
  isHush(transcript: string, name: string): boolean;
  isYes(transcript: string, name: string): boolean;
  /** Whether the user asks where they are. */
  asksWhere(transcript: string): boolean;
}

/** As much of the Agents view as the talk itself needs. `tamselVoiceHost` has more for the tools. */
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
  /** The user's, read by the agent in the middle of a turn. */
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
  /** The app's words. */
  note: string;
  /** The chat's, which may be a stranger's. None of a chat that failed. */
  answers: string[];
}

export interface FinishedChat {
  name: string;
  /** The turn ended without an error. */
  ok: boolean;
  /** Null when the chat couldn't be read. */
  read: ReadChat | null;
}
