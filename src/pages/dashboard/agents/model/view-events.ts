/** How the model tells the parts of the view what happened in a chat, without knowing any of them. */

import type { TurnOutcome } from "../../../../common/contract/records/chat.ts";
import type { ChatEvent } from "../../../../common/contract/records/chat-event.ts";
import type { ShownMessage } from "./work/live-turn.ts";

/** What happens to a chat in this page. The main process's own events are `ChatEvent`s. */
interface PageHappenings {
  /**
   * The user wants to see what a turn changed: all of it, or one file at `path`. `metaId` is its closing row.
   */
  "changes-asked": { metaId: string; path: string };
  "artifacts-asked": { highlightId: string };
  /** The user wants to see all helpers of the chat in Tasks, or to put Tasks away. */
  "tasks-toggled": object;
  /** The user wants to see what the helper with this message does. */
  "helper-asked": { messageId: string };
  /** The user wants to see the turn that this message of theirs opened. */
  "turn-asked": { userId: string };
  /**
   * The chat's saved answers have changed. `highlightId` is the artifact of a newly saved one, else empty.
   */
  "answers-saved": { highlightId: string };
  /** The chat is listed, and could not be read. */
  "chat-unread": object;
  /** The user has asked to see the chat, and the view has gone to its place. */
  "chat-opened": object;
  /**
   * A new message was added to a loaded chat. `stoodAlready` is true for one that was sent from this page,
   * since the conversation has shown it from then on.
   */
  "message-added": { message: ShownMessage; stoodAlready: boolean };
  /** The user's message now stands at the chat's end. `asked` is missing if it is only queued. */
  "message-placed": { asked?: ShownMessage | undefined };
  /** The user has answered a request of the agent's in this page, and the agent goes on. */
  "request-answered": object;
  /** The turn that waits on a job is being ended for a message of the user's. */
  "job-send": object;
  /** A turn was ended to make way for a message, but the message won't be sent now. */
  "steer-dropped": object;
  "send-refused": { error: string | undefined; keptIn: "queue" | "box" };
  /** A turn that this page sent is over. `hasRow` is whether the chat itself shows how it ended. */
  "send-ended": { outcome: TurnOutcome; hasRow: boolean };
  /** Nothing more is sent by itself, because the turn did not end well or the chat's tab is closed. */
  "queue-held": { waiting: number };
  /** The last of the turns that this page sent in a row is over. */
  "sends-over": object;
}

type PageEvent = {
  [Kind in keyof PageHappenings]: { chatId: string; kind: Kind } & PageHappenings[Kind];
}[keyof PageHappenings];

/** Projects or a row were deleted, and the view has already turned away from them. */
interface PlacesDeleted {
  kind: "places-deleted";
  /** Whether the place with this key is among them. */
  holds(placeKey: string): boolean;
}

/** A project's folder is at another place on disk. */
interface FolderMoved {
  kind: "folder-moved";
  /** Takes a file's old path, and returns the new one. */
  moved(path: string): string;
}

/** Chats were deleted, alone or together with their project or worktree row. */
interface ChatsDeleted {
  kind: "chats-deleted";
  chatIds: string[];
}

/** The lists were read again, and chats are missing from them that the app may not have deleted. */
interface ChatsUnlisted {
  kind: "chats-unlisted";
  spaceIds: string[];
}

export type ViewEvent = ChatEvent | PageEvent | PlacesDeleted | FolderMoved | ChatsDeleted | ChatsUnlisted;

export type Listeners = {
  [Kind in ViewEvent["kind"]]?: (event: Extract<ViewEvent, { kind: Kind }>) => void;
};

let listener = (_event: ViewEvent) => {};

/** The parts hear it at once, and before anything is drawn. */
export function announce(event: ViewEvent): void {
  listener(event);
}

/** Called once at start-up, with the function that tells the parts. */
export function passEventsTo(next: (event: ViewEvent) => void): void {
  listener = next;
}
