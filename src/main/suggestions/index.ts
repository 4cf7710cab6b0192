/** After an answer, the chat's own agent is asked what this user would say next. The composer offers it. */
import { join } from "node:path";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { currentAnswer } from "../../common/rules/composer/current-answer.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import type { Turn, TurnParticipant, Turns } from "../turns/index.ts";
import { type Embed, Examples } from "./examples.ts";
import { pairOf, savedPairs } from "./reply-pairs.ts";
import { cleanSuggestion, suggestPrompt } from "./suggestion-text.ts";

const EXAMPLES_FILE = "agent-suggest-examples.json";
const SUGGEST_TIMEOUT_MS = 60_000;

interface SuggestionNeeds {
  chats: Chats;
  turns: Pick<Turns, "cheapPass">;
  /** All that the user has worked in. */
  listProjects(): Promise<string[]>;
  embed: Embed;
}

export interface Suggestions extends Domain {
  readonly participant: TurnParticipant;
}

export function createSuggestions(
  host: Host,
  { chats, turns, listProjects, embed }: SuggestionNeeds,
): Suggestions {
  const { reportError: report } = host.errors;
  /** The chats that want a suggestion, from a turn's start on. Whatever makes it needless aborts it. */
  const wanted = new Map<string, AbortController>();
  let store: Examples | undefined;
  let hasReadOthers = false;

  const examples = () =>
    (store ??= new Examples({ file: join(host.dataDir, EXAMPLES_FILE), clock: host.clock, report, embed }));

  function drop({ chatId }: ChatAddress): undefined {
    wanted.get(chatId)?.abort();
    wanted.delete(chatId);
  }

  function learnFrom({ address, chat, userRowId }: Turn): void {
    const answer = currentAnswer(chat.messages);
    const row = chats.readChat(address)?.messages.findLast(({ id }) => id === userRowId);
    const pair = answer && row && pairOf(answer.text, { ...row }, address.repoPath);
    if (pair) examples().add([pair]);
  }

  async function readOtherProjects(): Promise<void> {
    hasReadOthers = true;
    for (const repoPath of await listProjects()) await examples().backfill(repoPath, savedPairs);
  }

  async function suggest(address: ChatAddress, stop: AbortSignal): Promise<void> {
    const messages = () => chats.readChat(address)?.messages ?? [];
    const answer = currentAnswer(messages());
    if (!answer || stop.aborted) return;
    const question = messages().findLast(({ role, text }) => role === "user" && text.trim());

    await examples().backfill(address.repoPath, savedPairs);
    if (!hasReadOthers) readOtherProjects().catch((error) => report("suggestion-examples", error));
    const prompt = suggestPrompt(question?.text ?? "", answer.text, await examples().habitsFor(answer.text));
    const pass = { kind: "suggestion", on: address, prompt, timeoutMs: SUGGEST_TIMEOUT_MS, stop };
    const { ok, texts } = await turns.cheapPass(pass);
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
            if (result.ok) suggest(address, run.signal).catch((error) => report("suggestion", error));
          },
        };
      },
      tabClosed: drop,
      chatCut: drop,
      chatDeleted: drop,
    },
    quitSteps: { exit: { examples: () => store?.flush() } },
  };
}
