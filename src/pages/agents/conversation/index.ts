/** The conversation, as the view's start-up and its drawing need it. Code that changes state imports single files. */
export { renderChat } from "./chat-drawing.ts";
export { bindChatPane, buildChatPane } from "./chat-pane.ts";
export { initSplit } from "./chat-panes.ts";
export { paintStreaming, paintWorkingLine } from "./live-painting.ts";
export { syncWorkingTicker } from "./working-line.ts";
