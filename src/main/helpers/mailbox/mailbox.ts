/** What the user writes to a running helper. The file is opened with the first helper, or for notes that a closed app left. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { MessageAddress } from "../../../common/contract/chats.ts";
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import type { Host } from "../../base/host.ts";
import { messageOf, type PageRegistry, refusalOf } from "../../base/page-registry.ts";
import type { Chats } from "../../chats/index.ts";
import { rewriteRootPath } from "../../projects/index.ts";
import type { Turns } from "../../turns/index.ts";
import type { ChatHelpers } from "../chat-helpers.ts";
import type { ProcessWatch } from "../watch/process-watch.ts";
import { createDelivery } from "./delivery.ts";
import { createMailboxStore } from "./mailbox-store.ts";
import { createMailboxWorker } from "./mailbox-worker.ts";
import { RelayReceipts } from "./relay-receipts.ts";

export function createMailbox(
  host: Host,
  {
    chats,
    turns,
    helpersOf,
  }: { chats: Chats; turns: Turns; helpersOf(chatId: string): ChatHelpers | undefined },
) {
  const { clock, dataDir } = host;
  const file = join(dataDir, "agent-mailbox", "messages.db");
  /** What each target was last registered with. */
  const registered = new Map<string, string>();
  let opened: ReturnType<typeof open> | undefined;
  const use = () => (opened ??= open());

  function open() {
    const store = createMailboxStore(file, {
      clock,
      onChange: ({ chatId, messageId }) => chats.sendChatEvent(chatId, { kind: "helper-mailbox", messageId }),
    });
    store.recover();
    const receipts = new RelayReceipts(
      store,
      ({ address }) => chats.readChat(address)?.messages.at(-1)?.id ?? "",
    );
    const worker = createMailboxWorker({
      clock,
      store,
      deliver: createDelivery({ chats, turns, store, receipts, helpersOf }),
      onError: (error) => host.log(`[agent-mailbox] ${messageOf(error)}`),
    });
    worker.wake();
    return { store, receipts, worker };
  }

  /** Saves the address of each helper that has a row, so that notes can reach it. */
  function remember(chat: ChatHelpers): void {
    const { address } = chat;
    for (const { id, shell, messageId, name } of chat.views()) {
      const seen = JSON.stringify([messageId, name]);
      const found = !shell && messageId && registered.get(id) !== seen && chat.find(id);
      if (!found) continue;
      const { helper, watch } = found;
      use().store.register({
        ...address,
        key: id,
        messageId,
        name,
        taskId: helper.taskId,
        cli: watch.cli,
        parentSession: watch.sessionId,
        accountId: chats.readChat(address)?.accountId ?? "",
      });
      registered.set(id, seen);
    }
  }

  /** Only reports a failure: without their mailbox, helpers are followed all the same. */
  function quietly(work: () => unknown): void {
    try {
      work();
    } catch (error) {
      host.errors.reportError("helper-mailbox", error);
    }
  }

  /** Each call answers with the helper's whole mailbox, as it is after the call. */
  function answer(payload: MessageAddress, work: (key: string) => void = () => {}) {
    try {
      const address = {
        repoPath: textOf(payload.repoPath),
        chatId: textOf(payload.chatId),
        messageId: textOf(payload.messageId),
      };
      const chat = helpersOf(address.chatId);
      if (chat) remember(chat);
      const { store } = use();
      const target = store.target(address);
      if (!target)
        return {
          ok: true as const,
          available: false,
          messages: [],
          error: "This helper has no delivery address yet.",
        };
      work(target.key);
      return { ok: true as const, available: true, messages: store.list(target.key) };
    } catch (error) {
      return refusalOf(error);
    }
  }

  function operations(registry: PageRegistry): void {
    const { members } = zpAgent;
    registry.handle(members.helperList, (_, payload) => answer(payload));
    registry.handle(members.helperSend, (_, payload) =>
      answer(payload, (key) => {
        const { store, worker } = use();
        store.enqueue(key, textOf(payload.id), textOf(payload.text));
        worker.wake();
      }),
    );
    registry.handle(members.helperAction, (_, payload) =>
      answer(payload, (key) => {
        const { store, worker } = use();
        const id = textOf(payload.id);
        if (worker.isActive(id))
          throw new Error("This delivery is still finishing. Try again when it stops.");
        store.act(key, id, payload.action, payload.confirm === true);
        worker.wake();
      }),
    );
    registry.handle(members.helperRelayLines, (_, { repoPath, chatId }) => {
      try {
        const lines = existsSync(file)
          ? use().store.relayLines({ repoPath: textOf(repoPath), chatId: textOf(chatId) })
          : [];
        return { ok: true, lines };
      } catch (error) {
        return { ...refusalOf(error), lines: [] };
      }
    });
  }

  return {
    operations,
    remember: (chat: ChatHelpers) => quietly(() => remember(chat)),
    observe: (chat: ChatHelpers, watch: ProcessWatch, record: Fields) =>
      quietly(() => opened?.receipts.observe(chat, watch, record)),
    /** Takes up what a closed app left waiting. */
    start: () => void (existsSync(file) && use()),
    stop: () => opened?.worker.stop(),
    close: () => opened?.store.close(),
    holdAll: () => opened?.store.holdAll("Tamsel stopped all work. This message was not sent."),
    forgetChat: (chatId: string) => quietly(() => existsSync(file) && use().store.forgetChat(chatId)),
    moved({ source, destination }: { source: string; destination: string }): void {
      if (!existsSync(file)) return;
      use().store.moveProjects((path) => rewriteRootPath(path, source, destination));
    },
  };
}
