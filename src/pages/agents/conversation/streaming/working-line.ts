/*
 * Builds the line that shows a chat is answering and keeps its words, figures and agent count
 * current. `workingLine` makes the empty elements, and `paintWorking` fills them from the live
 * turn. While `running.answering` has entries, one shared interval asks `redraw` for the lines of
 * visible answering chats; drawing the composer starts or stops it.
 */
import type { HelperMessage } from "../../../../contract/records/chat-message.ts";
import { h, setText } from "../../../../design/elements.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import type { LiveTurn } from "../../model/live/live-turn.ts";
import { running } from "../../model/live/running.ts";
import { checkWorkingLines } from "../../model/live/running-check.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { visibleChatIds } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import type { ViewPart } from "../../model/view-part.ts";
import { isHelperRunning, paintHelperRow } from "../../turns/rows/helper-row.ts";
import { paintPlanClocks } from "../../turns/rows/plan-clocks.ts";
import { workingWords } from "./working-words.ts";

const TICK_MS = 1000;
/**
 * Counted in ticks: 30 ticks of 1000 ms make one check about every 30 seconds.
 */
const RUNNING_CHECK_TICKS = 30;

export const ticker = ownState(() => ({ timer: 0 }));

/** The ticker follows the composer, because that is drawn whenever a chat begins or ends answering. */
export const workingTicker: ViewPart = {
  follows: ["composer"],
  draw: syncWorkingTicker,
};

export function workingLine(): HTMLElement {
  return h(
    "div",
    { id: "agentWorkingLine", class: "agent-working" },
    h("span", { class: "agent-working-spark", "aria-hidden": "true" }),
    h("span", { class: "agent-working-label" }),
    h("span", { class: "agent-working-agents t-badge" }),
    h("span", { class: "agent-working-meta" }),
  );
}

/**
 * Finds its spans by the class names that `workingLine` gives them, so the two must change
 * together.
 */
export function paintWorking(line: HTMLElement, live: LiveTurn): void {
  const { label, figures, quiet } = workingWords(live, Date.now());
  const helpers = runningAgents(live.chatId);
  const count = helpers.length === 1 ? "1 agent" : `${helpers.length} agents`;
  setText(line.querySelector(".agent-working-label"), label);
  // With no helper running the badge is emptied, so it never reads "0 agents".
  setText(line.querySelector(".agent-working-agents"), helpers.length ? count : "");
  setText(line.querySelector(".agent-working-meta"), figures);
  for (const helper of helpers) paintHelperRow(helper);

  // A wait on a job is quiet by nature.
  if (!quiet || live.saidQuiet || running.jobWaiting.has(live.chatId)) return;
  // Set once per live turn, or each later tick would flash the note again. A job wait returns
  // before this, so the note can still come afterwards.
  live.saidQuiet = true;
  flashNote("No activity for 30 minutes. Still running; press Stop if you want it to stop.");
}

/** One ticker moves the clocks of all panes on, for as long as any chat answers. */
function syncWorkingTicker(): void {
  if (running.answering.size) startWorkingTicker();
  else stopWorkingTicker();
}

function startWorkingTicker(): void {
  let ticks = 0;
  // `||=` creates an interval only while `timer` is 0, so repeated composer draws neither add a
  // second one nor restart the count.
  ticker.timer ||= window.setInterval(() => {
    for (const chatId of visibleChatIds()) if (running.answering.has(chatId)) redraw.workingLine(chatId);
    paintPlanClocks();
    if (++ticks % RUNNING_CHECK_TICKS === 0) void checkWorkingLines();
  }, TICK_MS);
}

function stopWorkingTicker(): void {
  clearInterval(ticker.timer);
  // Back to 0, or the next start would take the cleared interval for a running one.
  ticker.timer = 0;
}

/**
 * A chat that isn't loaded yields an empty list.
 */
function runningAgents(chatId: string): HelperMessage[] {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  return messages.filter((message) => message.kind === "agent").filter(isHelperRunning);
}
