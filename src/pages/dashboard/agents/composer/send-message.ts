/** What becomes of the words in the box: the first message of a new chat, a queued message, or a turn of its own. */
import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { editDraft } from "../model/chats/draft-edits.ts";
import { draftIdOf, readComposer, unmadeChatIn } from "../model/chats/message-box.ts";
import { createUntitledAgent } from "../model/chats/new-chat.ts";
import { activeChatRecord, activeSpace } from "../model/chats/selection.ts";
import { refuseWithoutAgent } from "../model/chats/start-chat.ts";
import { TamselConnectors } from "../model/connectors.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane } from "../model/panes.ts";
import { sendTaken } from "../model/sending/send-taken.ts";
import { catalog } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import { filesArrived } from "./files/attaching.ts";
import { composerIsEmpty, takeComposer } from "./take-composer.ts";

export const sends = ownState(() => ({
  /** By draft whose send is waiting to take the box: its words at each Enter. */
  preparing: new Map<string, string[]>(),
}));

/** Resolves once the message is queued or refused, or its chat's turns are over. */
export async function sendMessage(pressedOn = readComposer(focusedPane()).text): Promise<void> {
  const space = activeSpace();
  const pressedIn = draftIdOf(focusedPane());
  const { preparing } = sends;
  if (!space || composerIsEmpty(focusedPane())) return;
  // A first chat comes on screen before the send that makes it is done.
  const waiting = preparing.get(pressedIn) ?? preparing.get(unmadeChatIn(space.id));
  if (waiting) return addEnter(waiting, pressedOn);

  const enters = [pressedOn];
  preparing.set(pressedIn, enters);
  const chatId = await chatToSendTo(space, pressedIn).finally(() => preparing.delete(pressedIn));
  const chat = activeChatRecord();
  if (!chatId && isAt(space, pressedIn)) keepApart(enters);
  // The box belongs to whichever chat is on screen after the waits.
  if (!chat || chat.id !== chatId) return;
  const sending: Promise<void>[] = [];
  let taken = 0;
  for (const words of enters) {
    const message = takeComposer(words.slice(taken));
    if (!message) break;
    taken = words.length;
    sending.push(sendTaken(space, chat, message));
  }
  await Promise.all(sending);
}

/** What was typed since the last Enter is a message of its own. Enter alone sends nothing twice. */
function addEnter(enters: string[], words: string): void {
  const last = enters.at(-1);
  if (last && words.startsWith(last) && /\S/.test(words.slice(last.length))) enters.push(words);
}

/** Nothing was sent, so all of it is in the box still, where two messages must not run into one. */
function keepApart(enters: string[]): void {
  const { text } = readComposer(focusedPane());
  for (const { length } of enters.toReversed())
    if (text.startsWith(enters.at(-1)!) && length < text.length)
      editDraft(focusedPane(), { insert: "\n", range: [length, length], keepsCaret: true });
}

function isAt(space: ProjectSpace, draftId: string): boolean {
  return state.activeSpaceId === space.id && draftIdOf(focusedPane()) === draftId;
}

async function chatToSendTo(space: ProjectSpace, pressedIn: string): Promise<string | undefined> {
  const pressedInChat = state.activeChatId;
  await filesArrived(pressedInChat);
  if (!catalog.choices.length) await Promise.race([catalog.request, catalog.firstList]);
  if (!isAt(space, pressedIn) || refuseWithoutAgent()) return undefined;
  const chatId = pressedInChat ?? (await createUntitledAgent())?.id;
  // An account that was turned on a moment ago goes with the message.
  await TamselConnectors.settled();
  return chatId;
}
