/** After an answer, the chat's own agent is asked what this user would say next. The composer offers it. */
import { join } from "node:path";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { currentAnswer } from "../../common/rules/composer/current-answer.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import { type FolderUser, rewriteRootPath } from "../projects/index.ts";
import { listenerFor, type Turn, type TurnParticipant, type Turns } from "../turns/index.ts";
import { type Embed, Examples } from "./examples.ts";
import { learntReply } from "./learnt-reply.ts";
import { cleanSuggestion, suggestPrompt } from "./suggestion-text.ts";

const EXAMPLES_FILE = "reply-examples.json";
const SUGGEST_TIMEOUT_MS = 60_000;

interface SuggestionNeeds {
  chats: Chats;
  turns: Pick<Turns, "cheapPass">;
  embed: Embed;
}

export interface Suggestions extends Domain {
  readonly participant: TurnParticipant;
  readonly folderUser: FolderUser;
  /** Chats belong to the computer, so nothing tells which account a reply in them came from: all are forgotten. */
  forgetAccount(): void;
}

export function createSuggestions(host: Host, { chats, turns, embed }: SuggestionNeeds): Suggestions {
  const { reportError: report } = host.errors;
  /** The chats that want a suggestion, from a turn's start on. Whatever makes it needless aborts it. */
  const wanted = new Map<string, AbortController>();
  let store: Examples | undefined;

  const examples = () =>
    (store ??= new Examples({ file: join(host.dataDir, EXAMPLES_FILE), clock: host.clock, report, embed }));

  function drop({ chatId }: ChatAddress): undefined {
    wanted.get(chatId)?.abort();
    wanted.delete(chatId);
  }

  function learnFrom({ address, chat, settings, login, userRowId }: Turn): void {
    const answer = currentAnswer(chat.messages);
    const message = chats.readChat(address)?.messages.findLast(({ id }) => id === userRowId);
    const learnt = answer && message && learntReply(answer.text, message);
    if (!learnt) return;
    const messageIds = [answer.id, message.id];
    const saidTo = listenerFor(address.repoPath, settings.choiceId, login);
    examples().add({ ...learnt, chatId: address.chatId, messageIds, saidTo });
  }

  async function suggest({ address }: Turn, stop: AbortSignal): Promise<void> {
    const messages = () => chats.readChat(address)?.messages ?? [];
    const answer = currentAnswer(messages());
    if (!answer || stop.aborted) return;
    const question = messages().findLast(({ role, text }) => role === "user" && text.trim());

    const { ok, texts } = await turns.cheapPass({
      kind: "suggestion",
      on: address,
      prompt: async (reader) =>
        suggestPrompt(question?.text ?? "", answer.text, await examples().habitsFor(answer.text, reader)),
      timeoutMs: SUGGEST_TIMEOUT_MS,
      stop,
    });
    const text = ok ? cleanSuggestion(texts.at(-1) ?? "") : "";
    if (text && !stop.aborted && currentAnswer(messages())?.id === answer.id)
      chats.sendChatEvent(address.chatId, { kind: "suggestion", text, afterMessageId: answer.id });
  }

  return {
    participant: {
      name: "suggestions",
      begin(turn) {
        const { address } = turn;
        const run = new AbortController();
        drop(address);
        wanted.set(address.chatId, run);
        return {
          async inBackground({ result }) {
            learnFrom(turn);
            // Not awaited: a chat that only waits for a suggestion must not count as working.
            if (result.ok) suggest(turn, run.signal).catch((error) => report("suggestion", error));
          },
        };
      },
      tabClosed: drop,
      chatCut(address, { dropped }) {
        drop(address);
        const gone = new Set(dropped.map(({ id }) => id));
        examples().forget(({ messageIds }) => messageIds.some((id) => gone.has(id)));
      },
      chatDeleted(address) {
        drop(address);
        examples().forget(({ chatId }) => chatId === address.chatId);
      },
    },
    folderUser: {
      moved: ({ source, destination }) =>
        examples().moveProjects((repoPath) => rewriteRootPath(repoPath, source, destination)),
    },
    forgetAccount: () => examples().forget(() => true),
    quitSteps: { exit: { examples: () => store?.flush() } },
  };
}
