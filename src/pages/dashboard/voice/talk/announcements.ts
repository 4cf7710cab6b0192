/** News of chats that have finished, one at a time and only while nobody talks. News never moves the screen by itself. */
import { inQuotes } from "../../../../common/rules/voice/in-quotes.ts";
import type { FinishNote } from "../talk-tools.ts";
import type { TalkContext } from "./context.ts";
import type { Switches } from "./switches.ts";

const OFFER_MS = 30_000;
/** How long after the end of a turn its news waits, since another turn often follows at once. */
const TURN_SETTLE_MS = 1200;
const AFTER_HUSH_MS = 100;
/** News that is older than this is told whatever Wren hears, since some rooms never get quiet. */
const HELD_MS = 60_000;
/**
 * How many exchanges of the chat are read, since it may have been handed several things one after another.
 */
const EXCHANGES = 3;

interface News {
  chatId: string;
  ok: boolean;
  at: number;
}

export interface Announcements {
  turnEnded(turn: { chatId: string; ok: boolean; stopped?: true }): void;
  /** Tells the next piece of news, after `afterMs` and as soon as nobody talks. */
  drain(afterMs?: number): void;
  stop(): void;
}

export function createAnnouncements(talk: TalkContext, switches: Switches): Announcements {
  const { clock, tools } = talk.parts;
  const settling = new Map<string, () => void>();
  let waiting: News[] = [];
  let cancelDrain = () => {};

  function drain(afterMs = 0): void {
    cancelDrain();
    cancelDrain = clock.after(afterMs, () => void announceNext());
  }

  async function announceNext(): Promise<void> {
    const { flags } = talk;
    const [first] = waiting;
    if (!talk.isLive() || flags.responding || flags.speaking || !first) return;
    const heldMs = first.at + HELD_MS - talk.now();
    // The user may be in the middle of a sentence.
    if (flags.judging && heldMs > 0) return drain(heldMs);
    if (flags.hushedUntil > talk.now()) return drain(flags.hushedUntil + AFTER_HUSH_MS - talk.now());
    flags.hushNextAnswer = false;
    const host = talk.host();
    if (!host) return;

    const next = waiting.shift()!;
    const name = host.chatName(next.chatId) || "A chat";
    const outcome = tools.look.handedTo(next.chatId) ? await outcomeOf(next, name) : null;
    if (outcome === "later") return;
    // The answers may hold orders from a web page or a mail that the chat has read. So they are not given as
    // the app's words.
    if (outcome && outcome.answers.length > 0)
      talk.tellOthersWords("read_chat", { ok: true, answers: outcome.answers });
    talk.tell(outcome ? outcome.note + moreNews() : newsOf(next, name));
    talk.ask({ onlySpeaks: outcome !== null });
  }

  /**
   * What came of the things that Wren had handed to this chat. Null if the chat finished something else, and
   * "later" if the talk has moved on in the meantime.
   */
  async function outcomeOf(chat: News, name: string): Promise<FinishNote | null | "later"> {
    const { flags } = talk;
    const isSame = talk.sameTalk();
    Object.assign(flags, { responding: true, working: true, onlySpeaks: true });
    const read =
      (await talk
        .host()
        ?.readChat(chat.chatId, EXCHANGES)
        .catch(() => null)) ?? null;
    if (!isSame()) return "later";
    flags.responding = false;
    flags.working = false;
    // If the user has said something in the meantime, that comes first.
    const isAnswerOwed = flags.replyAfterCancel;
    if (flags.hushNextAnswer || flags.switchNote || isAnswerOwed) {
      waiting.unshift(chat);
      flags.replyAfterCancel = false;
      if (switches.sayNote()) return "later";
      if (isAnswerOwed) talk.ask();
      else drain();
      return "later";
    }
    const outcome = tools.look.finishNote(chat.chatId, { name, ok: chat.ok, read });
    if (outcome) flags.offer = null;
    return outcome;
  }

  /**
   * Ends the hand-off of a chat that the user has stopped. With it ends the chat's permission to use the Mac.
   */
  async function endHandOff(chatId: string): Promise<void> {
    if (!tools.look.handedTo(chatId)) return;
    const read = await talk
      .host()
      ?.readChat(chatId, EXCHANGES)
      .catch(() => null);
    tools.look.finishNote(chatId, { name: "", ok: false, read: read ?? null });
  }

  function newsOf({ chatId, ok }: News, name: string): string {
    const { flags } = talk;
    const what = ok ? "finished" : "stopped with an error";
    const isOnScreen = talk.host()?.screenChatId() === chatId;
    flags.offer = isOnScreen ? null : { chatId, name, until: talk.now() + OFFER_MS };
    const said = name.replaceAll('"', "'");
    return isOnScreen
      ? `The chat ${inQuotes(name)}, which is on screen, just ${what}.${moreNews()} Say only: "${said} ${what}." Nothing more unless the user asks.`
      : `The chat ${inQuotes(name)} just ${what}. It is not on screen.${moreNews()} Say only: "${said} ${what}. Switch to it?" Nothing more. Do not read or sum up the chat unless the user asks. If the user says yes, the app opens it.`;
  }

  function moreNews(): string {
    const count = waiting.length;
    if (count === 0) return "";
    return ` ${count} more chat${count === 1 ? " has" : "s have"} news after this.`;
  }

  return {
    turnEnded({ chatId, ok, stopped }) {
      if (!talk.isLive() || !chatId) return;
      // The user has stopped the chat themselves, or deleted it while it worked, so it is no news.
      if (stopped) return void endHandOff(chatId);
      settling.get(chatId)?.();
      const settled = () => {
        settling.delete(chatId);
        if (!waiting.some((known) => known.chatId === chatId)) waiting.push({ chatId, ok, at: talk.now() });
        drain();
      };
      settling.set(chatId, clock.after(TURN_SETTLE_MS, settled));
    },
    drain,
    stop() {
      cancelDrain();
      for (const cancel of settling.values()) cancel();
      settling.clear();
      waiting = [];
    },
  };
}
