import type { ComposerSettings } from "../../../contract/records/chat.ts";
import type { ComposerMessage } from "../model/sending/unsent.ts";

/**
 * Controls whose work the main process does. Each stays out of sight until it can: a review that never comes would
 * only mislead.
 */
const OFFERED_CONTROLS = { review: false, dictation: false };

/** What only the composer's own modules read and write. */
export interface ComposerState {
  offers: typeof OFFERED_CONTROLS;
  /** Null while a chat is on screen, so that each chat not made yet starts from the defaults. */
  newChat: NewChatChoices | null;

  /** Chats (the empty id for one not made yet) whose send is waiting to take the box. */
  preparing: Set<string>;
  /** Chats whose loop will send the next message as soon as it has read the last turn. */
  betweenTurns: Set<string>;
  /** By message id: given to the main process, and not yet seen in the chat. */
  handedOver: Map<string, Unsent>;
  processReadPending: boolean;

  modelCatalogRequest: Promise<void> | null;
  modelCatalogReadAt: number | null;

  modelMenu: ModelMenu | null;

  dictation: { pending: boolean; recording: boolean };
}

export type Role = "agent" | "reviewer";

export type Speeds = Pick<ComposerSettings, "fast" | "reviewerFast" | "ultrafast" | "reviewerUltrafast">;

/** What was chosen for the chat that the next message makes. Its levels and mode are the ones last used. */
export interface NewChatChoices extends Speeds {
  /** Empty until one is picked by hand. */
  coderChoiceId: string;
  reviewerChoiceId: string;
  /** The preferences whose defaults were applied, as text; null while they wait for a model list. */
  defaultsFrom: string | null;
}

/** Where the person is in the open model menu. It outlasts each drawing of the menu. */
export interface ModelMenuPlace {
  tab: Role;
  view: "main" | "models" | "speed";
  /** "recent" or a tool's name; empty for the tool of the model in use. */
  rail: string;
  query: string;
}

export interface ModelMenu extends ModelMenuPlace {
  /** Opened by the "/model" command, so it hands the keyboard back to the box. */
  fromComposer: boolean;
  /** Goes to another place and draws it. */
  show(place: Partial<ModelMenuPlace>): void;
  /** Draws it again where it is, if what it shows has changed. */
  refresh(): void;
}

export interface Unsent {
  chatId: string;
  message: ComposerMessage;
}

export function createComposerState(): ComposerState {
  return {
    offers: { ...OFFERED_CONTROLS },
    newChat: null,
    preparing: new Set(),
    betweenTurns: new Set(),
    handedOver: new Map(),
    processReadPending: false,
    modelCatalogRequest: null,
    modelCatalogReadAt: null,
    modelMenu: null,
    dictation: { pending: false, recording: false },
  };
}
