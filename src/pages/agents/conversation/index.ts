/** The conversation, as the view's start-up and its drawing need it. Code that changes state imports single files. */

export { initSplit } from "../model/chat-panes.ts";
export { renderChat } from "./chat-drawing.ts";
export { bindChatPane, buildChatPane } from "./chat-pane.ts";
export { paintStreaming, paintWorkingLine } from "./streaming/live-painting.ts";
export { syncWorkingTicker } from "./streaming/working-line.ts";
