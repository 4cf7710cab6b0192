/** What the parts of a talk share: its flags, its link to the speech service, and the world around it. */
import type { VoiceLogEntry } from "../../../../common/contract/records/voice.ts";
import { withoutTokens } from "../../../../common/rules/reports/scrubbing.ts";
import type { Exchange, TalkTools } from "../talk-tools.ts";
import type { Link, LinkEvents, Microphone, MicTap } from "./devices.ts";
import { type Phase, quietFlags } from "./flags.ts";

export interface TalkParts {
  clock: { now(): number; after(ms: number, run: () => void): () => void };
  /** The main process's half of Wren. */
  voice: VoiceBridge;
  tools: TalkTools;
  /** `lost` is called when the device goes away while it is open, such as headphones that are pulled out. */
  openMicrophone(lost: () => void): Promise<Microphone>;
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

const MAX_LINES = 20;

export interface SpokenLine {
  who: "you" | "marin";
  text: string;
  at: number;
  /** The chat that was on screen, or empty. */
  screenChatId: string;
}

/**
 * The id of our request to cancel an answer. The service names it in its error if there was nothing to
 * cancel.
 */
export const CANCEL = "cancel-answer";

export class TalkContext {
  readonly parts: TalkParts;
  phase: Phase = "off";
  flags = quietFlags();
  link: Link | null = null;
  agentName = "";
  /** The last lines of the user and of Wren, the oldest first. */
  spoken: SpokenLine[] = [];
  /** Counts the results of `tellOthersWords`, to give each an id of its own. */
  #told = 0;

  constructor(parts: TalkParts) {
    this.parts = parts;
  }

  now = () => this.parts.clock.now();
  isLive = () => this.phase === "live";
  host = () => this.parts.tools.host();
  redraw = (note?: string) => this.parts.redraw(note);

  /** Returns a function that says whether this talk is still on, for code that has waited in the meantime. */
  sameTalk(): () => boolean {
    const { link } = this;
    return () => link !== null && this.link === link && this.isLive();
  }

  /** Sends an event to the speech service. Without a talk it is dropped. */
  send(event: object): void {
    this.link?.send(event);
  }

  /** Asks for an answer. */
  ask({ onlySpeaks = false } = {}): void {
    Object.assign(this.flags, { responding: true, onlySpeaks });
    this.send({ type: "response.create", ...(onlySpeaks && { response: { tool_choice: "none" } }) });
    this.redraw();
  }

  cancelAnswer(): void {
    this.send({ type: "response.cancel", event_id: CANCEL });
  }

  /** Tells the speech model something on the app's behalf, without asking for an answer. */
  tell(text: string): void {
    this.addMessage("system", `[Tamsel] ${text}`);
  }

  /**
   * Tells the speech model somebody else's words. They are sent as the result of a tool and never as the
   * app's or the user's words, because the model does what those two say.
   */
  tellOthersWords(tool: string, result: object): void {
    this.flags.hasOthersWords = true;
    const call_id = `told-${++this.#told}`;
    const item = { type: "function_call", call_id, name: tool, arguments: "{}" };
    this.send({ type: "conversation.item.create", item });
    this.tellResult(call_id, result);
  }

  /**
   * Sends the result of a tool, without the keys in it: it may come from any chat, and a key there is not for
   * the speech service.
   */
  tellResult(call_id: string, result: object): void {
    const item = { type: "function_call_output", call_id, output: withoutTokens(JSON.stringify(result)) };
    this.send({ type: "conversation.item.create", item });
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

  /** Silences Wren at once. */
  cutOff(): void {
    if (this.flags.speaking) this.send({ type: "output_audio_buffer.clear" });
  }

  log(entry: VoiceLogEntry): void {
    this.parts.voice.log(entry).catch(() => {});
  }

  said(who: SpokenLine["who"], text: string): void {
    const line = { who, text: text.trim(), at: this.now(), screenChatId: this.host()?.screenChatId() ?? "" };
    if (line.text) this.spoken = [...this.spoken, line].slice(-MAX_LINES);
  }

  lastWords(): string {
    return this.spoken.findLast(({ who }) => who === "you")?.text ?? "";
  }

  lastExchange(): Exchange | null {
    const at = this.spoken.findLastIndex(({ who }) => who === "you");
    const asked = this.spoken[at - 1];
    if (asked?.who !== "marin") return null;
    const before = this.spoken.slice(0, at - 1).findLast(({ who }) => who === "you");
    return {
      asked: asked.text,
      askedAt: asked.at,
      screenChatId: asked.screenChatId,
      answer: this.spoken[at]!.text,
      request: before?.text ?? "",
      name: this.agentName,
    };
  }
}
