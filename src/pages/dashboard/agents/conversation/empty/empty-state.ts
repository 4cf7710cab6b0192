/** A pane with nothing to draw names what is missing, and offers the one button that supplies it. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { FOLDER_AWAY } from "../../../../../common/rules/projects/folder-away.ts";
import { isSecondClick } from "../../../../design/double-click.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { here } from "../../../../shared/platform-words.ts";
import { openProjectModal } from "../../dialogs/new-project.ts";
import { createUntitledAgent } from "../../model/actions/new-chat.ts";
import { typeAheadOf } from "../../model/actions/typing-ahead.ts";
import { chatLists, retryChats, viewHasStarted } from "../../model/chats/chat-list-loading.ts";
import { loadChat } from "../../model/chats/chat-loading.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import { comebackOf } from "../../model/chats/lost-chats.ts";
import { activeSpace, activeWorktree, currentTarget } from "../../model/chats/selection.ts";
import { hasChatsHere, welcomePending, welcomeWanted } from "../../model/chats/welcome-state.ts";
import type { Pane } from "../../model/panes.ts";
import { openAgentSettings } from "../../model/settings/agent-settings.ts";
import { noAgentInstalled, supportedAgents } from "../../model/settings/model-choices.ts";
import { state } from "../../model/state.ts";
import { isAnswering, queueFor } from "../../model/work/send-state.ts";
import { alsoTold } from "../also-told.ts";
import { viewOf } from "../pane-view.ts";
import { paintWelcome } from "./welcome.ts";
import { deviceWords } from "./welcome-starters.ts";

interface EmptyState {
  icon: IconName;
  title: string;
  note: string;
  action?: { label: string; run: () => unknown; icon?: IconName; hint?: string; isBesideBox?: true };
}

const NEW_AGENT = { label: "New agent", run: () => typeAheadOf(createUntitledAgent), hint: "⌘T" };

const NO_PROJECT: EmptyState = {
  icon: "folder",
  title: "No projects yet",
  note: "A project is a folder your agents work in.",
  action: { label: "Create project", run: () => openProjectModal() },
};

const NO_CHAT_OPEN: EmptyState = {
  icon: "terminal",
  title: "No chat open",
  note: "Pick one on the left, or start another agent.",
  action: NEW_AGENT,
};

export function renderEmptyState(pane: Pane): void {
  const { empty } = viewOf(pane);
  const space = activeSpace();
  if (!viewHasStarted()) empty.hidden = true;
  else if (state.startFailure) paintStartFailure(empty);
  else if (!space) paintEmptyState(empty, NO_PROJECT);
  else if (noAgentInstalled()) paintAddAgentFirst(empty);
  else if (welcomeWanted(pane)) paintWelcome(pane);
  else if (pane.chatId && loaded.failures.has(pane.chatId)) paintEmptyState(empty, unreadable(pane));
  else paintEmptyState(empty, (pane.isFocused && noAgentsIn(space)) || NO_CHAT_OPEN);
}

/** Over a chat the layer shows only before its first message. */
export function paintFirstRun(pane: Pane, chat: OpenedChat): void {
  const { column, empty } = viewOf(pane);
  const hasWords = chat.messages.length > 0 || queueFor(chat.id).length > 0 || alsoTold(chat).length > 0;
  const untouched = !hasWords && !isAnswering(chat.id) && pane.isFocused;
  if (untouched && noAgentInstalled()) paintAddAgentFirst(empty);
  else if (untouched && welcomePending()) paintWelcome(pane);
  else if (untouched && !column.querySelector(".agent-context-picker"))
    paintEmptyState(empty, {
      icon: "terminal",
      title: `New agent in ${currentTarget()?.label}`,
      note: "Write below what it should do.",
    });
  else empty.hidden = true;
}

/** The button stays when the pane goes on to another such chat, so it asks for the chat when it is pressed. */
function unreadable(pane: Pane): EmptyState {
  const comeback = () => comebackOf(pane.chatId ?? "");
  return {
    icon: "warning",
    title: "This chat could not be opened",
    note: loaded.failures.get(pane.chatId ?? "") || "Its file could not be read.",
    action: comeback()
      ? { label: "Bring back from its copy", icon: "retry", run: () => comeback()?.() }
      : { label: "Try again", icon: "retry", run: () => loadChat(pane.chatId) },
  };
}

function paintStartFailure(empty: HTMLElement): void {
  const [title = "", ...reason] = state.startFailure.split("\n");
  paintEmptyState(empty, { icon: "warning", title, note: reason.join(" ") });
}

function paintAddAgentFirst(empty: HTMLElement): void {
  const { device } = deviceWords(window.zpDash.platform);
  paintEmptyState(empty, {
    icon: "terminal",
    title: "Add an agent first",
    note: `Tamsel runs a coding agent on your ${device}: ${supportedAgents()}. Install one and sign in, then come back here.`,
    action: { label: "Add an agent", run: openAgentSettings },
  });
}

function noAgentsIn(space: ProjectSpace): EmptyState | null {
  const row = activeWorktree();
  if (hasChatsHere()) return null;
  const reason = chatLists.errors.get(space.id);
  if (reason !== undefined)
    return {
      icon: "warning",
      title: `The chats of ${space.name} can't be read`,
      note:
        reason && reason !== FOLDER_AWAY
          ? reason
          : "Its folder may be on a disk that is away. If you moved or renamed it, choose it again with New project.",
      action: { label: "Try again", icon: "retry", run: retryChats },
    };
  const note =
    row && row.isWorktree !== false
      ? "A worktree is a separate copy on its own Git branch. Use it to experiment or work in parallel."
      : `Each chat is one agent, in this ${row ? "folder" : "project"}.`;
  const action = { ...NEW_AGENT, isBesideBox: true } as const;
  return { icon: "terminal", title: `No agents in ${(row ?? space).name}`, note, action };
}

function paintEmptyState(empty: HTMLElement, { icon, title, note, action }: EmptyState): void {
  const card = h(
    "div",
    { class: "agent-cta" },
    h("span", { class: "agent-cta-icon" }, iconElement(icon, 22)),
    h("h2", {}, title),
    h("p", {}, note),
    action &&
      h(
        "button",
        {
          type: "button",
          // Beside a message box that works already, this isn't the main button.
          class: action.isBesideBox ? "t-btn" : "t-btn t-btn--primary",
          click: (event: MouseEvent) => isSecondClick(event) || action.run(),
        },
        iconElement(action.icon ?? "plus", 14),
        action.label,
      ),
    action?.hint &&
      h("p", { class: "agent-cta-hint" }, "or press ", h("kbd", { class: "t-keycap" }, here(action.hint))),
  );
  // The same card again would lose the focus and be read out anew.
  if (!card.isEqualNode(empty.firstChild)) empty.replaceChildren(card);
  empty.classList.remove("is-welcome");
  empty.classList.add("is-cta");
  empty.hidden = false;
}
