/** Under a message of the user's: sends it again at a set time, day after day. */
import type { ChatAddress } from "../../../../../common/contract/records/chat.ts";
import type { UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import type { Repeat } from "../../../../../common/contract/records/chat-work.ts";
import { describe } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { keepingKeys } from "../../../../shared/typed-meanwhile.ts";
import { repeatState, repeatsOf } from "../../../schedules/repeats.ts";
import { addressOf } from "../../model/chats/listed-chats.ts";

/** None for a message without words, or for one that a schedule sent. */
export function repeatButton(message: UserMessage, chatId: string): HTMLElement[] {
  const { id, text, attachments, origin } = message;
  if (!text.trim() || origin) return [];
  const button = iconButton("calendar", "");
  button.dataset.repeats = id;
  button.dataset.analyticsId = "schedule_repeat_message";
  if (attachments?.length) {
    describe(button, "Repeat supports text messages. Send instructions without attachments first.");
    button.ariaDisabled = "true";
    return [button];
  }
  labelOne(button, repeatsOf(chatId));
  onPress(button, () => {
    const address = addressOf(chatId);
    return address && openRepeat(address, id);
  });
  return [button];
}

export async function openRepeat(address: ChatAddress, messageId: string): Promise<void> {
  const { openRepeatDialog } = await keepingKeys(() => import("../../../schedules/repeat-dialog.ts"));
  openRepeatDialog(address, messageId);
}

export function labelRepeatButtons(scope: ParentNode, repeats: Repeat[]): void {
  for (const button of scope.querySelectorAll<HTMLElement>("[data-repeats]:not([aria-disabled])"))
    labelOne(button, repeats);
}

function labelOne(button: HTMLElement, repeats: Repeat[]): void {
  const repeat = repeats.find(({ messageId }) => messageId === button.dataset.repeats);
  const label = repeat
    ? `${repeat.enabled ? `Repeats ${repeat.time}` : "Repeat paused"}. ${repeatState(repeat)}`
    : "Repeat this message on a schedule";
  if (button.ariaLabel !== label) describe(button, label);
}
