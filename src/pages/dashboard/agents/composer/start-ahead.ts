/** The first key of a draft starts the chat's agent, so that the message finds it ready. */
import { keepsProcess } from "../../../../common/rules/clis/agent-clis.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { activeChatRecord } from "../model/chats/selection.ts";
import { composerSettings, pickedModel } from "../model/settings/composer-settings.ts";
import { choiceFor } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isAnswering } from "../model/work/send-state.ts";

const PREWARM_DELAY_MS = 400;

export function bindStartAhead(box: HTMLTextAreaElement): void {
  const hasWords = () => /\S/.test(box.value);
  let wasEmpty = false;
  let timer: number | undefined;

  // Only a user's own edit is announced beforehand, so text that code puts into the box starts nothing.
  box.addEventListener("beforeinput", () => {
    wasEmpty = !hasWords();
  });
  box.addEventListener("input", () => {
    const chatId = state.activeChatId;
    const begun = wasEmpty && hasWords();
    wasEmpty = false;
    if (!begun || !chatId) return;
    clearTimeout(timer);
    timer = window.setTimeout(() => {
      if (state.activeChatId === chatId && hasWords()) prewarmChat(chatId);
    }, PREWARM_DELAY_MS);
  });
}

function prewarmChat(chatId: string): void {
  const address = addressOf(chatId);
  const cli = choiceFor(pickedModel(activeChatRecord(), "agent"))?.cli ?? "";
  if (!address || !keepsProcess(cli) || isAnswering(chatId) || workOf(chatId).senders > 0) return;
  window.zpAgent.chatPrewarm({ ...address, settings: composerSettings() }).catch(() => {});
}
