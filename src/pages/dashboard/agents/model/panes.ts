/**
 * The places in which a chat is shown, each with a conversation and a composer of its own. Drawing code is
 * handed its pane. What the user does acts on the focused pane. A press in another pane first focuses that
 * one.
 */
import { demoteIds, promoteIds } from "./pane-ids.ts";
import { state } from "./state.ts";

const FRAME_MS = 16;

export class Pane {
  readonly root: HTMLElement;
  /** The chat last drawn in it. */
  shownChatId: string | null = null;
  /** The focused pane's chat is `state.activeChatId` instead. */
  #chatWhileUnfocused: string | null;
  readonly #parts = new Map<string, HTMLElement>();
  readonly #lifetime = new AbortController();

  constructor(root: HTMLElement, chatId: string | null) {
    this.root = root;
    this.#chatWhileUnfocused = chatId;
  }

  get isFocused(): boolean {
    return this === paneSlots.focusedPane;
  }

  get chatId(): string | null {
    return this.isFocused ? state.activeChatId : this.#chatWhileUnfocused;
  }

  /** Aborts when the pane is closed, for whatever must end with it. */
  get closed(): AbortSignal {
    return this.#lifetime.signal;
  }

  /** One of the elements that the pane was built with. Each is searched for once: a long chat may stand before it. */
  part<Found extends HTMLElement = HTMLButtonElement>(id: string): Found {
    const found =
      this.#parts.get(id) ?? this.root.querySelector<HTMLElement>(`#${id}, [data-pane-id="${id}"]`)!;
    this.#parts.set(id, found);
    return found as Found;
  }

  /** Its chat becomes the active one. The caller takes the view to that chat's project. */
  takeFocus(): void {
    const leaving = paneSlots.focusedPane;
    if (leaving) {
      leaving.#chatWhileUnfocused = state.activeChatId;
      demoteIds(leaving.root);
    }
    paneSlots.focusedPane = this;
    state.activeChatId = this.#chatWhileUnfocused;
    promoteIds(this.root);
  }

  remove(): void {
    paneSlots.panes = paneSlots.panes.filter((pane) => pane !== this);
    this.#lifetime.abort();
    // Removed a frame later. A screen reader that is told of the new focus and of the removal at once misses
    // the focus, and then takes what is typed for its own commands.
    setTimeout(() => this.root.remove(), FRAME_MS);
  }
}

export const paneSlots = {
  panes: [] as Pane[],
  /** The pane being worked in. Only its parts carry their ids. */
  focusedPane: null as Pane | null,
};

/** The start-up makes the first pane before anything draws. */
export function focusedPane(): Pane {
  return paneSlots.focusedPane!;
}

export function isSplit(): boolean {
  return paneSlots.panes.length > 1;
}

/** The first pane gets the focus. */
export function addPane(root: HTMLElement, chatId: string | null): Pane {
  const pane = new Pane(root, chatId);
  paneSlots.panes.push(pane);
  if (paneSlots.focusedPane) demoteIds(root);
  else pane.takeFocus();
  return pane;
}

/** The empty id finds the pane that shows no chat. */
export function paneForChat(chatId: string): Pane | undefined {
  return paneSlots.panes.find((pane) => (pane.chatId ?? "") === chatId);
}

/** The active chat first, then those of the other panes. */
export function visibleChatIds(): string[] {
  const others = paneSlots.panes.filter((pane) => !pane.isFocused).map((pane) => pane.chatId);
  return [state.activeChatId, ...others].filter((chatId): chatId is string => Boolean(chatId));
}
