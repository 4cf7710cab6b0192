/** The Changes and Artifacts tabs. Each shows the chat on screen, and its code is read when it is first needed. */
import { switches } from "../../../shared/switches.ts";
import { ownState } from "../model/own-state.ts";
import { visibleChatIds } from "../model/panes.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { forgetSeen } from "./artifacts/seen.ts";

/** Looking for new artifacts searches the chat's folder, so it waits until the user has stayed in the chat. */
const UNSEEN_CHECK_MS = 1500;

const tabs = ownState(() => ({
  changes: undefined as ReturnType<typeof import("./changes-tab.ts").createChangesTab> | undefined,
  artifacts: undefined as ReturnType<typeof import("./artifacts/controller.ts").createArtifacts> | undefined,
  followedChatId: null as string | null,
  /** The chats on screen, each with the check that waits to look for what is new in it. */
  checks: new Map<string, number>(),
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
    "turn-end": ({ chatId }) => void tabs.changes?.turnEnded(chatId),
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
    const onScreen = visibleChatIds();
    const moved = state.activeChatId !== tabs.followedChatId;
    tabs.followedChatId = state.activeChatId;
    for (const chatId of tabs.checks.keys()) if (!onScreen.includes(chatId)) stopCheck(chatId);
    for (const chatId of onScreen)
      if (!tabs.checks.has(chatId) || (moved && chatId === state.activeChatId)) refreshArtifacts(chatId);
  },
};

async function artifacts() {
  const { createArtifacts } = await import("./artifacts/controller.ts");
  tabs.artifacts ??= createArtifacts();
  return tabs.artifacts;
}

async function openArtifacts(chatId: string, highlightId: string): Promise<void> {
  clearTimeout(tabs.checks.get(chatId));
  await (await artifacts()).open(chatId, highlightId);
}

/** A chat that is not on screen is looked at when it comes there. */
function refreshArtifacts(chatId: string, highlightId = ""): void {
  if (!visibleChatIds().includes(chatId)) return;
  clearTimeout(tabs.checks.get(chatId));
  const check = async () => (await artifacts()).checkUnseen(chatId);
  const isInTab = chatId === state.activeChatId && tabs.artifacts?.isOpen();
  if (isInTab) void tabs.artifacts!.show(chatId, highlightId);
  tabs.checks.set(chatId, isInTab ? 0 : window.setTimeout(check, UNSEEN_CHECK_MS));
}

function stopCheck(chatId: string): void {
  clearTimeout(tabs.checks.get(chatId));
  tabs.checks.delete(chatId);
}
