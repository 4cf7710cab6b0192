import type { LiveReview } from "../../../../../common/contract/records/chat-event.ts";
import type { ChatProcesses, WaitItem } from "../../../../../common/contract/records/chat-work.ts";
import { ownState } from "../own-state.ts";
import type { LiveTurn } from "./live-turn.ts";

/** What runs, by chat. Any number of chats answer at once. */
export const running = ownState(() => ({
  streamingByChat: new Map<string, LiveTurn>(),
  answering: new Set<string>(),
  /** How many sends of this window still wait for their answer. Their return ends the turn, not a missed event. */
  sendsInFlight: new Map<string, number>(),
  /** When the work began, as the main process last said; 0 when idle. It is newer than the chat's row. */
  activityByChat: new Map<string, number>(),
  /** A finished turn left a job running. Newer than the chat's row too. */
  jobRunningByChat: new Map<string, boolean>(),
  backgroundWaitByChat: new Map<string, WaitItem[]>(),
  /** The model is idle and only a job runs, so a message goes through at once. */
  jobWaiting: new Set<string>(),
  processesByChat: new Map<string, ChatProcesses>(),
  stoppingChats: new Set<string>(),
  /** Stopped, and the turn's end has not come yet: the timer that gives up on it. */
  stopRequested: new Map<string, number>(),
  reviewLiveByChat: new Map<string, LiveReview & { anchorId: string }>(),
}));
