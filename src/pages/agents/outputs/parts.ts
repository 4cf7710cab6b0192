/** The Changes and Artifacts tabs. Each shows the chat on screen, and its code is read when it is first needed. */
import { switches } from "../../shared/switches.ts";
import { ownState } from "../model/own-state.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { forgetSeen } from "./artifacts/seen.ts";

/** Looking for new artifacts searches the chat's folder, so it waits until the user has stayed in the chat. */
const UNSEEN_CHECK_MS = 1500;

const tabs = ownState(() => ({
  changes: undefined as ReturnType<typeof import("./changes-tab.ts").createChangesTab> | undefined,
  artifacts: undefined as ReturnType<typeof import("./artifacts/controller.ts").createArtifacts> | undefined,
  followedChatId: null as string | null,
  checkTimer: 0,
}));

export const changesTab: ViewPart = {
  hears: {
    async "changes-asked"({ chatId, metaId, path }) {
      const { createChangesTab } = await import("./changes-tab.ts");
      tabs.changes ??= createChangesTab();
      await tabs.changes.open(chatId, metaId, path);
    },
    "message-update"({ chatId, message }) {
      if (message.kind === "meta" && message.changes) void tabs.changes?.refresh(chatId);
    },
  },
  follows: ["lists"],
  draw() {
    document.body.classList.toggle("hides-code-changes", !switches.agentCodeChanges);
    if (state.activeChatId) void tabs.changes?.follow(state.activeChatId);
  },
};

export const artifactsTab: ViewPart = {
  hears: {
    "artifacts-asked": ({ chatId, highlightId }) => void openArtifacts(chatId, highlightId),
    "answers-saved": ({ chatId, highlightId }) => refreshArtifacts(chatId, highlightId),
    "turn-end": ({ chatId }) => refreshArtifacts(chatId),
    "chats-deleted": ({ chatIds }) => forgetSeen((_, chatId) => chatIds.includes(chatId)),
  },
  follows: ["lists"],
  draw() {
    const chatId = state.activeChatId;
    if (chatId === tabs.followedChatId) return;
    tabs.followedChatId = chatId;
    if (chatId) refreshArtifacts(chatId);
  },
};

async function artifacts() {
  const { createArtifacts } = await import("./artifacts/controller.ts");
  tabs.artifacts ??= createArtifacts();
  return tabs.artifacts;
}

async function openArtifacts(chatId: string, highlightId: string): Promise<void> {
  clearTimeout(tabs.checkTimer);
  await (await artifacts()).open(chatId, highlightId);
}

/** A chat that is not on screen is looked at when it comes there. */
function refreshArtifacts(chatId: string, highlightId = ""): void {
  if (chatId !== state.activeChatId) return;
  clearTimeout(tabs.checkTimer);
  if (tabs.artifacts?.isOpen()) void tabs.artifacts.show(chatId, highlightId);
  else
    tabs.checkTimer = window.setTimeout(async () => (await artifacts()).checkUnseen(chatId), UNSEEN_CHECK_MS);
}
