import type { Turn } from "../../../../common/rules/chats/turns.ts";
import type { Pane } from "../model/panes.ts";
import type { LiveTurn } from "../model/work/live-turn.ts";
import type { KeptRows } from "../turns/kept-rows.ts";

/** One pane's conversation: its parts, what is drawn in them, and where the reader is. */
export interface PaneView {
  scroller: HTMLElement;
  /** The list of messages. */
  column: HTMLElement;
  /** The layer over the conversation that says what is missing. */
  empty: HTMLElement;
  jumpButton: HTMLElement;

  /** The turns of the last draw. */
  turnDom: DrawnTurn[];
  /** Whether they were drawn as those of a foreign chat, without the buttons that send. */
  isForeign: boolean | undefined;
  /** The chat was just opened at its end, and only its newest turn is drawn so far. */
  isOpening: boolean;
  /** What stands above and below the turns. */
  edgeRows: KeptRows | undefined;
  liveNote: LiveNote | null;
  /** Streamed words are not painted again before this time. */
  nextStreamPaint: number;
  /** Until this time the user counts as typing in the pane's box. */
  typingUntil: number;

  /** The view goes with the newest line. */
  following: boolean;
  /** Where the view is known to be. A scroll event that finds it there is only the echo of our own move. */
  selfScrollTop: number;
  /** The scroller's size as last seen, and the conversation's height at our last move. */
  scrollSize: string;
  scrollHeight: number;
  /** The request that was last brought into view. */
  shownRequest: string;

  /** The next frame of the glide under way. */
  glide: { frame: number; timed: boolean } | null;
  hold: Hold | null;
  shrink: Animation | null;
  turnFold: TurnFold | null;
}

export interface DrawnTurn {
  turn: Turn;
  running: boolean;
  waiting: boolean;
  /** It holds a question with options that the user can still answer. */
  asks: boolean;
  /** It ends the chat with an error, which may offer to try again. */
  failed: boolean;
  /** What the main agent told its helpers in it. */
  relayed?: string;
  /** It is far from the view, and a later frame draws it. Until then it shows as it did, or as empty room. */
  due?: boolean;
  /** Nothing of it has been drawn yet. */
  isEmpty?: boolean;
  /** The element that holds the turn's rows. */
  host: HTMLElement;
  nodes: HTMLElement[];
  rows: KeptRows;
}

/** The words after a running turn's newest step. */
export interface LiveNote {
  readonly node: HTMLElement;
  readonly live: LiveTurn;
  /** Lets out more of the note. Returns whether words still wait. */
  paint(): boolean;
}

/** Keeps the view still between the end of a stopped turn and the arrival of the message it was stopped for. */
export interface Hold {
  chatId: string;
  top: number;
  height: number;
  landed: boolean;
  timer: number;
  /** Made for a message that is sent past a job wait. */
  jobHandoff?: boolean;
}

/** A finished turn's work on its way into the Activity line. */
export interface TurnFold {
  shell: HTMLElement;
  activity: HTMLElement;
  answer: HTMLElement;
  /** Where on screen the answer is held. */
  answerTop: number;
  animation: Animation;
}

const views = new WeakMap<Pane, PaneView>();

export function viewOf(pane: Pane): PaneView {
  const view = views.get(pane) ?? createPaneView(pane);
  views.set(pane, view);
  return view;
}

function createPaneView(pane: Pane): PaneView {
  return {
    scroller: pane.part("agentChatScroll"),
    column: pane.part("agentChatMessages"),
    empty: pane.part("agentEmptyState"),
    jumpButton: pane.part("agentJumpLatest"),
    turnDom: [],
    isForeign: undefined,
    isOpening: false,
    edgeRows: undefined,
    liveNote: null,
    nextStreamPaint: 0,
    typingUntil: 0,
    following: true,
    selfScrollTop: 0,
    scrollSize: "",
    scrollHeight: 0,
    shownRequest: "",

    glide: null,
    hold: null,
    shrink: null,
    turnFold: null,
  };
}
