/** What a chat shows at once of its schedules. The card's own code is read when a chat first has one. */
import type { ScheduleMessage, UserMessage } from "../../contract/records/chat-message.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { clock, DOT, dayWord } from "./words.ts";

export function scheduleCard({ scheduleId }: Pick<ScheduleMessage, "scheduleId">): HTMLElement {
  const card = h("div", { class: "schedule-card", role: "group", "aria-label": "Schedule" });
  void import("./card.ts").then(({ fillScheduleCard }) => fillScheduleCard(card, scheduleId));
  return card;
}

/** Over the instruction of a scheduled run: which schedule sent it, and when. */
export function runLine({ scheduleId, scheduleName, at }: UserMessage): HTMLElement {
  return h(
    "div",
    { class: "agent-msg-remark agent-run-line" },
    iconElement("clock", 12),
    h("span", {}, h("strong", {}, "Scheduled run"), ` of ${scheduleName || "a schedule"}`),
    at > 0 && h("span", {}, `${DOT}${dayWord(at)}, ${clock(at)}`),
    Boolean(scheduleId) &&
      h(
        "button",
        {
          ...{ type: "button", class: "t-btn t-btn--plain t-btn--sm" },
          "data-analytics-id": "schedule_runbar_view",
          click: () => void import("./schedules.ts").then(({ openSchedule }) => openSchedule(scheduleId!)),
        },
        "View schedule",
      ),
  );
}
