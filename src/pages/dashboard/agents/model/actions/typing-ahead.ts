/**
 * Making a chat takes a moment, and longer with a worktree of its own. What the user types and sends
 * meanwhile is meant for the new chat, and must not reach the agent of the chat that is still on screen.
 */

import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import { forgetEdits } from "../chats/draft-edits.ts";
import {
  draftIdOf,
  draftOf,
  focusComposer,
  forgetDraft,
  messageBox,
  replaceDraft,
} from "../chats/message-box.ts";
import { answerWithin } from "../late-answers.ts";
import { ownState } from "../own-state.ts";
import { focusedPane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import type { Draft } from "../work/unsent.ts";

/** After this time, other chats no longer wait for the new one. Its folder may be one that doesn't answer. */
const LONGEST_HOLD_MS = 60_000;

type Making = Promise<{ id: string } | undefined>;

export const typingAhead = ownState(() => ({
  /** The chat that the user has asked for and doesn't see yet. */
  chat: null as Making | null,
  /** What the user has typed for that chat so far. */
  words: (): string => "",
  /**
   * What `words` returned at each Enter. Each is a message that the composer sends once the chat is there.
   */
  enters: [] as string[],
  /** The user has gone to another chat, and what they type is for that one. */
  isElsewhere: (): boolean => false,
  /** Called when the user asks for one more chat. What they type from then on is not for this one. */
  leave: (): void => {},
  /**
   * Whether the chat that is being made now was left in this way. What is in the box is then for a later one.
   */
  isLeft: (): boolean => false,
  /** Puts the caret behind `words`. */
  returnCaret: (): void => {},
  /**
   * Called when the start of a draft was changed, but not by typing: `gone` was sent as a message, or `come`
   * was put in from another box.
   */
  startChanged: (_chatId: string, _gone: string, _come: string): void => {},
  /** Called for files that come late, and were added before the user asked for this chat. */
  keepFiles: (_files: readonly Attachment[]): void => {},
  /** Whether a file in a chat's box is meant for the new one. */
  hasFile: (_chatId: string, _file: Attachment): boolean => false,
}));

/** `make` makes a chat in that project, and brings it on screen unless the user is elsewhere by then. */
export async function typeAheadOf(
  make: (isElsewhere: () => boolean) => Making,
  inSpaceId = state.activeSpaceId,
): Promise<void> {
  const fromDraft = draftIdOf(focusedPane());
  // A project's first chat needs no watching, since it gets all that is in the box.
  const isFirst = !state.activeChatId && (!state.activeSpaceId || state.activeSpaceId === inSpaceId);
  const from = isFirst ? null : fromDraft;
  const earlier = typingAhead.chat;
  if (earlier) typingAhead.leave();
  const typing = watchTyping(fromDraft);
  const others = new Set(state.chats.map(({ id }) => id).filter((id) => id !== from));
  // A user who has asked for one more chat types for that one, so this chat doesn't come on screen.
  const spaceId = state.activeSpaceId;
  const isElsewhere = () =>
    left !== undefined ||
    (state.activeChatId
      ? others.has(state.activeChatId)
      : spaceId !== null && state.activeSpaceId !== spaceId);
  let left: Draft | undefined;
  const begin = () => {
    // Chats that were asked for earlier are there by now.
    for (const { id } of state.chats) if (id !== from) others.add(id);
    typingAhead.isLeft = () => left !== undefined;
    return make(isElsewhere);
  };
  // Chats are made one after another, so that the one asked for last comes on screen.
  const making = answerWithin(LONGEST_HOLD_MS, earlier ? earlier.then(begin) : begin())
    .then((chat) => {
      if (chat) putFirst(chat.id, left ?? typing.take());
      else if (left) putFirst(fromDraft, { ...left, text: left.text && `${left.text}\n` });
      return chat;
    })
    .finally(() => {
      window.removeEventListener("tamsel:chat-shown", stayElsewhere);
      if (typingAhead.chat !== making) return;
      typingAhead.chat = null;
      redraw.composer();
    });
  typingAhead.chat = making;
  typingAhead.enters = [];
  typingAhead.isElsewhere = isElsewhere;
  const leave = () => {
    if (left) return;
    if (from) {
      left = typing.take();
      typing.returnCaret();
    } else {
      left = draftOf(fromDraft);
      forgetDraft(fromDraft);
      forgetEdits(fromDraft);
    }
  };
  typingAhead.leave = leave;
  // Whoever has gone to another chat, and comes back before this one is there, writes for the chat on screen.
  const stayElsewhere = () => {
    if (from && typingAhead.chat === making && isElsewhere()) leave();
  };
  window.addEventListener("tamsel:chat-shown", stayElsewhere);
  typingAhead.returnCaret = typing.returnCaret;
  typingAhead.startChanged = typing.startChanged;
  typingAhead.keepFiles = typing.keepFiles;
  typingAhead.hasFile = (chatId, file) =>
    chatId === from && typingAhead.chat === making && !left && !typing.wasThere(file);
  typingAhead.words = () => {
    const inBox = messageBox(focusedPane()).value;
    if (!from) return inBox;
    // The new chat comes on screen before it has been given what was typed.
    return draftIdOf(focusedPane()) === from ? typing.words() : typing.words() + inBox;
  };
  if (!state.activeChatId) {
    // The message box may have been hidden, and can't take the caret until it is drawn.
    redraw.composer();
    redraw.now();
    focusComposer();
  }
  await making;
}

/** From now on, knows what is typed at the caret of this chat's draft or attached to it, and can take it out. */
function watchTyping(chatId: string) {
  const box = messageBox(focusedPane());
  let before = box.value;
  const filesBefore = [...draftOf(chatId).attachments];
  // If the box doesn't have the focus, the next key goes behind the words that are selected in it.
  const hasCaret = document.activeElement === box;
  let head = before.slice(0, hasCaret ? box.selectionStart : box.selectionEnd);
  const tail = before.slice(box.selectionEnd);
  const words = () => {
    const { text } = draftOf(chatId);
    const isAddition = text !== before && text.startsWith(head) && text.slice(head.length).endsWith(tail);
    return isAddition ? text.slice(head.length, text.length - tail.length) : "";
  };
  const wasThere = ({ path }: Attachment) => filesBefore.some((file) => file.path === path);
  const take = (): Draft => {
    const { text, attachments, pastes } = draftOf(chatId);
    const typed = words();
    const isTyped = ({ token }: { token: string }) => typed.includes(token);
    const files = attachments.filter((file) => !wasThere(file));
    if (typed || files.length > 0) {
      replaceDraft(chatId, {
        text: typed ? before : text,
        attachments: attachments.filter(wasThere),
        pastes: pastes.filter((held) => !isTyped(held)),
      });
      forgetEdits(chatId);
    }
    return { text: typed, attachments: files, pastes: pastes.filter(isTyped) };
  };
  const returnCaret = () => {
    const place = box.value.length - tail.length;
    if (draftIdOf(focusedPane()) === chatId) box.setSelectionRange(place, place);
  };
  const startChanged = (changedId: string, gone: string, come: string) => {
    if (changedId !== chatId || !head.startsWith(gone)) return;
    before = come + before.slice(gone.length);
    head = come + head.slice(gone.length);
  };
  const keepFiles = (files: readonly Attachment[]) => void filesBefore.push(...files);
  return { words, take, returnCaret, startChanged, keepFiles, wasThere };
}

function putFirst(chatId: string, typed: Draft): void {
  if (!typed.text && typed.attachments.length === 0) return;
  typingAhead.startChanged(chatId, "", typed.text);
  const { text, attachments, pastes } = draftOf(chatId);
  replaceDraft(chatId, {
    text: typed.text + text,
    attachments: [...typed.attachments, ...attachments],
    pastes: [...typed.pastes, ...pastes],
  });
}
