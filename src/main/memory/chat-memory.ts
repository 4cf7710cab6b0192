/** Memory in a chat: what is put in front of a message, and what is learnt after its turn. */

import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { MemoryRetrieval } from "../../common/contract/records/chat-message.ts";
import { isUntitled } from "../../common/rules/chats/agent-chat-name.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Host } from "../base/host.ts";
import { type Chats, type Cut, turnsFrom } from "../chats/index.ts";
import { isReadOnly } from "../clis/index.ts";
import { memoryBranchOf } from "../projects/index.ts";
import type { Turn, Turns } from "../turns/index.ts";
import { EXTRACT_TIMEOUT_MS, MemoryExtractor } from "./extract/extractor.ts";
import type { ProjectMemories } from "./project-memory.ts";
import { entryDigest, reviewBlock, turnBlock, turnContext } from "./recall/block.ts";
import { EMBED_MODEL_ID } from "./recall/embeddings.ts";
import { pick } from "./recall/pick.ts";
import { type Candidate, formatLine } from "./store/lesson.ts";
import { activeEntries, recordUse } from "./store/lessons.ts";
import { getBranchMemory, updateBranchMemory } from "./store/notes.ts";
import { memoryOf } from "./store/place.ts";

const RECENT_MESSAGES = 80;
const RECENT_FILES = 20;
const PAUSE_AFTER_CUT_MS = 60 * 60_000;

export interface Recalled {
  text: string;
  /** The digests of all lines that the thread knows once this turn has gone through. */
  digests: string[];
  retrieval: MemoryRetrieval;
}

export interface ChatMemoryNeeds {
  chats: Chats;
  turns: Turns;
}

interface ChatExtractor {
  repoPath: string;
  extractor: MemoryExtractor;
  stop: AbortController;
}

export function createChatMemory(host: Host, { chats, turns }: ChatMemoryNeeds, memories: ProjectMemories) {
  const { clock } = host;
  const extractors = new Map<string, ChatExtractor>();
  /** When a pass was last cut by its time limit, by the chat's model. */
  const cutAt = new Map<string, number>();

  /** Never rejects: memory that fails costs a turn only its memory. */
  async function recall(turn: Turn, branch: string): Promise<Recalled> {
    const began = clock.now();
    const { retrieval, ...told } = await blockFor(turn, branch).catch(() => ({
      text: "",
      digests: [],
      retrieval: {},
    }));
    return {
      ...told,
      retrieval: {
        version: 1,
        at: clock.now(),
        cli: turn.cli,
        mode: "unavailable",
        fallbackReason: "retrieval-error",
        activeEntries: 0,
        excludedEntries: 0,
        storedVectors: 0,
        selected: [],
        model: EMBED_MODEL_ID,
        embeddingMs: 0,
        durationMs: clock.now() - began,
        ...retrieval,
      },
    };
  }

  async function blockFor({ address, chat, message, redact, knows, settings }: Turn, branch: string) {
    const place = await memoryOf(address.repoPath);
    const heard = knows.told.memory ?? [];
    const isHeard = (entry: Candidate) => heard.includes(entryDigest(redact(formatLine(entry))));
    const pool = await activeEntries(place);
    const asked = clock.now();
    const query = await memories.queryOf(place, message.shown || message.text);
    const embeddingMs = clock.now() - asked;
    // Lessons that the thread knows are left out after the pick, so that no weaker ones take their place.
    const all = pick(pool, query, { files: recentChatFiles(chat) });
    const picked = all.filter(({ entry }) => !isHeard(entry));

    const lessons = picked.map(({ entry }) => entry);
    // A Planner can't run the command that looks further.
    const context = isReadOnly(settings.mode)
      ? await reviewBlock(place, branch, lessons, message.text)
      : turnContext(place, branch, lessons);
    const told = turnBlock(redact(context), heard);
    const retrieval: Partial<MemoryRetrieval> = {
      mode: query.reason ? "words" : "hybrid",
      fallbackReason: query.reason,
      activeEntries: pool.length,
      excludedEntries: all.length - picked.length,
      storedVectors: pool.filter(({ id }) => query.vectors?.has(id)).length,
      selected: picked.map(({ entry: { id }, ...why }) => ({
        id,
        ...why,
        included: told.text.includes(` ${id}] `),
      })),
      embeddingMs,
    };
    return { text: told.text, digests: told.heard, retrieval };
  }

  async function countUses({ repoPath }: ChatAddress, { selected }: MemoryRetrieval): Promise<void> {
    const ids = selected.flatMap(({ id, included }) => (included ? id : []));
    if (ids.length > 0) await recordUse(await memoryOf(repoPath), ids, clock.now());
  }

  /** The Shared memory dialog offers every branch that an agent has worked on. A plain folder's chats have none. */
  async function noteAgent(chat: ChatRecord, branch: string, { repoPath }: ChatAddress): Promise<void> {
    if (branch === chat.id) return;
    const place = await memoryOf(repoPath);
    const { updatedAt, agentName: known } = getBranchMemory(place, branch);
    const agentName = isUntitled(chat.agentName) ? "" : chat.agentName;
    if (updatedAt > 0 && (known || !agentName)) return;
    await updateBranchMemory(place, branch, clock.now(), (stored) => ({
      agentName: stored.agentName || agentName,
    }));
  }

  /** The turn's own rows go to the chat's extractor, which runs a pass only when enough has gathered. */
  async function learnFrom({ address, userRowId }: Turn, ended: ChatRecord): Promise<void> {
    const from = ended.messages.findLastIndex(({ id }) => id === userRowId);
    const { extractor } = extractorOf(address);
    if (from >= 0) await extractor.onTurnEnd(turnsFrom(ended, from));
    await memories.maintain(address.repoPath);
  }

  function extractorOf(address: ChatAddress): ChatExtractor {
    const { repoPath, chatId } = address;
    const held = extractors.get(chatId);
    if (held?.repoPath === repoPath) return held;
    const stop = new AbortController();
    const extractor = new MemoryExtractor(host, {
      repoPath,
      key: chatId,
      neighbours: memories.neighbours,
      async runModel(prompt) {
        const model = chats.readChat(address)?.coderChoiceId ?? "";
        // A slow server on the user's computer answers one request at a time. A pass that can't end there, tried again
        // after each answer, would keep the next message waiting every time.
        if (clock.steady() - (cutAt.get(model) ?? -Infinity) < PAUSE_AFTER_CUT_MS)
          return { ok: false, texts: [] };
        const result = await turns.cheapPass({
          kind: "memory",
          on: address,
          prompt,
          timeoutMs: EXTRACT_TIMEOUT_MS,
          stop: stop.signal,
        });
        if (result.outcome === "failed" && result.failure === "time-limit") cutAt.set(model, clock.steady());
        return result;
      },
      facts() {
        const chat = !stop.signal.aborted && chats.readChat(address);
        if (!chat) return null;
        const { agentName, coderChoiceId: model } = chat;
        const cwd = chat.cwd || repoPath;
        const source = {
          sessionId: chatId,
          agentName,
          model,
          cli: cliOf(model),
          branch: memoryBranchOf(chat, cwd),
        };
        return { source, cwd, redact: turns.redactorFor(address) };
      },
      lastSteps(count) {
        const chat = chats.readChat(address);
        return chat ? turnsFrom(chat).slice(-count) : [];
      },
    });
    const made: ChatExtractor = { repoPath, extractor, stop };
    extractors.set(chatId, made);
    return made;
  }

  return {
    recall,
    countUses,
    noteAgent,
    learnFrom,
    chatCut({ chatId }: ChatAddress, { chat, dropped }: Cut): void {
      extractors.get(chatId)?.extractor.forget(turnsFrom({ ...chat, messages: dropped }));
    },
    chatDeleted({ chatId }: ChatAddress): void {
      extractors.get(chatId)?.stop.abort();
      extractors.delete(chatId);
    },
  };
}

function recentChatFiles(chat: ChatRecord): string[] {
  const written = turnsFrom(chat, chat.messages.length - RECENT_MESSAGES).flatMap(({ files = [] }) => files);
  return [...new Set(written.reverse())].slice(0, RECENT_FILES);
}
