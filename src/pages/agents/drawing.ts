/** Answers what was asked of `redraw`, each part once and in the order in which they depend on each other. */
import { h } from "../../design/elements.ts";
import { renderComposer } from "./composer/index.ts";
import { paintStreaming, paintWorkingLine, renderChat, syncWorkingTicker } from "./conversation/index.ts";
import { drawInChatPane, inPane, paneChatId } from "./model/chat-panes.ts";
import { workingAgentsShown } from "./model/chats/chat-activity.ts";
import { reportVisibleChats } from "./model/chats/visible-chats.ts";
import { element } from "./model/frame.ts";
import { paneSlots } from "./model/panes.ts";
import type { Asked, ChatPart } from "./model/redraw.ts";
import { renderCrumb } from "./shell/crumb.ts";
import { followActiveWorkspace, renderSidebar } from "./sidebar/index.ts";

export function draw({ all, lists, composer, chats }: Asked): void {
  if (all) followActiveWorkspace();
  if (all || lists) drawNavigation();
  // The composer's height decides how much room the conversation has to scroll in.
  if (all || composer) for (const pane of paneSlots.panes) inPane(pane, renderComposer);
  if (all)
    for (const pane of paneSlots.panes)
      inPane(pane, () => drawChat(withChanges(chats.get(paneChatId(pane) ?? ""))));
  else for (const [chatId, parts] of chats) drawInChatPane(chatId, () => drawChat(parts));
  syncWorkingTicker();
  if (all) reportVisibleChats();
}

function drawNavigation(): void {
  renderSidebar();
  renderAgentsBar();
  renderCrumb();
}

/** A chat that stays on screen keeps its rows, and with them the reader's selection, unless it was asked for anew. */
function withChanges(parts: Iterable<ChatPart> = []): Set<ChatPart> {
  return new Set([...parts, "changed"]);
}

function drawChat(parts: Set<ChatPart>): void {
  if (parts.has("whole") || parts.has("changed")) renderChat({ live: !parts.has("whole") });
  if (parts.has("words")) paintStreaming();
  if (parts.has("working-line")) paintWorkingLine();
}

/** The line that stands for the Agents section while that is minimised. */
function renderAgentsBar(): void {
  const count = workingAgentsShown().length;
  const working = count > 0 ? `${count} working` : "";
  const meta = element("agentBarMeta")!;
  if (meta.textContent === working) return;
  meta.replaceChildren(...(working ? [h("span", { class: "t-dot t-dot--live" }), working] : []));
  element("agentBar")!.ariaLabel = working ? `Show Agents, ${working}` : "Show Agents";
}
