/** A chat that has no name yet gets one from its own agent, after its first answer. */
import { UNTITLED } from "../../../common/rules/chats/agent-chat-name.ts";
import { exportChat, lastTextMessage } from "../../chats/index.ts";
import type { TurnParticipant } from "../participant.ts";
import { cheapPass } from "../running/cheap-pass.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

const TITLE_TIMEOUT_MS = 90_000;
const MAX_TITLE_WORDS = 4;
/** A longer reply is a sentence about the work, not a name for it. */
const SENTENCE_WORDS = 8;

const NAMING_PROMPT = `Name this coding session, so someone can find it again in a list of tabs.

Use exactly 2 or 3 words, all lowercase, joined with "-" and no spaces.
For example: fix-login or meeting-insights-edit. No quotes, no trailing full stop, and not
the words "session" or "chat".
Say what is being worked on, not what was asked. Reply with the name alone.
Write it from the transcript below alone. Do not run any tools.

`;

export function naming(services: TurnServices): TurnParticipant {
  return {
    name: "naming",
    begin: (turn) => ({ afterTurn: () => maybeTitle(services, turn) }),
    tabClosed: ({ chatId }) => services.passes.stop(chatId, "title"),
  };
}

/** When it comes to nothing the next turn tries again. */
async function maybeTitle(services: TurnServices, { address }: Turn): Promise<void> {
  const { chats, runtimes, passes } = services;
  const { chatId } = address;
  const unnamed = () => chats.readChat(address)?.agentName.trim().toLowerCase() === UNTITLED.toLowerCase();
  if (runtimes.isClosed(chatId) || runtimes.isAnswering(chatId) || passes.isRunning(chatId, "title")) return;
  const chat = chats.readChat(address);
  if (!chat || !unnamed() || !lastTextMessage(chat, "assistant")) return;

  const { ok, texts } = await cheapPass(services, {
    kind: "title",
    on: address,
    prompt: NAMING_PROMPT + exportChat(chat),
    timeoutMs: TITLE_TIMEOUT_MS,
  });
  // Only the last block: one before it may announce the work.
  const agentName = ok ? cleanTitle(texts.at(-1) ?? "") : "";
  if (!agentName || !unnamed()) return;
  chats.updateChat(address, { agentName });
  services.sendChatEvent(chatId, { kind: "renamed", agentName });
}

/** Empty when the reply holds no name. */
export function cleanTitle(reply: string): string {
  const lines = reply.split("\n").map((line) => line.trim());
  const words = (lines.find((line) => line && !line.endsWith(":")) ?? "")
    .replace(/^(?:[-*\s]|\d+[.)]\s)+/, "")
    .replace(/^["'`]/, "")
    .replace(/[*"'`.,;:]+$/, "")
    .trim()
    .split(/\s+/);
  if (words.length > SENTENCE_WORDS) return "";
  return words
    .slice(0, MAX_TITLE_WORDS)
    .join(" ")
    .replace(/[.,;:]+$/, "");
}
