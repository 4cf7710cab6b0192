/** What one agent of a project has learnt, no other has to learn again. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ProjectMemory } from "../../common/contract/records/project.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { within } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { answerWith, messageOf, type PageRegistry } from "../base/page-registry.ts";
import { memoryBranchOf } from "../projects/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { Recalled } from "./chat-memory.ts";
import { memoryHooks, setMemoryHooks } from "./commands/hook-settings.ts";
import type { ReviewedChange } from "./project-memory.ts";
import type { MemoryNeeds, MemoryService } from "./service.ts";
import type { AgentSession, SessionMemory } from "./terminal-memory.ts";

export { EMBED_MODEL_ID, embedTexts } from "./recall/embeddings.ts";

/** A message goes without memory after this. It leaves room for the message's vector. */
const RECALL_LIMIT_MS = 2000;

export interface Memory extends Domain {
  readonly participant: TurnParticipant;
  readonly command: AgentCommand;
  /** For an agent in a terminal. Null when the project's memory can't be used. */
  openSession(session: AgentSession): Promise<SessionMemory | null>;
  /** The lessons, plans and past tasks for the prompt of a change's reviewer. May be empty. */
  reviewContext(change: ReviewedChange): Promise<string>;
  /** What the branch is for, as its agent or the user noted it. Empty when nobody did. */
  branchGoal(repoPath: string, branch: string): Promise<string>;
}

export function createMemory(host: Host, needs: MemoryNeeds): Memory {
  const { chats, turns, projects } = needs;
  const { clock } = host;
  const { PostToolUse } = memoryHooks(host.desktop.app);
  const service = onFirstUse(async () => (await import("./service.ts")).createMemoryService(host, needs));

  function logFailure(error: unknown): null {
    host.log(`[tamsel] project memory: ${messageOf(error)}`);
    return null;
  }

  const participant: TurnParticipant = {
    name: "memory",
    // Earlier versions have left hooks in the folders of their chats.
    async tidySettings(folder) {
      await setMemoryHooks(folder, {}, projects.git).catch(logFailure);
    },
    launch: () => ({ options: { claudeHooks: { PostToolUse } } }),
    begin(turn) {
      const { address, chat } = turn;
      const branch = memoryBranchOf(chat, chat.cwd || address.repoPath);
      let recalled: Recalled | null = null;
      return {
        async brief() {
          recalled = await within(clock, RECALL_LIMIT_MS, (await service.load()).recall(turn, branch), null);
          if (!recalled) return undefined;
          const { text, retrieval } = recalled;
          host.analytics.track("shared_memory_retrieved", {
            trigger: turn.trigger,
            result_count: retrieval.selected.filter(({ included }) => included).length,
            duration_ms: retrieval.durationMs,
          });
          return text;
        },
        beforeSend() {
          if (recalled) chats.updateMessage(address, turn.userRowId, { memoryRetrieval: recalled.retrieval });
          return undefined;
        },
        told: () => recalled?.digests,
        async inBackground({ result }) {
          // The chat is read before any wait, while the next turn's rows are not in it.
          const ended = chats.readChat(address);
          const memory = await service.load();
          if (result.ok && recalled) await memory.countUses(address, recalled.retrieval).catch(logFailure);
          if (!ended) return;
          await memory.noteAgent(ended, branch, address).catch(logFailure);
          await memory.learnFrom(turn, ended);
        },
      };
    },
    chatCut: (address, cut) => service.loaded?.chatCut(address, cut),
    chatDeleted: (address) => service.loaded?.chatDeleted(address),
  };

  const command: AgentCommand = {
    name: "tamsel-memory",
    olderNames: ["quenbar-memory"],
    wrapperComment: [
      "Written by Tamsel. Lets an agent write into the shared memory that every",
      "agent in this repository reads.",
    ],
    socket: {
      name: "agent-memory.sock",
      label: "memory",
      prefix: "TAMSEL_MEMORY",
      maxRequestChars: 65_536,
      maxAnswerMs: 10_000,
      answer: async (request, { repoPath }) => (await service.load()).answerSearch(repoPath, request),
    },
  };

  /** Every request of the dialog is answered with the whole of the notes. */
  async function notesAfter(
    repoPath: string,
    step: (memory: MemoryService) => unknown,
  ): Promise<Answer<ProjectMemory>> {
    if (!repoPath) return { ok: false, error: "No project selected" };
    return answerWith(async () => {
      const memory = await service.load();
      await step(memory);
      return memory.readNotes(repoPath);
    });
  }

  function operations(registry: PageRegistry): void {
    const { members } = zpAgent;
    registry.handle(members.readMemory, (_, { repoPath }) => notesAfter(repoPath, () => {}));
    registry.handle(members.writeMemory, (_, { repoPath, branchSlug, updates, removed }) =>
      notesAfter(repoPath, async (memory) => {
        const masked = turns.redactorFor({ repoPath, chatId: "" }).deep(fieldsOf(updates));
        await memory.writeNotes(
          repoPath,
          { branch: textOf(branchSlug), updates: masked, removed: fieldsOf(removed) },
          clock.now(),
        );
      }),
    );
    registry.handle(members.graduateMemory, (_, { repoPath, branchSlug }) => {
      if (!repoPath || !branchSlug) return { ok: false, error: "Pick a branch to graduate" };
      return notesAfter(repoPath, (memory) => memory.graduateBranch(repoPath, branchSlug, clock.now()));
    });
  }

  return {
    participant,
    command,
    operations,
    reviewContext: async (change) =>
      (await (await service.load()).reviewContext(change).catch(logFailure)) ?? "",
    branchGoal: async (repoPath, branch) =>
      (await (await service.load()).branchGoal(repoPath, branch).catch(logFailure)) ?? "",
    openSession: async (session) => (await service.load()).openSession(session).catch(logFailure),
  };
}
