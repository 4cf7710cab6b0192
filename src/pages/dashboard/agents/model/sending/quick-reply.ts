import { rememberPrompt } from "../chats/prompt-history.ts";
import { activeSpace, chatRecordOf } from "../chats/selection.ts";
import { flashNote } from "../notes.ts";
import { composerSettings } from "../settings/composer-settings.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import { enqueue } from "../work/chat-work.ts";
import { isAnswering, isJobWaiting, isStopping } from "../work/send-state.ts";
import { plainMessage } from "./composer-message.ts";
import { canJoinLive, joinRunning } from "./join-turn.ts";
import { sendTaken } from "./send-taken.ts";

/**
 * Sends the words of a button, and leaves what is half typed in the composer alone. The chat shows `text` and the agent
 * reads `body`, which the button's row has to show too: see `rules/answers/quick-replies.ts`. Returns whether it was sent
 * or queued.
 */
export async function sendQuickReply(chatId: string, text: string, body = text): Promise<boolean> {
  const [space, chat] = [activeSpace(), chatRecordOf(chatId)];
  if (!space || !chat || chatId !== state.activeChatId) {
    flashNote("Open the chat to reply.", "error");
    return false;
  }
  void rememberPrompt(chatId, text);
  const message = { ...plainMessage(text, composerSettings()), body, suggested: true };
  // As with typed messages, a turn that only waits for a job doesn't hold up the reply.
  if (!isAnswering(chatId) || isJobWaiting(chatId) || isStopping(chatId))
    await sendTaken(space, chat, message);
  else {
    enqueue(chatId, message);
    announce({ kind: "message-placed", chatId });
    if (canJoinLive(chat)) void joinRunning(space, chat, message);
  }
  return true;
}
