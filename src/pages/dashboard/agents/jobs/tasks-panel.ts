/** The Tasks tab of the preview column: what runs in the place on screen, one card for each chat. */
import "./tasks-panel.css";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { h } from "../../../design/elements.ts";
import { changedLate } from "../../../design/late-change.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { tasksTab } from "../model/live/tasks-tab.ts";
import { ownState } from "../model/own-state.ts";
import { previewColumn } from "../model/preview/column.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import { PanelDrawing } from "./panel-drawing.ts";
import { actOn, clearEnded, refreshTasks, TASKS, taskList, tasksOfPlace } from "./task-list.ts";
import { itemRow, logs } from "./task-rows.ts";
import {
  type ChatCard,
  countsOf,
  groupByChat,
  hasFailed,
  plural,
  runningLabel,
  type Section,
  type TaskItem,
} from "./task-rules.ts";
import { durationLabel } from "./task-words.ts";

const TAB_ID = "background-tasks";
const ENDED_ROWS_SHOWN = 3;

const panel = ownState(() => ({
  drawing: undefined as PanelDrawing | undefined,
  /** The tasks that the list shows as running. */
  running: "",
  /** The cards that show all their ended rows. */
  unfolded: new Set<string>(),
}));

export async function toggleTab(): Promise<void> {
  const column = await previewColumn();
  tasksTab.isOnScreen = () => column.isShowing(TAB_ID);
  if (tasksTab.isOnScreen()) return column.closeTab(TAB_ID);
  column.openCustom({
    id: TAB_ID,
    label: "Tasks",
    icon: "tasks",
    hideToolbar: true,
    render: paintPanel,
    onClose: () => logs.byTask.clear(),
  });
  await refreshTasks();
}

/** Draws the list, and returns its node. The Tasks tabs of all places share it. */
export function paintPanel(): HTMLElement {
  const draw = new PanelDrawing(panel.drawing);
  const { here, elsewhere } = tasksOfPlace();
  panel.drawing = draw;
  const running = here.flatMap((item) => (item.running ? item.id : [])).join();
  const hasMoved = panel.running !== "" && panel.running !== running;
  panel.running = running;
  const list = draw.box(
    "",
    "agent-tasks",
    heading(
      draw,
      here.filter((item) => item.running),
    ),
    taskList.error && draw.text("", "agent-tasks-error", taskList.error),
    !taskList.loaded && draw.text("reading", "agent-tasks-note", "Reading background tasks"),
    taskList.loaded && here.length === 0 && draw.rows.keep("empty", [], emptyBlock),
    ...(here.length > 0 ? groupByChat(here, state.activeChatId) : []).map((section) =>
      sectionNode(draw, section),
    ),
    elsewhere > 0 &&
      draw.text(
        "elsewhere",
        "agent-tasks-note",
        `${plural(elsewhere, "more task")} running in other projects and worktrees.`,
      ),
  );
  // Where a task has ended, another one's Stop stands now.
  if (hasMoved) changedLate(list);
  return list;
}

function heading(draw: PanelDrawing, running: TaskItem[]): HTMLElement {
  const chats = new Set(running.map(({ chatId }) => chatId));
  const where = chats.has("") ? "" : ` in ${plural(chats.size, "chat")}`;
  const servers = running.filter(({ kind }) => kind === "background");
  return draw.box(
    "",
    "agent-tasks-head",
    draw.rows.keep("title", [], () => h("h2", {}, "Tasks")),
    draw.text(
      "",
      "agent-tasks-count",
      running.length > 0 ? `${runningLabel(running)}${where}` : "None running",
    ),
    servers.length > 1 &&
      draw.button("all", { text: "Stop all", name: "tasks_stop_all", run: () => actOn(servers, "stop") }),
  );
}

function emptyBlock(): HTMLElement {
  return h(
    "div",
    { class: "t-empty" },
    h("p", { class: "t-empty__title" }, "Nothing is running"),
    h("p", { class: "t-empty__text" }, "Jobs, dev servers and subagents appear here while they run."),
  );
}

function sectionNode(draw: PanelDrawing, { id, label, cards }: Section): HTMLElement {
  return draw.box(
    id,
    "agent-tasks-section",
    draw.box(
      id,
      "agent-tasks-label",
      draw.text(id, "agent-tasks-label-text", label),
      id === "ended" &&
        draw.button("clear", { text: "Clear", name: "tasks_clear_ended", look: "link", run: clearEnded }),
    ),
    cards.length === 0 && draw.text(id, "agent-tasks-note", "Nothing running from this chat."),
    ...cards.map((card) => cardNode(draw, card, id === "chat")),
  );
}

function cardNode(draw: PanelDrawing, card: ChatCard, isOnScreen: boolean): HTMLElement {
  const { key, chatId, running, ended } = card;
  const chat = findChat(chatId);
  const title = (chat && shownName(chat)) || card.chatTitle || "Untitled chat";
  const isReachable = chat !== null && !isOnScreen;
  const run = () => openChat(chatId);
  const works = running.length > 0;
  const failed = ended.filter(hasFailed).length;
  const usuallyShown = works ? 0 : ENDED_ROWS_SHOWN;
  const shown = panel.unfolded.has(key) ? ended : ended.slice(0, usuallyShown);

  return draw.box(
    key,
    "agent-tasks-card",
    chatId !== "" &&
      draw.box(
        key,
        "agent-tasks-chat",
        isReachable
          ? draw.button(`${key} name`, { text: title, name: "tasks_open_chat_name", look: "link", run })
          : draw.text(key, "agent-tasks-title", title),
        isReachable &&
          draw.button(`${key} open`, {
            text: "Open chat",
            name: "tasks_open_chat",
            spoken: `Open the chat ${title}`,
            run,
          }),
      ),
    draw.box(
      key,
      "agent-tasks-summary",
      draw.text(
        `${key} count`,
        "",
        works ? `${countsOf(running).join(" and ")} running` : `${ended.length} ended`,
      ),
      !works && failed > 0 && draw.text(key, "agent-tasks-failed", `${failed} failed`),
      card.projectName && draw.text(`${key} project`, "", card.projectName),
    ),
    ...[...running, ...shown].map((item) => itemRow(draw, item)),
    ended.length > usuallyShown && foldLine(draw, card, ended.length - shown.length),
  );
}

function foldLine(draw: PanelDrawing, { key, running, ended }: ChatCard, hidden: number): HTMLElement {
  const works = running.length > 0;
  const failed = ended.filter(hasFailed).length;
  const { endedAt } = ended[0]!;
  const facts = [
    `${ended.length} ended`,
    failed && `${failed} failed`,
    endedAt && `last ${durationLabel(draw.now - endedAt)} ago`,
  ];
  function run(): void {
    if (!panel.unfolded.delete(key)) panel.unfolded.add(key);
    redraw.topic(TASKS);
  }
  const toggle =
    hidden > 0
      ? { text: "Show", name: "tasks_show_ended" }
      : { text: works ? "Hide ended" : "Show fewer", name: "tasks_hide_ended" };
  return draw.box(
    key,
    "agent-tasks-fold",
    hidden > 0 &&
      draw.text(`${key} hidden`, "", works ? facts.filter(Boolean).join(", ") : `${hidden} more ended`),
    draw.button(`${key} fold`, { ...toggle, look: "link", expanded: hidden === 0, run }),
  );
}
