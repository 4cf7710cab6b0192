/**
 * Sends the words in the box when Enter is pressed. The message may have to wait: for its chat to be made,
 * for a picture, for the list of models. If Enter is pressed again meanwhile, the words typed in between
 * become a message of their own. Words typed after the last Enter stay a draft.
 */
import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { refuseWithoutAgent } from "../model/actions/start-chat.ts";
import { typeAheadOf, typingAhead } from "../model/actions/typing-ahead.ts";
import { editDraft } from "../model/chats/draft-edits.ts";
import { spaceOfChat } from "../model/chats/listed-chats.ts";
import { draftIdOf, readComposer, unmadeChatIn } from "../model/chats/message-box.ts";
import { activeSpace, chatRecordOf } from "../model/chats/selection.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane } from "../model/panes.ts";
import { sendTaken } from "../model/sending/send-taken.ts";
import { TamselConnectors } from "../model/settings/connectors.ts";
import { agentsKnown } from "../model/settings/model-catalog.ts";
import { state } from "../model/state.ts";
import { filesAreDue, filesArrived } from "./files/attaching.ts";
import { composerIsEmpty, takeMessage } from "./take-composer.ts";

export const sends = ownState(() => ({
  /** By chat whose words can't go yet: what its box held at each Enter. */
  preparing: new Map<string, string[]>(),
}));

/** Resolves once the message is queued or refused, or its chat's turns are over. */
export async function sendMessage(): Promise<void> {
  const space = activeSpace();
  const chatId = state.activeChatId;
  if (!space || !holdsSomething()) return;
  const { text } = readComposer(focusedPane());
  const waiting = sends.preparing.get(chatId ?? "");
  if (waiting) addEnter(waiting, text);
  else if (chatId) await sendDraft(chatId, [text]);
  else {
    void typeAheadOf((isElsewhere) => makeFirstChat(space, isElsewhere));
    enterAhead();
  }
}

/** A picture counts also while it is still being saved, and not yet in the box. */
function holdsSomething(): boolean {
  return !composerIsEmpty(focusedPane()) || filesAreDue(draftIdOf(focusedPane()));
}

/** Until the new chat is there, its files stand in the box of the one on screen. */
function filesForNewChat(chatId: string): boolean {
  const { attachments } = readComposer(focusedPane());
  return filesAreDue(chatId) || attachments.some((file) => typingAhead.hasFile(chatId, file));
}

/** Enter on words for the chat that is being made. */
export function enterAhead(): void {
  const { chat: making, enters } = typingAhead;
  const words = typingAhead.words();
  typingAhead.returnCaret();
  const hasFiles = state.activeChatId ? filesForNewChat(state.activeChatId) : holdsSomething();
  if (enters.length > 0) addEnter(enters, words);
  else if (making && (/\S/.test(words) || hasFiles)) {
    enters.push(words);
    const draftId = draftIdOf(focusedPane());
    void making.then((chat) => (chat ? sendDraft(chat.id, enters) : keepApart(draftId, enters)));
  }
}

/** What was typed since the last Enter is a message of its own. Enter alone sends nothing twice. */
function addEnter(enters: string[], words: string): void {
  const last = enters.at(-1);
  if (last !== undefined && words.startsWith(last) && /\S/.test(words.slice(last.length))) enters.push(words);
}

/**
 * Sends what the chat's box held at each Enter, also if the user has gone to another chat by then. What was typed after
 * that stays a draft.
 */
export async function sendDraft(chatId: string, enters: string[]): Promise<void> {
  const { preparing } = sends;
  preparing.set(chatId, enters);
  const sending: Promise<void>[] = [];
  try {
    // Each message waits for its own pictures and long texts. Enter may be pressed again meanwhile.
    while (enters.length > 0 && (await readyToSend(chatId))) {
      const [space, chat] = [spaceOfChat(chatId), chatRecordOf(chatId)];
      if (!space || !chat) break;
      if (refuseWithoutAgent()) {
        keepApart(chatId, enters);
        break;
      }
      const words = enters.shift()!;
      for (const [at, later] of enters.entries()) enters[at] = later.slice(words.length);
      const message = takeMessage(chat, words);
      if (message) sending.push(sendTaken(space, chat, message));
    }
  } finally {
    preparing.delete(chatId);
  }
  await Promise.all(sending);
}

async function makeFirstChat(space: ProjectSpace, isElsewhere: () => boolean) {
  if (!(await filesArrived(unmadeChatIn(space.id)))) return undefined;
  await agentsKnown();
  const isStillMeant = typingAhead.isLeft() || !isElsewhere();
  if (!isStillMeant || space.id !== state.activeSpaceId || refuseWithoutAgent()) return undefined;
  return createUntitledAgent(isElsewhere);
}

async function readyToSend(chatId: string): Promise<boolean> {
  const haveArrived = await filesArrived(chatId);
  await agentsKnown();
  // An account that was turned on a moment ago goes with the message.
  await TamselConnectors.settled();
  return haveArrived;
}

/** Nothing was sent, so the words of all messages are still in the box. A line break keeps them apart. */
function keepApart(draftId: string, enters: string[]): void {
  const pane = focusedPane();
  if (draftIdOf(pane) !== draftId) return;
  const { text } = readComposer(pane);
  for (const { length } of enters.toReversed())
    if (text.startsWith(enters.at(-1)!) && /[^\n]/.test(text.charAt(length)))
      editDraft(pane, { insert: "\n", range: [length, length], keepsCaret: true });
}
