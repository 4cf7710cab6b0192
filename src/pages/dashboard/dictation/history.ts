/** The latest dictations, by the day they were made. */

import { dayKey } from "../../../common/rules/usage/usage-keys.ts";
import { h, setText } from "../../design/elements.ts";
import { dictationKeyName } from "../../shared/dictation/dictation-key.ts";
import { dictationStats } from "../../shared/dictation/dictation-stats.ts";
import { fmtDay } from "../../shared/formats.ts";
import { KeptRows, placeRows } from "../agents/index.ts";
import { type HistoryEntry, historyRow, readHistory } from "./history-row.ts";
import { createHistoryTotals } from "./history-totals.ts";
import { createListReader } from "./list-reader.ts";
import { type DictationList, emptyState, filterRows, flash } from "./page-parts.ts";

const MAX_ENTRIES = 50;

export function createHistory(): DictationList {
  const list = h("div", { class: "dictation-history" });
  const empty = emptyState("Nothing dictated yet", "");
  let entries: HistoryEntry[] = [];
  let query = "";
  let rows = new KeptRows();

  const { note, read } = createListReader(`/api/history?limit=${MAX_ENTRIES}`, (answer) => {
    entries = readHistory(answer).slice(0, MAX_ENTRIES);
    draw();
  });

  /**
   * Rows that haven't changed keep their elements. So a dictation that the user has opened stays open when
   * another one comes in.
   */
  function draw(): void {
    const kept = new KeptRows(rows);
    const days = [...Map.groupBy(entries, dayOf)].map(([day, ofDay]) => {
      const label = dayLabel(day);
      const section = kept.keep(`day ${day}`, [label], () => daySection(label));
      const ownRows = ofDay.map((entry) =>
        kept.keep(`entry ${entry.id}`, [JSON.stringify(entry)], () => historyRow(entry)),
      );
      placeRows(section.lastElementChild as HTMLElement, ownRows);
      return section;
    });
    rows = kept;
    placeRows(list, days);
    empty.hidden = entries.length > 0;
    filterRows(list, query);
  }

  async function nameKey(): Promise<void> {
    const key = await dictationKeyName();
    setText(
      empty.querySelector(".t-empty__text"),
      `Hold ${key} and speak in any app. Your dictations show up here.`,
    );
  }

  window.zpBackend.onEvent((event) => {
    if (event.type !== "dictation") return;
    entries = [...readHistory([event]), ...entries].slice(0, MAX_ENTRIES);
    draw();
    flash(list.querySelector<HTMLElement>("summary"));
  });

  return {
    element: h("div", {}, createHistoryTotals(dictationStats), list, empty, note),
    open() {
      void read();
      void nameKey();
    },
    search(next) {
      query = next;
      return filterRows(list, query);
    },
  };
}

function daySection(label: string): HTMLElement {
  return h("section", {}, h("h2", { class: "t-group-label" }, label), h("div", { class: "t-group" }));
}

/** The day of a dictation on this computer's calendar. Empty for a time that can't be read. */
function dayOf({ created_at = "" }: HistoryEntry): string {
  const time = new Date(created_at);
  return Number.isNaN(time.getTime()) ? "" : dayKey(time);
}

function dayLabel(day: string): string {
  const today = new Date();
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (!day) return "Earlier";
  if (day === dayKey(today)) return "Today";
  if (day === dayKey(yesterday)) return "Yesterday";
  return fmtDay(day, { month: "long", day: "numeric", year: "numeric" });
}
