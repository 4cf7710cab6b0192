import { notice, push, request } from "./operations.ts";
import type { NotificationList } from "./records/outputs.ts";

/** The bell's list, and which chat the user sees. */
export const notificationOperations = {
  notifications: request<[], NotificationList>(),
  markNotificationsSeen: request<[], { ok: true }>(),
  clearNotifications: request<[], { ok: true }>(),
  onNotifications: push<NotificationList>(),
  /** Several in split view; empty for none. */
  setVisibleChat: notice<[id: string | string[]]>(),
  /** The user clicked a notification. */
  onFocusChat: push<{ chatId: string }>(),
};
