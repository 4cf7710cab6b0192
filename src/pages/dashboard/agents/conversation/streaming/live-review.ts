/** A review while it runs, under the turn that it reads. */
import type { LiveReview } from "../../../../../common/contract/records/chat-event.ts";
import type { Turn } from "../../../../../common/rules/chats/turns.ts";
import { latestLine } from "../../../../../common/rules/review/review-log.ts";
import { h, setText } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { workOf } from "../../model/work/chat-work.ts";
import { announceToggle, folds } from "../../turns/folds.ts";
import type { KeptRows } from "../../turns/kept-rows.ts";
import { workingBox } from "../../turns/review/working-box.ts";

const ROW = "review-live";

const painters = new WeakMap<HTMLElement, (review: LiveReview) => void>();

export function liveReviewRows(chatId: string, { meta }: Turn, rows: KeptRows): HTMLElement[] {
  const review = workOf(chatId).review;
  if (!review || !meta || review.anchorId !== meta.id) return [];
  const row = rows.keep(ROW, [chatId, review.startedAt], () => liveReviewRow(chatId));
  painters.get(row)!(review);
  return [row];
}

/** Moves the clock, and shows what has come since. */
export function paintLiveReview(chatId: string, rows: KeptRows | undefined): void {
  const review = workOf(chatId).review;
  const row = rows?.get(ROW);
  if (review && row) painters.get(row)!(review);
}

function liveReviewRow(chatId: string): HTMLElement {
  const key = `${chatId}:${ROW}`;
  const label = h("span", { class: "t-shimmer" });
  const latest = h("span");
  const cue = h("span", { class: "agent-review-cue" });
  const clock = h("span", { class: "agent-review-clock" });
  const toggle = h(
    "button",
    { type: "button", class: "agent-review-toggle", click: flip },
    h("i", { class: "t-dot t-dot--live" }),
    h("span", { class: "agent-review-lines" }, label, latest),
    iconElement("chevron-right", 12),
    cue,
    clock,
  );
  const stop = iconButton("stop", "Stop the review");
  onPress(stop, () => window.zpAgent.reviewStop({ chatId }));
  const box = workingBox();
  const body = h(
    "div",
    {},
    box.element,
    h(
      "p",
      { class: "agent-review-note" },
      "The agent does not see this review until you choose what to send it.",
    ),
  );
  const row = h(
    "div",
    { class: "agent-review is-live", role: "group", "aria-label": "Review" },
    h("div", { class: "agent-review-head" }, toggle, stop),
    body,
  );
  painters.set(row, paint);
  return row;

  function flip(): void {
    const open = toggle.ariaExpanded !== "true";
    folds.open.set(key, open);
    if (open) box.follow();
    const review = workOf(chatId).review;
    if (review) paint(review);
    announceToggle(row);
  }

  function paint(review: LiveReview): void {
    const open = folds.open.get(key) ?? false;
    toggle.ariaExpanded = String(open);
    toggle.dataset.tip = `${open ? "Hide" : "Watch"} what the reviewer is doing`;
    body.hidden = !open;
    setText(label, `${review.reviewer} is reviewing this answer`);
    setText(latest, latestLine(review.entries) || readingLine(review));
    setText(cue, open ? "Hide" : "Watch");
    setText(clock, clockReading(Date.now() - review.startedAt));
    if (open) box.paint(review, true);
  }
}

function readingLine({ files, moreFiles }: LiveReview): string {
  if (files.length === 0) return "Reading the change…";
  const more = files.length - 1 + moreFiles;
  return `Reading ${files[0]}${more > 0 ? ` and ${more} more` : ""}`;
}

/** "0:42", "12:05", "1:20:21" */
function clockReading(ms: number): string {
  const total = Math.max(0, Math.round(ms / 1000));
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  const two = (figure: number) => String(figure).padStart(2, "0");
  return hours > 0 ? `${hours}:${two(minutes)}:${two(seconds)}` : `${minutes}:${two(seconds)}`;
}
