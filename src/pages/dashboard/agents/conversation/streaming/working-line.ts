import { h, setText } from "../../../../design/elements.ts";
import { everySecond } from "../../../../design/motion.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { viewIsShown } from "../../model/frame.ts";
import { runningHelpers } from "../../model/live/running-helpers.ts";
import { helpersOut, tasksTab } from "../../model/live/tasks-tab.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { visibleChatIds } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { refreshChatProcesses } from "../../model/sending/process-poll.ts";
import { checkWorkingLines } from "../../model/sending/running-check.ts";
import { announce } from "../../model/view-events.ts";
import type { ViewPart } from "../../model/view-part.ts";
import { workOf } from "../../model/work/chat-work.ts";
import type { LiveTurn } from "../../model/work/live-turn.ts";
import { anyAnswering, isAnswering, isJobWaiting } from "../../model/work/send-state.ts";
import type { KeptRows } from "../../turns/kept-rows.ts";
import { paintPlanClocks } from "../../turns/plans/plan-clocks.ts";
import { paintHelperRow } from "../../turns/rows/helper-row.ts";
import { hasIdleLine, IDLE_LINES, jobWait, paintWait, withJobSummaries } from "./job-line.ts";
import { knownWork } from "./known-work.ts";
import { workingWords } from "./working-words.ts";

const RUNNING_CHECK_TICKS = 30;

const ticker = ownState(() => ({ ticks: 0 }));

/** The ticker follows the composer, because that is drawn whenever a chat begins or ends answering. */
export const workingTicker: ViewPart = {
  hears: { "job-wait": refreshChatProcesses, "job-running": refreshChatProcesses },
  shown: syncWorkingTicker,
  follows: ["composer"],
  draw: syncWorkingTicker,
};

export function workingLine(id = "agentWorkingLine"): HTMLElement {
  return h(
    "div",
    { id, class: "agent-working" },
    h("span", { class: "agent-working-spark", "aria-hidden": "true" }),
    h("span", { class: "agent-working-label" }),
    h("button", { type: "button", class: "agent-working-agents t-badge" }),
    h("span", { class: "agent-working-meta" }),
  );
}

/** What stands under a chat whose turn is over while work of it goes on. */
export function idleLines(chatId: string, rows: KeptRows): HTMLElement[] {
  return Object.entries(IDLE_LINES).flatMap(([id, wordsOf]) => {
    const words = wordsOf(chatId);
    if (!words) return [];
    const line = rows.keep(id, [chatId], () => workingLine(id));
    paintWait(line, words);
    return line;
  });
}

export function paintIdleLines(chatId: string, rows: KeptRows): void {
  for (const [id, wordsOf] of Object.entries(IDLE_LINES)) {
    const line = rows.get(id);
    if (line) paintWait(line, wordsOf(chatId));
  }
}

export function paintWorking(line: HTMLElement, live: LiveTurn): void {
  const { chatId } = live;
  const spent = withJobSummaries(chatId, { input: live.inputTokens, output: live.outputTokens });
  const now = Date.now();
  const { label, figures, quiet } = workingWords(live, spent, now, knownWork(live, now));
  const wait = isJobWaiting(chatId) ? jobWait(chatId, spent) : undefined;
  paintWait(line, wait);
  if (!wait) {
    setText(line.querySelector(".agent-working-label"), label);
    setText(line.querySelector(".agent-working-meta"), figures);
  }
  paintHelperCount(line.querySelector(".agent-working-agents")!, chatId);
  for (const helper of runningHelpers(chatId)) paintHelperRow(helper);

  // A wait on a job is quiet by nature.
  if (!quiet || live.saidQuiet || isJobWaiting(chatId)) return;
  live.saidQuiet = true;
  flashNote("No activity for 30 minutes. Still running; press Stop if you want it to stop.");
}

function paintHelperCount(chip: HTMLButtonElement, chatId: string): void {
  const count = helpersOut(chatId);
  const isOpen = tasksTab.isOnScreen();
  setText(chip, count > 0 ? countLabel(count, "agent") : "");
  chip.ariaExpanded = String(isOpen);
  chip.dataset.tip = isOpen ? "Hide Tasks" : "Show the agents in Tasks (←)";
  chip.onclick = () => announce({ kind: "tasks-toggled", chatId });
}

/** One ticker moves the clocks of all panes on, for as long as any chat answers or one on screen waits. */
function syncWorkingTicker(): void {
  everySecond(tick, anyAnswering() || (viewIsShown() && visibleChatIds().some(waits)));
}

/** Whether a job, background work or a review of the chat goes on without its agent. */
function waits(chatId: string): boolean {
  return hasIdleLine(chatId) || workOf(chatId).review !== undefined;
}

export function tick(): void {
  moveClocks();
  syncWorkingTicker();
  if (++ticker.ticks % RUNNING_CHECK_TICKS === 0) void checkWorkingLines();
}

/** Also while the page rests: a clock that stood still would look stuck, and one text a second costs next to nothing. */
function moveClocks(): void {
  for (const chatId of visibleChatIds()) if (isAnswering(chatId) || waits(chatId)) redraw.workingLine(chatId);
  paintPlanClocks();
}
