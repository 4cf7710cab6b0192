/** Where the reader was in a chat they left further up. */
export interface ReadingSpot {
  /** The message whose row was the last to begin at or above the top of the view. */
  messageId: string;
  /** From the top of the view to the top of that row. */
  offset: number;
  /** The message that opens that row's turn. The chat is read from here, so that the turn is whole. */
  fromId: string;
}

/** What the conversations of all panes remember together, for as long as the page lives. */
export function createConversationState() {
  return {
    /** The chat that is being read for the focused pane. */
    loadingChatId: null as string | null,
    /** The chats of which an earlier page is being read. */
    olderLoads: new Set<string>(),
    /** How many reads of the chat lists were begun, and which of them the lists now come from. */
    listReads: { begun: 0, taken: 0 },
    readingSpots: new Map<string, ReadingSpot>(),
    /** When each entrance under way began, by its message. */
    risingSince: new Map<string, number>(),
    /** The person's long messages that they opened in place. */
    questionOpen: new Set<string>(),
    /** The frame in which streamed words were last painted, in whichever pane. */
    streamPaintFrame: null as CSSNumberish | null,
    workingTimer: 0,
    checkingRunning: false,
  };
}
