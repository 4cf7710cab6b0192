/** The page's copy of what runs beside the chats. The main process owns every record. */
import type { Done } from "../../../../common/contract/answers.ts";
import { slowerAtRest } from "../../../design/resting-motion.ts";
import { placeKeyOfTask, placeOnScreen } from "../model/chats/place-on-screen.ts";
import { viewIsShown } from "../model/frame.ts";
import { tasksTab } from "../model/live/tasks-tab.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { redraw } from "../model/redraw.ts";
import { anyAnswering } from "../model/work/send-state.ts";
import type { TaskItem } from "./task-rules.ts";

export const TASKS = Symbol("tasks");
const POLL_MS = 3000;
const RESTING_TICKS = 5;
/** How long after an action the list is read again. By then, a task that was stopped has usually ended. */
const FOLLOW_UP_MS = 1200;
const UNREADABLE = "Tamsel could not read the background tasks.";

export const taskList = ownState(() => ({
  items: [] as TaskItem[],
  loaded: false,
  error: "",
  /** The action under way on a row, by its id. */
  pending: new Map<string, "stop" | "again">(),
  timer: 0,
}));

export async function refreshTasks(): Promise<void> {
  const answer = await window.zpAgent.backgroundTasks().catch(() => null);
  taskList.loaded = true;
  taskList.error = answer?.ok ? "" : answer?.error || UNREADABLE;
  if (answer?.ok) {
    taskList.items = [...answer.agents, ...answer.tasks];
    const helpers = answer.agents.filter(({ running, shell }) => running && !shell);
    const byChat = Map.groupBy(helpers, ({ chatId }) => chatId);
    tasksTab.helpersByChat = new Map([...byChat].map(([chatId, { length }]) => [chatId, length]));
  }
  for (const [id, action] of taskList.pending) {
    const item = taskList.items.find((item) => item.id === id);
    if (!item || item.running === (action === "again")) taskList.pending.delete(id);
  }
  redraw.topic(TASKS);
}

const refreshForButton = slowerAtRest(RESTING_TICKS, refreshTasks);
const pollTasks = () => (tasksTab.isOnScreen() ? refreshTasks() : refreshForButton());

/** Whatever starts a task is heard of, so with none running and no list on screen there is nothing to ask for. */
export function syncTaskPoll(): void {
  const mayChange = anyAnswering() || taskList.items.some((item) => item.running) || tasksTab.isOnScreen();
  if (mayChange && viewIsShown()) taskList.timer ||= window.setInterval(pollTasks, POLL_MS);
  else {
    clearInterval(taskList.timer);
    taskList.timer = 0;
  }
}

/** The tasks of the place on screen, and how many run elsewhere. */
export function tasksOfPlace(): { here: TaskItem[]; elsewhere: number } {
  const key = taskList.items.length > 0 && placeOnScreen()?.key;
  const here = taskList.items.filter((item) => !key || placeKeyOfTask(item) === key);
  return { here, elsewhere: taskList.items.filter((item) => item.running && !here.includes(item)).length };
}

export async function actOn(rows: TaskItem[], action: "stop" | "again"): Promise<void> {
  const { zpAgent } = window;
  for (const { id } of rows) taskList.pending.set(id, action);
  redraw.topic(TASKS);
  const requests = rows.map(async ({ id, kind }) => {
    const stop = kind === "agent" ? zpAgent.stopBackgroundAgent : zpAgent.stopBackgroundTask;
    const error = await failureOf(action === "stop" ? stop(id) : zpAgent.restartBackgroundTask(id));
    // A task that is started again may have ended before the next read.
    if (error || action === "again") taskList.pending.delete(id);
    return error;
  });
  await afterAction((await Promise.all(requests)).find(Boolean));
}

export async function clearEnded(): Promise<void> {
  const ids = tasksOfPlace().here.flatMap(({ id, running }) => (running ? [] : id));
  await afterAction(await failureOf(window.zpAgent.clearEndedBackgroundTasks(ids)));
}

async function failureOf(request: Promise<Done>): Promise<string> {
  const answer = await request.catch(() => null);
  return answer?.ok ? "" : answer?.error || "That did not work.";
}

function afterAction(error: string | undefined): Promise<void> {
  if (error) flashNote(error, "error");
  setTimeout(refreshTasks, FOLLOW_UP_MS);
  return refreshTasks();
}
