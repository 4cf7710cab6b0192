/** The agents and commands that an agent CLI starts: they are followed beyond their turn, listed, reported on and stopped. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { HelperAgentView } from "../../common/contract/records/chat-work.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { refusalOf } from "../base/page-registry.ts";
import type { FolderUser } from "../projects/index.ts";
import type { Agents, TurnParticipant } from "../turns/agents.ts";
import { ChatHelpers } from "./chat-helpers.ts";
import { createMailbox } from "./mailbox/mailbox.ts";

export interface Helpers extends Domain {
  readonly participant: TurnParticipant;
  /** Those of every chat, in the order in which the chats first had one. They lack their chats' titles. */
  list(): HelperAgentView[];
  readonly folderUser: FolderUser;
  /** No note is sent any more that waits now. The helpers themselves end with their CLIs' processes. */
  stopRunning(): void;
  /** Takes ended ones off the list, all or those named, and answers how many. */
  clearEnded(ids?: readonly string[]): number;
}

interface HelpersNeeds {
  agents: Agents;
}

export function createHelpers(host: Host, { agents }: HelpersNeeds): Helpers {
  const { clock } = host;
  const { reportError } = host.errors;
  const chats = new Map<string, ChatHelpers>();
  const mailbox = createMailbox(host, { agents, helpersOf: (chatId) => chats.get(chatId) });

  /** The chats whose earlier rows have been looked at. */
  const tidied = new Set<string>();

  /** An app that was killed has left such rows open, and no answer can come to them. */
  function closeLeftOver(address: ChatAddress): void {
    const { chatId } = address;
    if (tidied.has(chatId)) return;
    tidied.add(chatId);
    for (const row of agents.chats.readChat(address)?.messages ?? []) {
      if (row.kind !== "agent" || row.done || row.stranded) continue;
      const message = agents.chats.updateMessage(address, row.id, { done: true, stranded: true });
      if (message) agents.sendChatEvent(chatId, { kind: "message-update", message });
    }
  }

  function helpersOf(address: ChatAddress): ChatHelpers {
    closeLeftOver(address);
    const known = chats.get(address.chatId);
    const helpers =
      known ??
      new ChatHelpers(address, {
        ...{ agents, clock, reportError },
        onRecord: mailbox.observe,
        onChange: mailbox.remember,
      });
    chats.set(address.chatId, helpers);
    return helpers;
  }

  async function stop(id: string): Promise<void> {
    for (const chat of chats.values()) {
      const helper = chat.find(id);
      if (helper) return chat.watch?.stop(helper.taskId);
    }
    throw new Error("That agent is gone.");
  }

  const participant: TurnParticipant = {
    name: "helpers",
    begin: (turn) => helpersOf(turn.address).begin(turn),
    launch: ({ address, settings }) => ({
      options: { agentWatch: helpersOf(address).watchFor(cliOf(settings.choiceId)) },
    }),
    workOf: (chatId) => (chats.get(chatId)?.areOut ? "helpers" : undefined),
    processesOf(address) {
      closeLeftOver(address);
      return { background: chats.get(address.chatId)?.waiting() ?? [] };
    },
    chatDeleted({ chatId }) {
      chats.get(chatId)?.dispose();
      chats.delete(chatId);
    },
  };

  return {
    participant,
    list: () => [...chats.values()].flatMap((chat) => chat.views()),
    clearEnded: (ids) => [...chats.values()].reduce((sum, chat) => sum + chat.clearEnded(ids), 0),
    folderUser: { moved: mailbox.moved },
    stopRunning: mailbox.holdAll,
    operations(registry) {
      mailbox.operations(registry);
      const { members } = zpAgent;
      registry.handle(members.chatAgentSteps, (_, { chatId, messageId }) => ({
        ok: true,
        log: chats.get(chatId)?.logOf(messageId) ?? null,
      }));
      registry.handle(members.stopBackgroundAgent, async (_, { id }) => {
        try {
          await stop(id);
          return { ok: true };
        } catch (error) {
          return refusalOf(error);
        }
      });
    },
    startSteps: { afterWindow: { "helper mailbox": mailbox.start } },
    quitSteps: { stopIntake: { "helper mailbox": mailbox.stop }, exit: { "helper mailbox": mailbox.close } },
    /** Those whose turn is over. A running turn counts itself. */
    running: () => ({
      agents: [...chats].filter(([chatId, chat]) => chat.watch?.busy() && !agents.isAnswering(chatId)).length,
    }),
  };
}
