/** What a phone asks of the shared project, and all that it is told. */

import type { ChatMessage } from "./chat-message.ts";
import type { EffortLevel } from "./clis.ts";

/** A chat's settings, as far as a phone sees and changes them. An empty text stands for none. */
export interface PhoneSettings {
  coderChoiceId: string;
  reviewerChoiceId: string;
  effort: EffortLevel | "";
  mode: string;
}

interface PhoneChatFacts extends Partial<PhoneSettings> {
  id: string;
  title?: string;
  agentName?: string;
  updatedAt?: number;
  category: "plan" | "fix" | "design" | "build";
  worktreeId: string;
  /** The older name of `worktreeId`, for phone pages that still read it. */
  workspaceId: string;
}

export interface PhoneChatRow extends PhoneChatFacts {
  spaceId: string;
  spaceName: string;
  running: boolean;
}

export interface PhoneMessage {
  id?: string;
  role?: ChatMessage["role"];
  kind?: ChatMessage["kind"];
  text: string;
}

export interface PhoneChat extends PhoneChatFacts {
  /** Oldest first. */
  messages: PhoneMessage[];
  /** The chat holds more than these messages. */
  historyLimited: boolean;
}

/** The project as a whole ("all"), its own folder ("space:" and its id), or a worktree row ("wt:" and its id). */
export interface PhonePlace {
  id: string;
  name: string;
}

export interface PhoneModel {
  id: string;
  label: string;
  cli: string;
  model: string;
  available: boolean;
  effortLevels: EffortLevel[];
  defaultEffort: EffortLevel | "";
}

export interface PhoneState {
  project: string;
  device: string;
  places: PhonePlace[];
  activePlace: string;
  /** The older names of the two before, for phone pages that still read them. */
  workspaces: PhonePlace[];
  activeWorkspace: string;
  chats: PhoneChatRow[];
  /** The one that was asked for, unless it is gone. */
  chat: PhoneChat | null;
  live: LiveText | null;
  models: PhoneModel[];
  modes: { id: string; label: string }[];
}

/** What a running turn has written since its last saved message, and what it is doing. */
export interface LiveText {
  text: string;
  activity: string;
}

/** A phone that got no answer sends its command again with the same `requestId`, and it isn't run twice. */
export type PhoneCommand = { requestId: string } & (
  | { action: "send"; chatId: string; text: string }
  | { action: "stop"; chatId: string }
  | { action: "settings"; chatId: string; settings: PhoneSettings }
  | { action: "create"; chatId: string; settings: PhoneSettings; place?: string }
);

/** How a command ended. */
export interface PhoneResult {
  ok?: boolean;
  error?: string;
  /** Nothing was started, so a message is still its writer's. */
  refused?: boolean;
  stopped?: boolean;
  chat?: PhoneChat;
}

export type PhoneRequestState = { state: "pending"; result: null } | { state: "done"; result: PhoneResult };
