/** One helper of a chat: its task, its steps as it takes them, what it says, and the notes that it was sent. */
import "./helper-view.css";
import type { MessageAddress } from "../../../../common/contract/chats.ts";
import type { ChatEvent } from "../../../../common/contract/records/chat-event.ts";
import type { HelperMessage } from "../../../../common/contract/records/chat-message.ts";
import type { HelperLog, MailboxMessage } from "../../../../common/contract/records/chat-work.ts";
import { sanitizeText } from "../../../../common/rules/answers/agent-output.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { formatDuration } from "../../../../common/rules/chats/format-duration.ts";
import { helperHistory, helperPeers } from "../../../../common/rules/helpers/helper-history.ts";
import { helperSupport } from "../../../../common/rules/helpers/helper-support.ts";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { everySecond } from "../../../design/motion.ts";
import { loadBackTo } from "../model/chats/chat-loading.ts";
import { helperNotes } from "../model/chats/helper-notes.ts";
import { addressOf, findChat } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { focusComposer } from "../model/chats/message-box.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { fillOnce } from "../model/controls.ts";
import { isHelperRunning } from "../model/live/running-helpers.ts";
import { previewColumn } from "../model/preview/column.ts";
import { keepScrolled } from "../model/preview/controls.ts";
import { state } from "../model/state.ts";
import { KeptRows, placeRows } from "../turns/kept-rows.ts";
import { helperMark, helperStateText } from "../turns/rows/helper-row.ts";
import { entryRow } from "./helper-entries.ts";
import { type MessageBox, messageBox } from "./message-box.ts";

const TAB_ID = "agents";
const STEPS_KEPT = 200;
const AT_END_PX = 48;
const NO_LOG: HelperLog = { steps: [], total: 0, note: "" };

/** All of it is forgotten when the view moves on, and a late answer for that helper changes nothing on screen. */
interface Shown {
  chatId: string;
  messageId: string;
  log: HelperLog;
  sent: MailboxMessage[];
  /** As it was last seen. The chat may have let go of its older exchanges since. */
  row?: HelperMessage;
  box?: MessageBox;
}

export function createHelperView() {
  const name = h("h2");
  const figures = h("div", { class: "agent-helper-view-state" });
  const pills = h("div", {
    class: "agent-helper-pills",
    role: "group",
    "aria-label": "Helpers in this chat",
  });
  const thread = h("div", { class: "agent-helper-thread", tabindex: 0, role: "region" });
  const foot = h("div", { class: "agent-helper-foot" });
  const gone = h("p", { class: "agent-helper-gone", hidden: true }, "This helper is no longer in the chat.");
  const node = h(
    "div",
    { class: "agent-helper-view" },
    h("header", {}, name, figures, pills),
    gone,
    thread,
    foot,
  );
  let shown: Shown | undefined;
  let rows = new KeptRows();
  // Also while the page rests: a clock that stands still looks stuck.
  const tick = () => node.checkVisibility() && paintFigures();
  /** How often a helper was asked for. Only the last one opens. */
  let asked = 0;
  /** The reader is at the end, and stays there as it grows. */
  let following = true;
  thread.addEventListener("scroll", () => {
    following = thread.scrollHeight - thread.scrollTop - thread.clientHeight < AT_END_PX;
  });
  keepScrolled(thread);
  // The column gives it its height later, and whenever the column is drawn anew.
  new ResizeObserver(keepAtEnd).observe(thread);

  function keepAtEnd(): void {
    if (following) thread.scrollTop = thread.scrollHeight;
  }

  async function open(chatId: string, messageId: string): Promise<void> {
    const turn = ++asked;
    const column = await previewColumn();
    // The helper may have been started in a turn that isn't loaded.
    await loadBackTo(chatId, messageId);
    if (turn !== asked) return;
    const now: Shown = { chatId, messageId, log: NO_LOG, sent: [] };
    if (messageId !== shown?.messageId) {
      shown = now;
      rows = new KeptRows();
      thread.replaceChildren();
      buildFoot(now);
    }
    markWatched(messageId);
    const label = helperOf(now)?.name || "Helper";
    const chat = findChat(chatId);
    column.openCustom({
      id: TAB_ID,
      label,
      title: chat ? `${label} in “${shownName(chat)}”` : label,
      global: true,
      hideToolbar: true,
      icon: "chat",
      openShare: 0.3,
      render: () => node,
      onClose: close,
    });
    following = true;
    paint();
    everySecond(tick, true);
    if (helperOf(now)?.done) return;
    const answer = await window.zpAgent.chatAgentSteps({ chatId, messageId }).catch(() => null);
    const log = answer?.ok && answer.log;
    if (!log || shown?.messageId !== messageId || log.total < shown.log.total) return;
    shown.log = { ...log, note: plain(log.note) || shown.log.note };
    paint();
  }

  function close(): void {
    everySecond(tick, false);
    shown = undefined;
    markWatched("");
  }

  function paint(): void {
    if (!shown) return;
    const helper = helperOf(shown);
    gone.hidden = helper !== undefined;
    for (const part of [thread, foot, pills]) part.hidden = !helper;
    if (!helper) return;
    const { chatId, sent } = shown;
    const log = logOf(shown, helper);
    const entries = helperHistory({ askedTo: helper.askedTo ?? "", log, sent });
    const lastRun = entries.findLast(({ kind }) => kind === "steps");
    rows = new KeptRows(rows);
    const drawn = entries.map((entry) =>
      entryRow(entry, {
        rows,
        helper,
        log,
        cwd: findChat(chatId)?.cwd ?? "",
        isLive: entry === lastRun && isHelperRunning(helper),
        act: actOn,
      }),
    );
    placeRows(thread, drawn);
    setText(name, helper.name || "agent");
    thread.ariaLabel = `Conversation with ${helper.name || "this helper"}`;
    paintPills(chatId, helper);
    paintFigures();
    keepAtEnd();
  }

  function paintFigures(): void {
    const helper = shown && helperOf(shown);
    if (!helper) return;
    const { total } = logOf(shown!, helper);
    const clock = `Running ${formatDuration(helper.at && Date.now() - helper.at)}`;
    const steps = total > 0 ? `  ·  ${total} ${total === 1 ? "step" : "steps"}` : "";
    const words = isHelperRunning(helper) ? clock + steps : helperStateText(helper);
    fillOnce(figures, `${helper.id} ${helper.done}`, () => [helperMark(helper), h("span")]);
    setText(figures.lastChild, words);
  }

  function paintPills(chatId: string, helper: HelperMessage): void {
    const peers = helperPeers(loaded.chatById.get(chatId)?.messages ?? [], helper.id);
    pills.hidden = peers.length < 2;
    const buttons = peers.map((peer) => {
      const label = peer.name || "agent";
      return rows.keep(`pill:${peer.id}`, [label, peer.done, peer === helper], () =>
        h(
          "button",
          {
            type: "button",
            class: "agent-helper-pill",
            "aria-pressed": String(peer.id === helper.id),
            "data-tip": label,
            "data-done": isHelperRunning(peer) ? null : "",
            click: () => open(chatId, peer.id),
          },
          label,
        ),
      );
    });
    placeRows(pills, pills.hidden ? [] : buttons);
  }

  function buildFoot(now: Shown): void {
    const { chatId, messageId } = now;
    const choice = loaded.chatById.get(chatId)?.coderChoiceId || "claude";
    const { relays, reason } = helperSupport(choice.split(":")[0]!);
    const address = addressFor(now);
    if (!relays) {
      foot.replaceChildren(cannotLine(chatId, reason));
      return;
    }
    now.box = messageBox(address, (messages) => {
      if (shown?.messageId !== messageId) return;
      shown.sent = messages;
      paint();
    });
    foot.replaceChildren(now.box.form);
  }

  async function actOn(note: MailboxMessage, action: "retry" | "dismiss", confirm: boolean): Promise<void> {
    const now = shown;
    if (!now) return;
    const payload = { ...addressFor(now), id: note.id, action, confirm };
    const answer = await window.zpAgent.helperAction(payload).catch(() => null);
    if (!answer?.ok) throw new Error(answer?.error || "The message could not be updated.");
    now.sent = answer.messages;
    paint();
  }

  return {
    open,
    paint,
    onStep({
      messageId,
      text,
      tool,
      detail = "",
      at,
      stepsTotal = 0,
    }: Extract<ChatEvent, { kind: "agent-delta" }>) {
      if (messageId !== shown?.messageId) return;
      const { steps, total, note } = shown.log;
      shown.log = tool
        ? {
            steps: [...steps.slice(1 - STEPS_KEPT), { tool, detail, at }],
            total: Math.max(total + 1, stepsTotal),
            note,
          }
        : { steps, total, note: plain(text) || note };
      paint();
    },
    onRow(row: HelperMessage) {
      if (row.id === shown?.messageId) shown.row = row;
      paint();
    },
    onMailbox: (messageId: string) => void (messageId === shown?.messageId && shown.box?.refresh()),
    async forget(chatIds: string[]) {
      if (shown && chatIds.includes(shown.chatId)) (await previewColumn()).closeTab(TAB_ID);
    },
  };
}

/** Undefined when its exchange was deleted. */
function helperOf(shown: Shown): HelperMessage | undefined {
  const { chatId, messageId, row: lastSeen } = shown;
  const body = loaded.chatById.get(chatId);
  const row = body?.messages.find(({ id }) => id === messageId);
  if (row?.kind === "agent") shown.row = row;
  else if (body && !(body.historyBefore && lastSeen && lastSeen.at < (body.messages[0]?.at ?? 0)))
    shown.row = undefined;
  return shown.row;
}

/** A helper's steps. Once it has ended, its row holds them. */
function logOf({ log }: Shown, { done, steps, stepsTotal }: HelperMessage): HelperLog {
  return done && steps ? { steps, total: stepsTotal ?? steps.length, note: "" } : log;
}

function addressFor({ chatId, messageId }: Shown): MessageAddress {
  return { repoPath: addressOf(chatId)?.repoPath ?? "", chatId, messageId };
}

function markWatched(messageId: string): void {
  for (const id of [helperNotes.watchedId, messageId])
    document.getElementById(`agentRow-${id}`)?.classList.toggle("is-watched", id === messageId);
  helperNotes.watchedId = messageId;
}

function cannotLine(chatId: string, reason: string): HTMLElement {
  const goThere = async () => {
    if (state.activeChatId !== chatId) await openChat(chatId);
    focusComposer();
  };
  return h(
    "div",
    { class: "agent-helper-cannot" },
    iconElement("info", 14),
    h("p", {}, h("b", {}, reason.replace(/\.$/, "")), " Write in the main chat instead."),
    h("button", { type: "button", class: "t-btn t-btn--sm t-btn--plain", click: goThere }, "Go to main chat"),
  );
}

function plain(text: string): string {
  return sanitizeText(text).trim();
}
