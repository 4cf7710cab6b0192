/** What a reviewer read, thought, wrote and ran. It scrolls by itself, so that a long review never pushes the chat away. */
import type {
  ReviewLog,
  ReviewMessage,
  ReviewScope,
  ReviewWork,
} from "../../../../../common/contract/records/chat-message.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { type ReviewBlock, readable } from "../../../../../common/rules/review/review-log.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { fold } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";

const CHIPS_SHOWN = 6;
/** Nearer to its end than this, the box goes on following the newest line. */
const AT_END_PX = 16;

export interface WorkingBox {
  element: HTMLElement;
  paint(work: ReviewLog & ReviewScope, live: boolean): void;
  /** Shows the newest line from the next painting on. */
  follow(): void;
}

export function workingBox(): WorkingBox {
  let following = true;
  let isLive = false;
  let painting = false;
  let drawn = "";

  const chips = h("div", { class: "agent-review-files" });
  const scroller = h("div", {
    class: "agent-review-scroll",
    role: "log",
    "aria-label": "What the reviewer did",
    tabindex: 0,
    scroll: noticeScroll,
  });
  const jump = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm agent-review-jump", hidden: true, click: jumpToLatest },
    "Jump to latest",
  );

  function toEnd(): void {
    scroller.scrollTop = scroller.scrollHeight;
  }

  function noticeScroll(): void {
    // The box's own moves are not the reader's.
    if (painting) return;
    following = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < AT_END_PX;
    jump.hidden = !isLive || following;
  }

  function jumpToLatest(): void {
    following = true;
    jump.hidden = true;
    toEnd();
    scroller.focus({ preventScroll: true });
  }

  function paint(work: ReviewLog & ReviewScope, live: boolean): void {
    isLive = live;
    const size = work.entries.reduce(
      (sum, entry) => sum + (entry.k === "tool" ? entry.detail : entry.t).length,
      0,
    );
    const signature = [work.entries.length, size, work.dropped, live].join(":");
    if (signature === drawn || holdsSelection(scroller)) return;
    drawn = signature;

    const place = scroller.scrollTop;
    painting = true;
    chips.replaceChildren(...fileChips(work, live));
    scroller.replaceChildren(...workingRows(work, live));
    if (live && following) toEnd();
    else scroller.scrollTop = place;
    jump.hidden = !live || following;
    // The scroll event of these moves comes with the next frame.
    requestAnimationFrame(() => {
      painting = false;
    });
  }

  return {
    element: h("div", { class: "agent-review-working" }, chips, scroller, jump),
    paint,
    follow() {
      following = true;
      drawn = "";
    },
  };
}

export function hasReviewWork({ work }: ReviewMessage): boolean {
  return Array.isArray(work?.entries) && work.entries.length > 0;
}

/** A saved review's working, with its figures in the title. */
export function reviewWorkFold(message: ReviewMessage, chatId: string, title: string): HTMLElement {
  const work = message.work!;
  return fold({
    key: `${chatId}:review-work:${message.id}`,
    className: "agent-turn-work",
    summary: [[title, reviewWorkFacts(work)].filter(Boolean).join(" · ")],
    body() {
      const box = workingBox();
      box.paint(work, false);
      return box.element;
    },
  });
}

/** "1m 12s · 2 tools · 3 files read, including web" */
function reviewWorkFacts({ ms, tools, files, moreFiles, outside }: ReviewWork): string {
  const count = files.length + moreFiles;
  const others = outside.filter(Boolean);
  const names = [others.slice(0, -1).join(", "), others.at(-1)].filter(Boolean).join(" and ");
  return [
    ms > 0 && formatDuration(ms).replace(/^(\d+m) 0s$/, "$1"),
    tools > 0 && countLabel(tools, "tool"),
    count > 0 && `${countLabel(count, "file")} read${names && `, including ${names}`}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** A copy that the reader is about to make must not be cut short by the next second. */
function holdsSelection(scroller: HTMLElement): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && scroller.contains(selection.anchorNode);
}

function fileChips({ files, moreFiles }: ReviewScope, live: boolean): (Node | string)[] {
  if (files.length === 0) return [];
  const more = Math.max(0, files.length - CHIPS_SHOWN) + moreFiles;
  return [
    live ? "Reading" : "Read",
    ...files.slice(0, CHIPS_SHOWN).map((file) => h("code", { "data-tip": file }, file)),
    more > 0 ? `and ${more} more` : "",
  ];
}

function workingRows({ entries, dropped }: ReviewLog, live: boolean): HTMLElement[] {
  const blocks = readable(entries);
  const nothing = live
    ? "The reviewer has not said anything yet."
    : "The reviewer did not write anything down.";
  return [
    ...(dropped > 0 ? [note("The start of the review is not kept.")] : []),
    ...blocks.flatMap((block) => blockRows(block, live)),
    ...(blocks.length > 0 ? [] : [note(nothing)]),
  ];
}

function blockRows(block: ReviewBlock, live: boolean): HTMLElement[] {
  if (block.type === "prose") return [lightenText(h("p", {}, block.text))];
  if (block.type === "tool")
    return [
      h(
        "div",
        { class: "agent-review-step" },
        iconElement("terminal", 14),
        block.name,
        h("code", {}, block.detail),
      ),
    ];
  const lines = block.lines.map(({ label, text }) => h("p", {}, h("strong", {}, `${label}:`), ` ${text}`));
  if (live) return [...lines, note("Writing the verdict…")];
  return lines.length > 0 ? lines : [note("The verdict could not be read.")];
}

function note(text: string): HTMLElement {
  return h("p", { class: "agent-review-note" }, text);
}
