/** How the model tells the parts of the view what happened in a chat, without knowing any of them. */

import type { TurnOutcome } from "../../../../common/contract/records/chat.ts";
import type { ChatEvent } from "../../../../common/contract/records/chat-event.ts";
import type { ShownMessage } from "./work/live-turn.ts";

/** What the page itself does to a chat, beside what the main process says of it. */
interface PageHappenings {
  /** The user wants to see what the turn with that closing message changed, at one file unless `path` is empty. */
  "changes-asked": { metaId: string; path: string };
  "artifacts-asked": { highlightId: string };
  /** The user wants to see all helpers of the chat in Tasks, or to put Tasks away. */
  "tasks-toggled": object;
  /** The user wants to see what the helper with this message does. */
  "helper-asked": { messageId: string };
  /** The user wants to see the turn that this message of theirs opened. */
  "turn-asked": { userId: string };
  /** An answer was saved, renamed or taken out of the saved ones. Only one that is new has an item to mark. */
  "answers-saved": { highlightId: string };
  /** The chat is listed, and could not be read. */
  "chat-unread": object;
  /** The user has asked to see the chat, and the view has gone to its place. */
  "chat-opened": object;
  /**
   * A message that came live has joined a loaded chat. One that the chat held already is not told. The user's own, sent
   * from here, `stoodAlready` in the conversation.
   */
  "message-added": { message: ShownMessage; stoodAlready: boolean };
  /** The user's message now stands at the chat's end, queued or `asked`: on its way to the agent. */
  "message-placed": { asked?: ShownMessage | undefined };
  /** The user has answered the agent's request here, and it goes on. */
  "request-answered": object;
  /** The turn that waits on a job is being ended for a message of the user's. */
  "job-send": object;
  /** The message that a turn was ended for is not coming now. */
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
  /** Where a file is now that had this path. */
  moved(path: string): string;
}

/** By themselves, or with their places. */
interface ChatsDeleted {
  kind: "chats-deleted";
  chatIds: string[];
}

/** A read of the lists no longer found chats that stood there, though the app may not have deleted them. */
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

/** The start-up names who passes the events on. */
export function passEventsTo(next: (event: ViewEvent) => void): void {
  listener = next;
}
