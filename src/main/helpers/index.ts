/** The agents and commands that an agent CLI starts: they are followed beyond their turn, listed, reported on and stopped. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import type { HelperAgentView, WaitItem } from "../../common/contract/records/chat-work.ts";
import { opensTurn } from "../../common/rules/chats/turns.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { answerWith } from "../base/page-registry.ts";
import type { Chats } from "../chats/index.ts";
import type { Engine } from "../engine/index.ts";
import type { FolderUser } from "../projects/index.ts";
import type { TurnParticipant, Turns } from "../turns/index.ts";
import { ChatHelpers } from "./chat-helpers.ts";
import { createMailbox } from "./mailbox/mailbox.ts";

export interface Helpers extends Domain {
  readonly participant: TurnParticipant;
  /** The helpers of all chats, in the order in which the chats first had one. `chatTitle` is left empty. */
  list(): HelperAgentView[];
  readonly folderUser: FolderUser;
  /** Holds back the notes that wait. The helpers themselves end with their CLIs' processes. */
  stopRunning(): void;
  /** Takes ended helpers off the list, all or those named, and answers how many. */
  clearEnded(ids?: readonly string[]): number;
}

interface HelpersNeeds {
  chats: Chats;
  engine: Engine;
  turns: Turns;
}

export function createHelpers(host: Host, needs: HelpersNeeds): Helpers {
  const { clock } = host;
  const { reportError } = host.errors;
  const { chats, turns } = needs;
  const helpers = new Map<string, ChatHelpers>();
  const mailbox = createMailbox(host, { chats, turns, helpersOf: (chatId) => helpers.get(chatId) });

  /** The chats that `closeLeftOver` has been through. */
  const tidied = new Set<string>();

  /** Adds a row that names helpers which were cut off. No report on them will ever come. */
  function sayCut(
    address: ChatAddress,
    kind: "subagent" | "background command",
    names: string[],
    when = "when Tamsel closed",
  ): void {
    if (names.length === 0) return;
    const [all, were] = names.length > 1 ? [`${kind}s`, "were"] : [kind, "was"];
    // A command without a short name has none.
    const named = names.flatMap((name) => (name ? `“${name}”` : [])).join(", ");
    const text = `The ${named ? `${all} ${named}` : all} ${were} stopped ${when}.`;
    chats.addRow(address, { role: "assistant", kind: "error", text, agentsCut: true });
  }

  function sayAllCut({ address }: ChatHelpers, items: WaitItem[], when?: string): void {
    const namesOf = (isShell: boolean) => items.flatMap(({ name, shell }) => (shell === isShell ? name : []));
    sayCut(address, "background command", namesOf(true), when);
    sayCut(address, "subagent", namesOf(false), when);
  }

  function sayCutByQuit(): void {
    for (const chat of helpers.values())
      sayAllCut(
        chat,
        chat.waiting().filter(({ report }) => !report),
      );
  }

  /** Closes the rows of helpers that an app left open when it was killed. No answer can come to them. */
  function closeLeftOver(address: ChatAddress): void {
    const { chatId } = address;
    if (tidied.has(chatId)) return;
    tidied.add(chatId);
    const chat = chats.readChat(address);
    const messages = chat?.messages ?? [];
    const isOpen = (row: ChatMessage) => row.kind === "agent" && !row.done && !row.stranded;
    // Only the helpers of a closed turn are named: one that was cut off says so itself.
    const hasClosed = messages.at(-1)?.kind === "meta" && chats.isOwnChat(address);
    const newest = hasClosed ? messages.slice(messages.findLastIndex(opensTurn)) : [];
    const cut = newest.flatMap((row) => (row.kind === "agent" && isOpen(row) ? row.name || "agent" : []));
    for (const { id } of messages.filter(isOpen)) chats.patchRow(address, id, { done: true, stranded: true });
    sayCut(address, "subagent", cut);
  }

  function helpersOf(address: ChatAddress): ChatHelpers {
    closeLeftOver(address);
    const known = helpers.get(address.chatId);
    if (known) return known;
    const made = new ChatHelpers(address, {
      ...needs,
      clock,
      reportError,
      onRecord: mailbox.observe,
      onChange: mailbox.remember,
      onCut(chat, items) {
        if (!host.quit.isQuitting()) sayAllCut(chat, items, "along with its agent");
      },
    });
    helpers.set(address.chatId, made);
    return made;
  }

  async function stop(id: string): Promise<void> {
    for (const chat of helpers.values()) {
      const { helper, watch } = chat.find(id) ?? {};
      if (helper) return watch?.stop(helper.taskId);
    }
    throw new Error("That agent is gone.");
  }

  const list = () => [...helpers.values()].flatMap((chat) => chat.views());

  const participant: TurnParticipant = {
    name: "helpers",
    begin: (turn) => helpersOf(turn.address).begin(turn),
    launch: ({ address, settings }) => ({
      options: { agentWatch: helpersOf(address).watchFor(cliOf(settings.choiceId)) },
    }),
    async processesOf(address) {
      // This runs while the chat opens. `closeLeftOver` reads it in one go, which would hold up the main
      // process if the chat were not loaded before.
      if (!tidied.has(address.chatId)) await chats.loadChat(address);
      closeLeftOver(address);
      return undefined;
    },
    endProcesses: ({ chatId }) => helpers.get(chatId)?.end(),
    chatDeleted({ chatId }) {
      helpers.get(chatId)?.end();
      helpers.delete(chatId);
      mailbox.forgetChat(chatId);
    },
  };

  return {
    participant,
    list,
    clearEnded: (ids) => [...helpers.values()].reduce((sum, chat) => sum + chat.clearEnded(ids), 0),
    folderUser: { moved: mailbox.moved },
    stopRunning: mailbox.holdAll,
    operations(registry) {
      mailbox.operations(registry);
      const { members } = zpAgent;
      registry.handle(members.chatAgentSteps, (_, { chatId, messageId }) => ({
        ok: true,
        log: helpers.get(chatId)?.logOf(messageId) ?? null,
      }));
      registry.handle(members.stopBackgroundAgent, (_, { id }) => answerWith(() => stop(id)));
    },
    startSteps: { afterWindow: { "helper mailbox": mailbox.start } },
    quitSteps: {
      stopIntake: { "helper mailbox": mailbox.stop },
      stopWork: { "background agents": sayCutByQuit },
      exit: { "helper mailbox": mailbox.close },
    },
    /** Counts the chats with agents at work, but not those with a running turn, which are counted already. */
    running() {
      const running = list().filter((view) => view.running);
      const agents = running.filter(({ shell, chatId }) => !shell && !turns.isAnswering(chatId));
      return {
        agents: new Set(agents.map(({ chatId }) => chatId)).size,
        tasks: running.filter(({ shell }) => shell).length,
      };
    },
  };
}
