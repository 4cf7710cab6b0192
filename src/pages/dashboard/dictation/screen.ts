/** The Dictation page: what was dictated, and the words that dictation is to know. */
import "./dictation.css";
import type { DictationTab } from "../../../common/contract/records/app.ts";
import { h, setText } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";
import { segmented } from "../../design/segmented.ts";
import { here } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import { searchField } from "../../shared/search-field.ts";
import { createDictionary } from "./dictionary.ts";
import { createExpansions } from "./expansions.ts";
import { createHistory } from "./history.ts";
import type { DictationList } from "./page-parts.ts";
import { createSetupCard } from "./setup-card.ts";
import { createTranscription } from "./transcription.ts";

interface TabRow {
  label: string;
  search: string;
  intro: string;
  action?: { label: string; icon: IconName };
  list: DictationList;
}

/** Analytics counts a search once the typing has paused this long. */
const SEARCH_SETTLES_MS = 350;

export const createScreen: CreateScreen = (place, dashboard) => {
  const showCount = (of: DictationTab, count: number) => tabs.setCount(of, count.toLocaleString("en-US"));
  const onWindows = window.zpDash.platform === "win32";
  const rows: Partial<Record<DictationTab, TabRow>> = {
    history: {
      label: "History",
      search: "Search dictations",
      intro: onWindows
        ? "Your history stays on this PC. agy sends your voice to Google. Open a dictation to see what agy heard."
        : here("Every dictation stays on this Mac. Open one to see the raw text and how it was formatted."),
      list: createHistory(),
    },
    dictionary: {
      label: "Dictionary",
      search: "Search words",
      intro: "Words and corrections Tamsel should remember. For example, “Mac book” is written as MacBook.",
      action: { label: "Add word", icon: "plus" },
      list: createDictionary((...count) => showCount(...count)),
    },
    expansions: {
      label: "Expansions",
      search: "Search expansions",
      intro:
        "Say a short phrase and Tamsel types your saved text instead. For example, “my email address” becomes your email.",
      action: { label: "Add expansion", icon: "plus" },
      list: createExpansions((...count) => showCount(...count)),
    },
  };
  // Windows has no speech engine that reads files.
  if (!onWindows)
    rows.transcribe = {
      label: "Transcription",
      search: "Search transcriptions",
      intro: here("Turn audio files into text, on this Mac. Nothing is uploaded."),
      action: { label: "Transcribe audio…", icon: "music" },
      list: createTranscription((...count) => showCount(...count)),
    };
  const names = Object.keys(rows) as DictationTab[];
  let current: DictationTab = "history";
  let reporting = 0;

  const tabs = segmented(h("div", { "aria-label": "What to show" }), {
    value: current,
    options: names.map((value) => ({
      value,
      label: rows[value]!.label,
      ...(value !== "history" && { count: "" }),
    })),
    onChange: (tab) => showTab(tab, false),
  });
  const search = searchField({ placeholder: "Search" }, () => {
    find();
    reportSearch();
  });
  const action = h("button", { type: "button", class: "t-btn", click: () => rows[current]!.list.add?.() });
  // The button is primary only while the setup card, which has a primary button too, is hidden.
  const setup = createSetupCard(dashboard, (isShown) => action.classList.toggle("t-btn--primary", !isShown));
  const intro = h("p", { class: "t-page-sub" });
  place.append(
    h(
      "div",
      { class: "page" },
      setup.element,
      h(
        "div",
        { class: "dictation-tools" },
        tabs.el,
        h("div", { class: "dictation-find" }, search.element, action),
      ),
      intro,
      ...names.map((name) => rows[name]!.list.element),
    ),
  );

  const find = () => rows[current]!.list.search(search.input.value.trim());

  function reportSearch(): void {
    clearTimeout(reporting);
    if (current !== "history") return;
    reporting = window.setTimeout(() => {
      const before = performance.now();
      const result_count = find();
      productEvent("dictation_history_searched", {
        result_count,
        duration_ms: Math.round(performance.now() - before),
      });
    }, SEARCH_SETTLES_MS);
  }

  function showTab(name: DictationTab, entered: boolean): void {
    const isNew = name !== current;
    if (isNew) {
      // A search belongs to the tab that it was typed in.
      search.reset();
      find();
      rows[current]!.list.leave?.();
    }
    current = name;
    if (name === "history" && (isNew || entered))
      productEvent("dictation_history_viewed", { operation: "open" });
    const { list, ...row } = rows[name]!;
    if (tabs.value !== name) tabs.set(name, true);
    search.input.placeholder = row.search;
    search.input.ariaLabel = row.search;
    action.hidden = !row.action;
    if (row.action) action.replaceChildren(iconElement(row.action.icon, 14), row.action.label);
    setText(intro, row.intro);
    for (const one of names) rows[one]!.list.element.hidden = one !== name;
    list.open();
  }

  let hasCounts = false;
  return {
    show({ tab, entered }) {
      if (entered) setup.show();
      showTab(names.find((name) => name === tab) ?? current, entered);
      requestAnimationFrame(() => tabs.place(true));
      if (hasCounts) return;
      hasCounts = true;
      for (const name of names) if (name !== current) rows[name]!.list.open();
    },
    hide() {
      setup.hide();
      rows[current]!.list.leave?.();
    },
    featuresChanged: setup.featuresChanged,
  };
};
