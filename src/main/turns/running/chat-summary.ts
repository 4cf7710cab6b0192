/** The summary that a chat is exported as. It is written by a run of its own and kept until the conversation changes. */
import type { Answer } from "../../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../../common/contract/records/chat.ts";
import { exportChat, wordsWithPastes } from "../../chats/index.ts";
import { chatRedactor } from "../turn-masking.ts";
import type { TurnServices } from "../turn-services.ts";
import { cheapPass } from "./cheap-pass.ts";

const SUMMARY_CHOICE = "claude:opus";
const SUMMARY_TIMEOUT_MS = 10 * 60_000;
const SUMMARY_PROMPT = `Summarise this coding session for someone who was not there.

What was asked, what was decided, what changed, and anything left open.
Keep it short and plain. No preamble.

`;

export type Summarise = (
  address: ChatAddress,
  chat: ChatRecord,
) => Promise<Answer<{ text: string; cached?: true }>>;

export function createSummaries(services: TurnServices): Summarise {
  const { chats, shell } = services;
  const pending = new Map<string, ReturnType<Summarise>>();

  const write: Summarise = async (address, chat) => {
    await shell.warmLoginPath();
    const redact = chatRedactor(services, address.repoPath, chat);
    const { ok, error, texts } = await cheapPass(services, {
      kind: "summary",
      on: address,
      choiceId: SUMMARY_CHOICE,
      effort: "",
      timeoutMs: SUMMARY_TIMEOUT_MS,
      prompt:
        SUMMARY_PROMPT + exportChat(chat, (message) => redact(wordsWithPastes(message, chats.readPaste))),
    });
    // A CLI that is signed out or over its limit says so as text, which is no summary.
    if (!ok || texts.length === 0)
      return { ok: false, error: redact(error ?? "") || "The summary came back empty." };
    const summary = `# ${chat.title}\n\n${redact(texts.join("\n\n").trim())}\n`;
    chats.updateChat(address, { summary, summaryStamp: summaryStamp(chat) });
    return { ok: true, text: summary };
  };

  return async (address, chat) => {
    if (chat.summary && chat.summaryStamp === summaryStamp(chat))
      return { ok: true, text: chat.summary, cached: true };
    const run = pending.get(chat.id) ?? write(address, chat).finally(() => pending.delete(chat.id));
    pending.set(chat.id, run);
    return run;
  };
}

/** Changes with the conversation. The chat's time wouldn't do, since saving the summary moves it. */
function summaryStamp({ messages }: ChatRecord): string {
  return `${messages.length}:${messages.at(-1)?.id ?? ""}`;
}
