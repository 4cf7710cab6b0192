/** The user's accounts in other apps, and which of them a chat may use. */
import type { Refusal } from "../../../../common/contract/answers.ts";
import type { ConnectorConnection } from "../../../../common/contract/connectors.ts";
import { askConnectors } from "../../../shared/connector-calls.ts";
import { chooseAccounts, showScreen } from "../../agents/index.ts";
import type { VoiceHost } from "../../agents/voice/index.ts";
import { onChat } from "./chat-tools.ts";
import { errorOf, findIn, refuse, type Tool } from "./tool-call.ts";

const UNREAD = "Could not read the connectors.";

export interface ChatAccounts {
  ok: true;
  place: { projectId: string; chatId: string };
  accounts: Account[];
  selected: string[];
}

type Account = ReturnType<typeof accountRow>;

function accountRow({ id, name: app, label, identity, status }: ConnectorConnection) {
  const own = label || identity.displayName;
  return { id, app, label: own, status, name: `${app} ${own}`.trim() };
}

const shown = ({ app, label, status }: Account) => ({ app, label, status });

export async function readAccounts(): Promise<{ ok: true; accounts: Account[] } | Refusal> {
  const answer = await askConnectors("state");
  return answer.ok ? { ok: true, accounts: answer.connections.map(accountRow) } : errorOf(answer, UNREAD);
}

/**
 * The accounts that a chat may use. If they can't be read, this is a refusal and not an empty list, which the
 * next save would keep.
 */
export async function accountsOf(host: VoiceHost, chatId: string): Promise<ChatAccounts | Refusal> {
  const place = host.chatPlace(chatId);
  if (!place) return refuse("That chat has no project folder.");
  const answer = await askConnectors("chatState", place);
  if (!answer.ok) return errorOf(answer, UNREAD);
  const accounts = answer.connections.map(accountRow);
  return { ok: true, place, accounts, selected: answer.selectedConnectionIds };
}

export const connectors: Tool = async (call) => {
  const action = call.text("action");
  if (action === "connect_new") {
    void showScreen("connectors");
    const app = call.text("app") || "the app";
    const note = `The Connectors page is open. Tell the user to click ${app} there and sign in in their browser; you cannot sign in for them.`;
    return { ok: true, note };
  }
  if (action !== "list") return ofChat(call);
  const read = await readAccounts();
  return read.ok ? { ok: true, accounts: read.accounts.map(shown) } : read;
};

const ofChat = onChat(async ({ host, text }, chat) => {
  const read = await accountsOf(host, chat.id);
  if (!read.ok) return read;
  const { place, accounts, selected } = read;
  const isSelected = ({ id }: Account) => selected.includes(id);
  const action = text("action");
  if (action === "chat")
    return { ok: true, chat: chat.name, accounts: accounts.filter(isSelected).map(shown) };
  if (action !== "add_to_chat" && action !== "remove_from_chat")
    return refuse(`Unknown connectors action ${action}.`);

  const adds = action === "add_to_chat";
  const choices = accounts.filter((one) => (adds ? one.status === "connected" : isSelected(one)));
  if (choices.length === 0) return refuse("No connected account fits. Offer connect_new.");
  const found = findIn(choices, text("account"), "account");
  if (!found.ok) return found;
  const { id, name } = found.chat;
  const others = selected.filter((one) => one !== id);
  const error = await chooseAccounts(place, adds ? [...others, id] : others);
  if (error) return refuse(error);
  return { ok: true, chat: chat.name, account: name, did: adds ? "added" : "removed" };
});
