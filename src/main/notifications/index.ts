/** Calls the user back when an agent has finished or needs them: a card in the corner, a tone, an entry under the bell. */
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Backend } from "../backend/index.ts";
import type { Domain } from "../base/domain.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { Host } from "../base/host.ts";
import { platformFeatures } from "../base/platform-features.ts";
import type { Chats } from "../chats/index.ts";
import { createNudges, type Nudges } from "./agent-nudge.ts";
import { type CardActivation, createCardActivation } from "./cards/card-activation.ts";
import { createNoticeCards, type NoticeCards } from "./cards/notice-cards.ts";
import { type ChatNotices, createChatNotices } from "./chat-notices.ts";
import { showMicLevelNotice } from "./mic-level-notice.ts";
import { createNotificationCenter } from "./notification-center.ts";
import { createNudgeSwitches, type NudgeSwitches, type SwitchBackend } from "./nudge-switches.ts";

/** Making a card's window must not slow the first page's load. */
const CARD_WINDOW_AFTER_MS = 4000;

export type { AgentNotice, NoticeOptions } from "./cards/notice-cards.ts";

export interface NotificationsNeeds {
  chats: Chats;
  backend: SwitchBackend & Pick<Backend, "backendRequest" | "onEvent">;
}

export interface Notifications extends Domain, Nudges, Pick<ChatNotices, "participant" | "notifyAgentChat"> {
  /** A card for other news than an agent's, such as an update or a meeting. */
  readonly showCard: NoticeCards["show"];
  /** For a card whose click opens one of the app's windows. */
  readonly cardActivation: CardActivation;
  readonly chooseNotifications: NudgeSwitches["choose"];
}

export function createNotifications(host: Host, { chats, backend }: NotificationsNeeds): Notifications {
  const { clock, desktop, pages } = host;
  const { reportError } = host.errors;
  const { members } = zpAgent;

  const switches = createNudgeSwitches(host, backend);
  const center = createNotificationCenter({
    clock,
    file: openStoreFile({
      file: join(host.dataDir, "notification-list.json"),
      field: "list",
      report: reportError,
    }),
    onChange: (list) => pages.push(members.onNotifications, list),
  });
  const cards = createNoticeCards(host);
  const activation = createCardActivation(host);
  const nudges = createNudges(host, { switches, center, cards, activation });
  const chatNotices = createChatNotices(host, {
    chats,
    showAgentNudge: (nudge) => host.quit.isQuitting() || nudges.showAgentNudge(nudge),
    expectNudge,
  });

  function expectNudge(): void {
    const { enabled, popup } = switches.current();
    if (enabled && popup && !host.quit.isQuitting()) cards.prepare();
  }

  /** A job or a schedule can call the user back before any turn has begun. */
  function keepWindowReady(): void {
    backend.onNotificationSwitches(expectNudge);
    expectNudge();
  }

  const markWatchedSeen = () => center.markChatsSeen(chatNotices.watchedChats());
  // The page may say what it shows before the window is known to have the keyboard.
  desktop.windows.onFocus(markWatchedSeen);
  backend.status.onChange((now) => now === "ready" && void switches.refreshAgentNudgeConfig());
  backend.onEvent((event) => {
    if (event.type === "agent_nudge") nudges.showAgentNudge(event);
    else if (event.type === "mic_level_adjusted" || event.type === "mic_level_paused")
      showMicLevelNotice(host, backend, event);
  });

  return {
    ...nudges,
    participant: { ...chatNotices.participant, chatDeleted: ({ chatId }) => center.forgetChat(chatId) },
    notifyAgentChat: chatNotices.notifyAgentChat,
    showCard: cards.show,
    cardActivation: activation,
    chooseNotifications: switches.choose,

    operations(registry) {
      cards.registerOperations(registry);
      registry.handle(members.notifications, center.snapshot);
      registry.handle(members.markNotificationsSeen, () => {
        center.markAllSeen();
        return { ok: true as const };
      });
      registry.handle(members.clearNotifications, () => {
        center.clear();
        return { ok: true as const };
      });
      registry.onNotice(members.setVisibleChat, (_, shown) => {
        chatNotices.setVisibleChats([shown].flat());
        markWatchedSeen();
      });
    },
    startSteps: {
      afterWindow: {
        switches: () => platformFeatures(host.os).localBackend || switches.refreshAgentNudgeConfig(),
        cards: () => host.quit.cancelOnQuit(clock.after(CARD_WINDOW_AFTER_MS, keepWindowReady)),
      },
    },
    quitSteps: { release: { cards: cards.closeAll } },
  };
}
