/** The list under the bell: what the cards said, for whoever missed one. It outlasts a restart. */

import type { AgentNudge } from "../../common/contract/records/backend.ts";
import type { NotificationItem, NotificationList } from "../../common/contract/records/outputs.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import type { StoreFile } from "../base/files/store-file.ts";
import { cut, type NudgeTarget, ownTitle, shortTitle } from "./nudge-kinds.ts";

const MAX_ITEMS = 50;
const STATES = ["error", "unread", "waiting"] as const;

export interface NotificationCenter {
  /** A repeat of an entry that is still unseen only moves that one to the top. */
  record(nudge: AgentNudge, target: NudgeTarget): void;
  markAllSeen(): void;
  markChatsSeen(chatIds: readonly string[]): void;
  /** Removes a chat's entries, since they name it, and its name may be the user's own words. */
  forgetChat(chatId: string): void;
  clear(): void;
  snapshot(): NotificationList;
}

interface CenterParts {
  clock: Pick<Clock, "now">;
  file: StoreFile;
  onChange(list: NotificationList): void;
}

export function createNotificationCenter({ clock, file, onChange }: CenterParts): NotificationCenter {
  let held: NotificationItem[] | undefined;
  let made = 0;

  const items = () => (held ??= storedItems(file.read().items));
  const snapshot = () => ({ items: items(), unseen: items().filter(({ seen }) => !seen).length });

  function replace(next: NotificationItem[]): void {
    held = next;
    file.write({ items: next });
    onChange(snapshot());
  }

  function markSeen(isMeant: (item: NotificationItem) => boolean): void {
    if (!items().some((item) => !item.seen && isMeant(item))) return;
    replace(items().map((item) => (isMeant(item) ? { ...item, seen: true } : item)));
  }

  return {
    record(nudge, { chatId, scheduleId }) {
      const hasFailed = nudge.outcome === "failed" || nudge.outcome === "missed";
      const title = ownTitle(nudge) || (hasFailed ? "Run failed" : shortTitle(nudge));
      const repeated = items().find(
        (item) =>
          !item.seen && item.chatId === chatId && item.scheduleId === scheduleId && item.title === title,
      );
      const at = clock.now();
      const entry: NotificationItem = {
        id: repeated?.id ?? `n${++made}-${at}`,
        chatId,
        scheduleId,
        title,
        state: hasFailed ? "error" : nudge.reason === "finished" ? "unread" : "waiting",
        agent: cut(nudge.app_name, 80),
        place: cut(nudge.window_title, 80),
        at,
        seen: false,
      };
      replace([entry, ...items().filter((item) => item !== repeated)].slice(0, MAX_ITEMS));
    },
    markAllSeen: () => markSeen(() => true),
    markChatsSeen: (chatIds) => markSeen(({ chatId }) => chatId !== "" && chatIds.includes(chatId)),
    forgetChat(chatId) {
      const rest = items().filter((item) => item.chatId !== chatId);
      if (rest.length < items().length) replace(rest);
    },
    clear: () => void (items().length > 0 && replace([])),
    snapshot,
  };
}

function storedItems(stored: unknown): NotificationItem[] {
  return (Array.isArray(stored) ? stored : []).map(fieldsOf).flatMap((item) => {
    const state = STATES.find((known) => known === item.state);
    if (!state || typeof item.at !== "number") return [];
    return {
      id: textOf(item.id),
      chatId: textOf(item.chatId),
      scheduleId: textOf(item.scheduleId),
      title: textOf(item.title),
      state,
      agent: textOf(item.agent),
      place: textOf(item.place),
      at: item.at,
      seen: item.seen === true,
    };
  });
}
