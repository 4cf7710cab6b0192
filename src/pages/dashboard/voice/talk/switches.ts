/**
 * Opens a chat when the user asks for it in plain words. The app does that itself, and the speech model only
 * confirms it.
 */
import { inQuotes } from "../../../../common/rules/voice/in-quotes.ts";
import type { TalkContext } from "./context.ts";
import type { ScreenLine } from "./screen-line.ts";

export interface Switches {
  /** True if the words were a plain "switch to ..." and the chat has been opened. */
  switchIfAsked(transcript: string): Promise<boolean>;
  /** Opens the chat that Wren has offered. */
  acceptOffer(): Promise<void>;
  /** Has Wren say the waiting note. Returns whether there was one. */
  sayNote(): boolean;
}

export function createSwitches(talk: TalkContext, screen: ScreenLine): Switches {
  const { match } = talk.parts.tools;

  function sayNote(): boolean {
    const { switchNote } = talk.flags;
    if (!switchNote) return false;
    talk.flags.switchNote = "";
    talk.tell(switchNote);
    talk.ask();
    return true;
  }

  /**
   * Has Wren say the note at once, or when the current answer has ended. If tools are running, the note takes
   * the place of the answer that would follow them.
   */
  function sayInstead(note: string): void {
    const { flags } = talk;
    flags.switchNote = note;
    talk.cutOff();
    if (flags.working) return;
    if (flags.responding) talk.cancelAnswer();
    else sayNote();
  }

  const opened = (name: string, why: string) =>
    `The app opened the chat ${inQuotes(name)} because the user ${why}. It is on screen now. Confirm in a few words. Do not call open_chat.`;

  return {
    sayNote,

    async switchIfAsked(transcript) {
      const host = talk.host();
      if (!host || !talk.isLive()) return false;
      const chats = host.listChats();
      const words = match.switchRequest(transcript, chats);
      if (!words) return false;
      // "Switch to Opus" means the model, also when a single chat runs on it.
      const found = match.findChat(
        chats.map((chat) => ({ ...chat, agent: "" })),
        words,
      );
      if (!found.ok) {
        talk.log({
          kind: "switch-heard",
          chat: words,
          ok: false,
          error: found.error,
          matches: found.matches,
        });
        return false;
      }
      const { id, name } = found.chat;
      if (id === host.screenChatId()) return false;
      const isSame = talk.sameTalk();
      const { ok, error = "" } = await host.openChat(id).catch(failed);
      talk.log({ kind: "switch", chat: words, ok, error, onScreen: ok ? name : "" });
      if (!isSame()) return true;
      if (!ok) return false;
      screen.sync();
      sayInstead(opened(name, "asked to switch"));
      return true;
    },

    async acceptOffer() {
      const { offer } = talk.flags;
      if (!offer) return;
      talk.flags.offer = null;
      const { chatId, name } = offer;
      const isSame = talk.sameTalk();
      const { ok, error = "" } = (await talk.host()?.openChat(chatId).catch(failed)) ?? { ok: false };
      talk.log({ kind: "switch-offer", chat: name, ok, error, onScreen: ok ? name : "" });
      if (!isSame()) return;
      if (ok) screen.sync();
      sayInstead(
        ok
          ? opened(name, "said yes")
          : `The user said yes, but the chat ${inQuotes(name)} could not be opened. Say so in a few words.`,
      );
    },
  };
}

const failed = (error: unknown) => ({ ok: false, error: error instanceof Error ? error.message : "" });
