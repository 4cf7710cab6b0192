/** What a window asks about a chat's turns, and the changes to a chat that its processes must hear of. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { Shortened } from "../../common/contract/turns.ts";
import { isWorkBegun } from "../../common/rules/chats/going-on.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Sender } from "../../platform/desktop.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import {
  addressOf,
  CHAT_GONE,
  CHAT_LOCKED,
  type Cut,
  renderedChat,
  settingsWith,
  summarise,
  whyNotSaved,
} from "../chats/index.ts";
import { prewarmChat } from "./launch/prewarm.ts";
import { settingsPlace, switchModels } from "./launch/turn-settings.ts";
import type { LiveJoins } from "./participants/agent-live-join.ts";
import {
  answerApproval,
  chatProcesses,
  closeChat,
  deleteChat,
  endChatProcesses,
  reopenChat,
  stopChat,
} from "./running/agent-chat-processes.ts";
import { registerSideAnswerOperations } from "./running/side-answers.ts";
import type { TurnTrigger } from "./turn.ts";
import type { TurnServices } from "./turn-services.ts";
import { sendMessage } from "./turn-start.ts";

/** agy takes these only when it starts. */
const AGY_LAUNCH_SETTINGS = ["coderChoiceId", "effort", "mode", "fast"] as const;

export function registerTurnOperations(
  registry: PageRegistry,
  services: TurnServices,
  liveJoins: LiveJoins,
): void {
  const { chats, runtimes, folderSettings, log } = services;
  const { members } = zpAgent;

  registerSideAnswerOperations(registry, services);
  registry.handle(members.chatSend, (sender, request) => sendMessage(services, request, triggerOf(sender)));
  registry.handle(members.settingsBrought, (_, { repoPath, cwd }) => ({
    ok: true,
    ...folderSettings.broughtTo(settingsPlace(services, repoPath, { cwd })),
  }));
  registry.handle(members.useSettings, (_, { folder, areUsed }) => {
    folderSettings.note(folder, areUsed ? "any" : "none");
    return { ok: true };
  });
  registry.handle(members.chatJoin, (_, request) => liveJoins.join(request));
  registry.handle(members.chatJoinCancel, (_, { chatId, id }) => liveJoins.cancel(chatId, id));
  registry.handle(members.chatApproval, (_, answer) => answerApproval(services, answer));
  registry.handle(members.chatPrewarm, async (_, request) => {
    const address = addressOf(request);
    // Loaded beforehand, so that the first key after a long rest doesn't wait until a long chat is read.
    await services.chats.loadChat(address);
    return prewarmChat(services, { ...request, ...address });
  });
  registry.handle(members.chatRunning, () => ({ ok: true, chatIds: runtimes.answering() }));

  registry.handle(members.chatProcesses, async (_, payload) => {
    const address = addressOf(payload);
    if (!runtimes.isAnswering(address.chatId) && !chats.hasChat(address))
      return { ok: false, error: "Could not check this chat's running processes." };
    return { ok: true, ...(await chatProcesses(services, address)) };
  });

  registry.handle(members.chatStop, async (_, payload) => {
    const address = addressOf(payload);
    if (!runtimes.isAnswering(address.chatId) && !/^[\w-]+$/.test(address.chatId))
      return { ok: false, error: "Could not stop this chat's processes. Try the stop button again." };
    const stopped = payload.closeTab
      ? closeChat(services, address)
      : stopChat(services, address, payload.ends);
    return { ok: true, ...(await stopped) };
  });

  registry.handle(members.chatReopen, (_, { chatId }) => {
    if (reopenChat(services, chatId)) log(`[agent-close] chat=${chatId} reopened before its work ended`);
    return { ok: true };
  });

  registry.handle(members.chatSetModels, async (sender, payload) => {
    const address = addressOf(payload);
    const before = chats.readChat(address);
    const chat = switchModels(services, address, payload, triggerOf(sender));
    if (!before || !chat) return CHAT_GONE;
    if (
      cliOf(chat.coderChoiceId) === "agy" &&
      AGY_LAUNCH_SETTINGS.some((name) => before[name] !== chat[name])
    )
      prewarmChat(services, address);
    if (sender.kind === "phone")
      services.sendChatEvent(chat.id, { kind: "settings-chosen", settings: settingsWith(chat, {}) });
    await chats.flushWords(address);
    return { ok: true, chat: summarise(chat) };
  });

  registry.handle(members.chatRewind, (_, payload) =>
    shorten(
      services,
      addressOf(payload),
      (address) => chats.rewindTo(address, payload.messageId),
      payload.isSentAgain,
    ),
  );
  registry.handle(members.chatDeleteExchange, (_, payload) =>
    shorten(services, addressOf(payload), (address) => chats.deleteExchange(address, payload.messageId)),
  );

  registry.handle(members.chatDelete, async (_, payload) => {
    const failure = await deleteChat(services, addressOf(payload), { ifLost: payload.ifLost === true });
    return failure ? { ok: false, error: whyNotSaved(failure) } : { ok: true };
  });
}

function triggerOf({ kind }: Sender): TurnTrigger {
  return kind === "phone" ? "phone" : "user";
}

async function shorten(
  services: TurnServices,
  address: ChatAddress,
  cutOut: (address: ChatAddress) => Cut | null,
  isSentAgain = false,
): Promise<Answer<Shortened>> {
  const { chats, runtimes } = services;
  if (runtimes.isAnswering(address.chatId))
    return { ok: false, error: "That agent is still answering. Stop it first." };
  const unlock = await chats.lockChat(address);
  if (!unlock) return CHAT_LOCKED;
  try {
    const answer = afterCut(services, address, cutOut(address), isSentAgain);
    await chats.flushWords(address);
    return answer;
  } finally {
    unlock();
  }
}

/**
 * The agent must not remember what the chat no longer holds, so its next turn opens a thread from what is left. But when
 * only a failure goes, and the same words come again, it goes on with all that it has read.
 */
function afterCut(
  services: TurnServices,
  address: ChatAddress,
  cut: Cut | null,
  isSentAgain: boolean,
): Answer<Shortened> {
  if (!cut) return { ok: false, error: "That message is gone." };

  const { chats, participants } = services;
  const known = isSentAgain && mayPass(cut) ? chats.knowledgeWithout(cut.chat, cut.dropped) : null;
  const note = cut.chat.contextNoteThrough > cut.from ? NO_NOTE : {};
  if (!known) endChatProcesses(services, address);
  participants.call("chatCut", address, cut);
  const chat = known
    ? chats.updateChat(address, { ...known, ...note })
    : chats.forgetThreads(address, {
        handoverPending: true,
        contextSeedPending: false,
        contextSwapReady: false,
        compactSummary: "",
        ...note,
      });
  return {
    ok: true,
    chat: renderedChat(chat ?? cut.chat),
    dropped: cut.dropped.length,
  };
}

/** What the CLIs call it when they don't reach their service, or when it has a fault of its own. */
const OUTAGE = /connect|network|gateway|unavailable|server error|temporar/i;

/**
 * Whether only a failure is taken out, and one that may be over. A failure that came again when the message
 * was sent again may be caused by what the thread holds: a service objects to that in words that the app
 * doesn't know, and would do so for ever.
 */
function mayPass({ chat, dropped }: Cut): boolean {
  const isOnlyFailure = dropped.filter(({ role }) => role === "user").length === 1 && !isWorkBegun(dropped);
  const isHeldUp = dropped.some(
    (row) => row.kind === "error" && (row.limit || row.signedOut || OUTAGE.test(row.text)),
  );
  const wasSentAgain = (chat.rewound?.at(-2)?.at ?? 0) > (chat.messages.at(-1)?.at ?? 0);
  return isOnlyFailure && (isHeldUp || !wasSentAgain);
}

const NO_NOTE: Partial<ChatRecord> = {
  contextNote: "",
  contextNoteThrough: 0,
  contextNoteAt: 0,
  contextNoteBy: "",
};
