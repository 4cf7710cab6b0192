/** What the parts of a talk share: its flags, its link to the speech service, and the world around it. */
import type { VoiceLogEntry } from "../../../contract/records/voice.ts";
import type { Exchange, TalkTools } from "../talk-tools.ts";
import type { Link, LinkEvents, Microphone, MicTap } from "./devices.ts";

/** "key": the user is asked for their OpenAI key. */
export type Phase = "off" | "key" | "connecting" | "live" | "error";

export interface TalkParts {
  clock: { now(): number; after(ms: number, run: () => void): () => void };
  /** The main process. */
  voice: VoiceBridge;
  tools: TalkTools;
  openMicrophone(): Promise<Microphone>;
  openLink(microphone: Microphone, events: LinkEvents): Link;
  createMicTap(microphone: Microphone): Promise<MicTap>;
  track(name: string, props: Record<string, unknown>): void;
  /** Draws the orb anew, and shows the note if there is one. */
  redraw(note?: string): void;
}

export type VoiceBridge = Pick<
  Window["zpVoice"],
  "status" | "startCall" | "usage" | "log" | "podcast" | "lock" | "reminders" | "screen" | "control"
>;

/** One talk's flags. They are the only thing that ties its events together, because their handlers may overlap. */
export interface TalkFlags {
  /** An answer is asked for or being made, its tools run, or an announcement has the turn. */
  responding: boolean;
  /** The service is making an answer. */
  answerLive: boolean;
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

const MAX_LINES = 20;

export interface SpokenLine {
  who: "you" | "marin";
  text: string;
}

export class TalkContext {
  readonly parts: TalkParts;
  phase: Phase = "off";
  flags = quietFlags();
  link: Link | null = null;
  agentName = "";
  /** The last lines said, both ways, the oldest first. */
  spoken: SpokenLine[] = [];

  constructor(parts: TalkParts) {
    this.parts = parts;
  }

  now = () => this.parts.clock.now();
  isLive = () => this.phase === "live";
  host = () => this.parts.tools.host();
  redraw = (note?: string) => this.parts.redraw(note);

  /** Answers whether the talk that is on now still is, for whoever has waited meanwhile. */
  sameTalk(): () => boolean {
    const { link } = this;
    return () => link !== null && this.link === link && this.isLive();
  }

  /** Nothing is sent while there is no talk. */
  send(event: object): void {
    this.link?.send(event);
  }

  /** Asks for an answer. */
  ask(): void {
    this.flags.responding = true;
    this.send({ type: "response.create" });
    this.redraw();
  }

  /** The app's own word to the speech model, which asks for no answer. */
  tell(text: string): void {
    this.addMessage("system", `[Tamsel] ${text}`);
  }

  addMessage(role: "system" | "user", text: string): void {
    this.send({
      type: "conversation.item.create",
      item: { type: "message", role, content: [{ type: "input_text", text }] },
    });
  }

  removeItem(itemId: string): void {
    if (itemId) this.send({ type: "conversation.item.delete", item_id: itemId });
  }

  /** Wren falls silent at once. */
  cutOff(): void {
    if (this.flags.speaking) this.send({ type: "output_audio_buffer.clear" });
  }

  log(entry: VoiceLogEntry): void {
    this.parts.voice.log(entry).catch(() => {});
  }

  said(who: SpokenLine["who"], text: string): void {
    const line = text.trim();
    if (line) this.spoken = [...this.spoken, { who, text: line }].slice(-MAX_LINES);
  }

  lastExchange(): Exchange | null {
    const at = this.spoken.findLastIndex(({ who }) => who === "you");
    const asked = this.spoken[at - 1];
    if (asked?.who !== "marin") return null;
    const before = this.spoken.slice(0, at - 1).findLast(({ who }) => who === "you");
    return {
      asked: asked.text,
      answer: this.spoken[at]!.text,
      request: before?.text ?? "",
      name: this.agentName,
    };
  }
}
