/** The column beside the chat, as the view holds it from the start: an empty frame, and two buttons in the bar. */
import { h } from "../../../design/elements.ts";
import { readStored, writeStored } from "../../../shared/page-store.ts";
import { paneForChat } from "../model/panes.ts";
import { PREVIEW, providePreviewColumn, redrawPreview } from "../model/preview/column.ts";
import type { TabKindRow } from "../model/preview/tabs.ts";
import { hasKeptEdits } from "../model/preview/unsaved-edits.ts";
import type { ViewPart } from "../model/view-part.ts";
import { columnButtons } from "./buttons.ts";
import { column, isCoveringChat, SHELLS_KEY, showChat, tabKinds } from "./column-state.ts";
import { previewHalf, terminalHalf } from "./halves.ts";
import { englishChat } from "./web/english-chat.ts";

export function previewParts(kinds: Record<string, TabKindRow>): ViewPart[] {
  const frame: ViewPart = {
    slot: "right",
    build: () => [
      h("div", { id: "agentPreviewDivider", hidden: true }),
      h("aside", { id: "agentRightCol", "aria-label": "Preview and terminal", hidden: true }),
    ],
    start() {
      Object.assign(tabKinds, kinds);
      providePreviewColumn(() => previewHalf.use());
      hearPushes();
    },
    load() {
      void bringBackShells();
      if (hasKeptEdits()) void previewHalf.use().then((code) => code.bringBackEdits());
    },
    hears: {
      "chat-opened"() {
        followPlace();
        showChat();
      },
      "turn-end"({ chatId }) {
        previewHalf.ifUsed((code) => code.onTurnEnd());
        if (!column.open.preview || !paneForChat(chatId)) return;
        if (isCoveringChat()) {
          column.unseenReply = true;
          redrawPreview();
        } else column.turnEndedAt = performance.now();
      },
      "places-deleted"({ holds }) {
        for (const half of [previewHalf, terminalHalf]) half.ifUsed((code) => code.forgetPlaces(holds));
      },
      "chats-deleted"({ chatIds }) {
        previewHalf.ifUsed((code) => code.forgetChats(chatIds));
      },
      "folder-moved"({ moved }) {
        previewHalf.ifUsed((code) => code.followFolder(moved));
      },
    },
    follows: [PREVIEW, "lists"],
    draw() {
      followPlace();
      previewHalf.code?.draw();
      terminalHalf.code?.draw();
    },
  };
  return [frame, columnButtons, englishChat];
}

function followPlace(): void {
  previewHalf.code?.followPlace();
  terminalHalf.code?.followPlace();
}

/** Hears the pushes that can open a tab, and those that may follow before the preview's code is there. */
function hearPushes(): void {
  const { zpAgent } = window;
  zpAgent.onPreviewOpenUrl(async (asked) => (await previewHalf.use()).onOpenUrl(asked));
  zpAgent.onPreviewOpenPath(async (asked) => (await previewHalf.use()).onOpenPath(asked));
  zpAgent.onPreviewAgentTab(async (opened) => (await previewHalf.use()).onAgentTab(opened));
  zpAgent.onFocusSession(async ({ id }) => (await terminalHalf.use()).showAgent(id));
  zpAgent.onPreviewWindow(async (change) => (await previewHalf.use()).onTabWindow(change));
  zpAgent.onPreviewFileWritten((written) => previewHalf.ifUsed((code) => code.onFileWritten(written)));
  zpAgent.onPreviewAgentState((news) => previewHalf.ifUsed((code) => code.onAgentState(news)));
  zpAgent.onPreviewNativeState((news) => previewHalf.ifUsed((code) => code.onNativeState(news)));
}

/** Shells outlast the page, but not the app. */
async function bringBackShells(): Promise<void> {
  if (readStored(SHELLS_KEY) === null) return;
  const { zpAgent } = window;
  const [{ shells }, { terminals }] = await Promise.all([zpAgent.listShells(), zpAgent.listTerminals()]);
  if (shells.length + terminals.length > 0) await terminalHalf.use();
  else if (!terminalHalf.code) writeStored(SHELLS_KEY, null);
}
