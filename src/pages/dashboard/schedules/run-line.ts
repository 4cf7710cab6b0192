/** What a chat shows at once of its schedules. The card's own code is read when a chat first has one. */
import type { ScheduleMessage, UserMessage } from "../../../common/contract/records/chat-message.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { clockTime } from "../../shared/formats.ts";
import { ownState } from "../agents/index.ts";
import { DOT, dayWord } from "./words.ts";

const TICK_MS = 60_000;

const days = ownState(() => ({ timer: 0 }));

export function scheduleCard({ scheduleId }: Pick<ScheduleMessage, "scheduleId">): HTMLElement {
  const card = h("div", { class: "schedule-card", role: "group", "aria-label": "Schedule" });
  void import("./card.ts").then(({ fillScheduleCard }) => fillScheduleCard(card, scheduleId));
  return card;
}

/** The line over the instruction of a scheduled run: which schedule sent it, and when. */
export function runLine({ scheduleId, scheduleName, at }: UserMessage): HTMLElement {
  days.timer ||= window.setInterval(followDays, TICK_MS);
  return h(
    "div",
    { class: "agent-msg-remark agent-run-line" },
    iconElement("clock", 12),
    h("span", {}, h("strong", {}, "Scheduled run"), ` of ${scheduleName || "a schedule"}`),
    at > 0 && h("span", { "data-at": at }, timeText(at)),
    Boolean(scheduleId) &&
      h(
        "button",
        {
          type: "button",
          class: "t-btn t-btn--plain t-btn--sm",
          "data-analytics-id": "schedule_runbar_view",
          click: () => void import("./schedules.ts").then(({ openSchedule }) => openSchedule(scheduleId!)),
        },
        "View schedule",
      ),
  );
}

const timeText = (at: number) => `${DOT}${dayWord(at)}, ${clockTime(at)}`;

/** Writes the days anew. A chat may stay on screen for days, and yesterday's run must not say "Today". */
function followDays(): void {
  for (const time of document.querySelectorAll<HTMLElement>(".agent-run-line [data-at]"))
    setText(time, timeText(Number(time.dataset.at)));
}
