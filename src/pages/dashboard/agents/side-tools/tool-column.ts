/** The capsule at a chat's top right: what can be done with the chat, and under a line what its agent works with. */
import "./tool-column.css";
import { describe, h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { copyWholeChat } from "../model/actions/fork-and-copy.ts";
import { hasUnseenArtifacts } from "../model/artifact-marks.ts";
import { addressOf, findChat } from "../model/chats/listed-chats.ts";
import { activeSpace } from "../model/chats/selection.ts";
import type { Pane } from "../model/panes.ts";
import { announce } from "../model/view-events.ts";
import type { PanePart } from "../model/view-part.ts";
import { closeStalePanel, refreshSidePanel, toggleSidePanel } from "./side-panel.ts";

interface Tool {
  id: string;
  icon: IconName;
  label: string;
  spoken?: string;
  labelWithDot?: string;
  analyticsId?: string;
  /** It is offered with no chat on screen too. */
  needsNoChat?: true;
  /** For a tool without a panel. */
  run?(chatId: string): unknown;
  /** Reads the panel's code and what it first shows, and returns the function that opens it. */
  panel?(anchor: HTMLElement, chatId: string): Promise<() => unknown>;
  hasDot?(chatId: string): boolean;
}

const CHAT_TOOLS: Tool[] = [
  { id: "agentCopyChatBtn", icon: "copy", label: "Copy the whole chat", run: copyWholeChat },
  {
    id: "agentArtifactsBtn",
    icon: "layers",
    label: "Artifacts",
    labelWithDot: "Artifacts: new or updated items",
    analyticsId: "artifacts_open_panel",
    hasDot: hasUnseenArtifacts,
    run: (chatId) => announce({ kind: "artifacts-asked", chatId, highlightId: "" }),
  },
  {
    id: "agentChangesBtn",
    icon: "diff",
    label: "Changed files",
    run: (chatId) => announce({ kind: "changes-asked", chatId, metaId: "", path: "" }),
  },
  {
    id: "agentPropsBtn",
    icon: "info",
    label: "Properties",
    panel: async (anchor, chatId) => (await import("./properties.ts")).prepareProperties(anchor, chatId),
  },
];

const AGENT_TOOLS: Tool[] = [
  {
    id: "agentNotesBtn",
    icon: "note",
    label: "Notes",
    spoken: "Notes for this chat",
    hasDot: (chatId) => findChat(chatId)?.hasNotes === true,
    async panel(anchor, chatId) {
      const { openNotesPanel } = await keepingKeys(() => import("./notes.ts"));
      return () => openNotesPanel(anchor, addressOf(chatId)!);
    },
  },
  {
    id: "agentEnvBtn",
    icon: "key",
    label: "Environment variables",
    needsNoChat: true,
    async panel(anchor) {
      const { openEnvPanel } = await keepingKeys(() => import("./variables.ts"));
      return () => openEnvPanel(anchor);
    },
  },
];

const TOOLS = [...CHAT_TOOLS, ...AGENT_TOOLS];

export const toolColumn: PanePart = {
  slot: "over-chat",
  build: () => [
    h(
      "div",
      {
        id: "agentChatTools",
        class: "agent-chat-tools",
        role: "group",
        "aria-label": "Chat tools",
        hidden: true,
      },
      ...CHAT_TOOLS.map(toolButton),
      h("hr", { id: "agentChatToolsLine" }),
      ...AGENT_TOOLS.map(toolButton),
    ),
  ],
  bind(pane) {
    for (const { id, run, panel } of TOOLS)
      pane.part(id).addEventListener("click", () => {
        if (panel) toggleSidePanel(pane.part(id), () => panel(pane.part(id), pane.chatId ?? ""));
        else run?.(pane.chatId ?? "");
      });
  },
  hears: {
    context: refreshSidePanel,
    "context-note": refreshSidePanel,
    "turn-end": refreshSidePanel,
    "message-added": (event) => "usage" in event.message && refreshSidePanel(event),
  },
  follows: ["lists"],
  draw: renderChatTools,
};

function toolButton({ id, icon, label, spoken = label, panel, analyticsId }: Tool): HTMLElement {
  const words = { "aria-label": spoken, "data-tip": label, "data-tip-side": "left" };
  const popup = panel && { "aria-haspopup": "dialog", "aria-expanded": "false" };
  return h(
    "button",
    { id, type: "button", class: "t-icon-btn", "data-analytics-id": analyticsId, ...words, ...popup },
    iconElement(icon),
  );
}

function renderChatTools(pane: Pane): void {
  const { chatId } = pane;
  pane.part("agentChatTools").hidden = !pane.isFocused || !activeSpace()?.path;
  pane.part("agentChatToolsLine").hidden = !chatId;
  for (const { id, label, labelWithDot, needsNoChat, hasDot } of TOOLS) {
    pane.part(id).hidden = !chatId && !needsNoChat;
    const isDotted = pane.part(id).classList.toggle("has-dot", hasDot?.(chatId ?? "") === true);
    if (labelWithDot) describe(pane.part(id), isDotted ? labelWithDot : label);
  }
  closeStalePanel();
}
