import type { BroughtSettings, ChatSendRequest } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { addressOf } from "../../chats/index.ts";
import type { TurnTrigger } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";
import { chatTurnSettings, obeysFolder, settingsPlace, withMessageSettings } from "./turn-settings.ts";

/**
 * The settings about which the user has to be asked before the message is sent. Only their own message waits for that, and
 * only where its agent would obey them.
 */
export async function settleSettings(
  services: TurnServices,
  request: ChatSendRequest,
  trigger: TurnTrigger,
): Promise<BroughtSettings | undefined> {
  const { chats, folderSettings, participants, isTrustedInTerminal } = services;
  const { repoPath } = addressOf(request);
  const chat = chats.readChat(addressOf(request));
  const place = chat && settingsPlace(services, repoPath, chat);
  if (!place || folderSettings.isAnswered(place.folder)) return undefined;

  const asked = withMessageSettings(services, chat, request.settings);
  const cli = cliOf(asked.coderChoiceId);
  const isObeyed = () => cli && folderSettings.leftOut(place, cli).length > 0;
  if (isObeyed()) {
    if (isTrustedInTerminal(place.folder)) {
      folderSettings.note(place.folder, "any");
      return undefined;
    }
    await participants.together("tidySettings", place.folder);
    if (place.cwd !== place.folder) await participants.together("tidySettings", place.cwd);
    if (isObeyed() && trigger === "user" && obeysFolder(chatTurnSettings(services, repoPath, asked)))
      return folderSettings.broughtTo(place);
  }
  return undefined;
}
