import type { BroughtSettings, ChatSendRequest } from "../../../common/contract/records/chat.ts";
import { addressOf } from "../../chats/index.ts";
import type { TurnTrigger } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";
import { chatTurnSettings, obeysFolder, settingsFolder, withMessageSettings } from "./turn-settings.ts";

/**
 * Settles with a folder's first messages whether agents use its settings, and answers about which the user has to be asked.
 * Only their own message waits for that, and only where its agent would obey them. What is made later in a folder that came
 * without any is no stranger's.
 */
export async function settleSettings(
  services: TurnServices,
  request: ChatSendRequest,
  trigger: TurnTrigger,
): Promise<BroughtSettings | undefined> {
  const { chats, folderSettings, participants, isTrustedInTerminal } = services;
  const { repoPath } = addressOf(request);
  const chat = chats.readChat(addressOf(request));
  const folder = chat && settingsFolder(services, repoPath, chat);
  if (!folder || folderSettings.isAnswered(folder)) return undefined;

  const isTrusted = isTrustedInTerminal(folder);
  if (!isTrusted) await participants.together("clearSettings", folder);
  const files = isTrusted ? [] : folderSettings.leftOut(folder);
  const asked = withMessageSettings(services, chat, request.settings);
  if (files.length > 0 && trigger === "user" && obeysFolder(chatTurnSettings(services, repoPath, asked)))
    return { folder, files };
  folderSettings.note(folder, files.length > 0 ? "read-only" : "any");
  return undefined;
}
