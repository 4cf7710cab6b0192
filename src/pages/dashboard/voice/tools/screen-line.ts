/** What the speech model is told of the user's screen. */
import { inQuotes } from "../../../../common/rules/voice/in-quotes.ts";
import type { ScreenNow, TalkHost } from "../talk-tools.ts";

/** The dashboard's own name for Home. */
const HOME_VIEW = "today";

export function screenNow(host: TalkHost | null, front = true): ScreenNow {
  const view = document.body.dataset.view || "agents";
  const page = view === HOME_VIEW ? "home" : view;
  const chatId = host?.screenChatId();
  const chat =
    host && chatId
      ? (host.listChats().find(({ id }) => id === chatId) ?? {
          id: chatId,
          name: host.chatName(chatId) || "Untitled",
        })
      : null;
  return { page, chat, chatShown: chat !== null && page === "agents", front };
}

export function screenLine({ page, chat, chatShown, front }: ScreenNow): string {
  const facts = [chat?.agent && `agent ${chat.agent}`, chat?.project && `project ${chat.project}`].filter(
    Boolean,
  );
  const named = chat && inQuotes(chat.name) + (facts.length > 0 ? ` (${facts.join(", ")})` : "");
  const lastOpen = named ? ` The chat last open in agents is ${named}.` : "";
  const where = page === "agents" ? "no chat is open." : `the ${page} page, not a chat.${lastOpen}`;
  const begin = front
    ? "On screen now: "
    : "Tamsel is not the app in front: the user is in another app, which only look can see. In Tamsel: ";
  return begin + (chatShown ? `the chat ${named}.` : where);
}

export function screenLabel({ page, chat, chatShown, front }: ScreenNow): string {
  const away = front ? "" : " (Tamsel not in front)";
  if (chatShown && chat) return chat.name + away;
  if (page === "agents") return `no chat${away}`;
  return `the ${page} page${chat ? ` (last chat: ${chat.name})` : ""}${away}`;
}
