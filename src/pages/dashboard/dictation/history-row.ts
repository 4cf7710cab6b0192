/** One dictation of the History: a line, which opens to the words as they were heard and as they were written. */
import type { DictationRow } from "../../../common/contract/records/backend.ts";
import { copyButtonElement, copyConfirm, writeClipboard } from "../../design/copy-button.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { segmented } from "../../design/segmented.ts";
import { clockTime, countLabel } from "../../shared/formats.ts";
import { productEvent } from "../../shared/product-events.ts";
import { rowsOf, searchText } from "./page-parts.ts";

/** Rows from an older version may lack fields. */
export type HistoryEntry = Partial<DictationRow>;

export const readHistory = (answer: unknown): HistoryEntry[] =>
  rowsOf<HistoryEntry>(answer, {
    texts: [
      "created_at",
      "formatted",
      "raw",
      "llm_output",
      "fast_candidate",
      "formatter_route",
      "route_reason",
      "screen_context_status",
    ],
    numbers: ["words", "duration_sec", "format_ms"],
  });

type View = "formatted" | "raw" | "llm" | "fast";

const EMPTY = "(empty)";
const ROUTES: Record<string, string> = { fast: "Fast path", llm: "LLM", none: "nothing (skipped)" };

const SCREEN_CHIPS: Record<string, [label: string, tip: string]> = {
  used: ["Screen spelling used", "Screen context changed at least one spelling in this dictation."],
  read: ["Screen text read", "Screen text reading completed, but no spelling change was needed."],
  unavailable: [
    "Screen text unavailable",
    "Screen context was enabled, but no usable screen terms were ready.",
  ],
};

export function historyRow(entry: HistoryEntry): HTMLElement {
  const { formatted = "", raw = "", words = 0, duration_sec: seconds = 0 } = entry;
  const row = h(
    "details",
    { class: "t-fold dictation-entry", "data-search": searchText(formatted, raw), toggle: build },
    h(
      "summary",
      {},
      h("time", {}, timeOf(entry)),
      h("span", { class: "dictation-entry__text" }, formatted || raw || EMPTY),
      h("span", { class: "dictation-entry__facts" }, `${countLabel(words, "word")}, ${seconds.toFixed(1)} s`),
      iconElement("chevron-right", 12),
    ),
  );

  function build(): void {
    if (row.open && row.childElementCount === 1) row.append(openedRow(entry));
  }

  return row;
}

function openedRow(entry: HistoryEntry): HTMLElement {
  const { formatted = "", raw = "", llm_output: llm = "", fast_candidate: fast = "" } = entry;
  const texts: Record<View, string> = { formatted, raw, llm, fast };
  const formattedLabel = routeOf(entry) === "none" ? "Output" : "Formatted";
  const text = h("p", { class: "dictation-entry__words" }, formatted || EMPTY);
  const copy = copyButtonElement({ tip: "Copy text" });
  let shown: View = "formatted";

  const views = segmented(h("div", { class: "t-seg--sm", "aria-label": "Which text" }), {
    value: shown,
    options: [
      { value: "formatted", label: formattedLabel },
      { value: "raw", label: "Raw" },
      ...(llm ? [{ value: "llm" as const, label: "LLM output" }] : []),
      ...(fast ? [{ value: "fast" as const, label: "Fast candidate" }] : []),
    ],
    onChange(view) {
      shown = view;
      setText(text, texts[view] || EMPTY);
      text.classList.toggle("is-source", view !== "formatted");
    },
  });
  copy.addEventListener("click", async () => {
    if (!texts[shown] || !(await writeClipboard(texts[shown]))) return;
    void copyConfirm(copy);
    productEvent("dictation_history_action_completed", { operation: "copy", item_count: 1 });
  });

  const chip = SCREEN_CHIPS[(entry.screen_context_status ?? "").toLowerCase()];
  const isUsed = chip === SCREEN_CHIPS.used;
  return h(
    "div",
    { class: "dictation-entry__open" },
    h(
      "div",
      { class: "dictation-entry__bar" },
      views.el,
      h(
        "span",
        { class: "dictation-entry__route" },
        iconElement("sparkle", 14),
        [howWritten(entry), whenPasted(entry)].filter(Boolean).join(" "),
        chip &&
          h("span", { class: `t-badge${isUsed ? " t-badge--accent" : ""}`, "data-tip": chip[1] }, chip[0]),
      ),
    ),
    h("div", { class: "dictation-entry__box" }, text, copy),
  );
}

const routeOf = ({ formatter_route }: HistoryEntry) => (formatter_route ?? "").toLowerCase();

export function howWritten(entry: HistoryEntry): string {
  const route = routeOf(entry);
  if (route === "agy") return writtenByAgy(entry);
  if (!ROUTES[route]) return "The formatter route was not recorded by this older version.";
  const reason = (entry.route_reason || "unknown")
    .replaceAll(":", " · ")
    .replaceAll(",", " + ")
    .replaceAll("_", " ");
  const ms = Math.max(0, entry.format_ms ?? 0);
  const time = ms >= 1000 ? `${(ms / 1000).toFixed(2)}s` : `${Math.round(ms)}ms`;
  return `Formatted by ${ROUTES[route]}, ${reason}, ${time}.`;
}

/** No formatter changes what agy has heard. Only the user's own Dictionary and Expansions may. */
function writtenByAgy({ route_reason: reason = "", raw = "", formatted = "" }: HistoryEntry): string {
  const lists = [
    reason.includes("dictionary") && "Dictionary",
    reason.includes("expansions") && "Expansions",
  ].filter(Boolean);
  // An older row doesn't say which list has changed the text.
  const isUnexplained = reason !== "as_heard" && raw.trim() !== "" && raw.trim() !== formatted.trim();
  const who = lists.join(" and ") || (isUnexplained ? "Dictionary or Expansions" : "");
  return who ? `Written by agy, then your ${who} changed it.` : "Written by agy, as heard.";
}

function whenPasted({ release_to_paste_ms: ms }: HistoryEntry): string {
  return typeof ms === "number" ? `Pasted ${(Math.max(0, ms) / 1000).toFixed(1)}s after you let go.` : "";
}

function timeOf({ created_at = "" }: HistoryEntry): string {
  const time = Date.parse(created_at);
  return time ? clockTime(time) : "";
}
