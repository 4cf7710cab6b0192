/** The common questions, with their search and their topics. */
import type { FaqEntry } from "../../../common/contract/records/app.ts";
import { busy } from "../../design/busy.ts";
import { h } from "../../design/elements.ts";
import { inlineResult } from "../../design/hud.ts";
import { iconElement } from "../../design/icons.ts";
import { onMac } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import { searchField } from "../../shared/search-field.ts";
import { button, emptyState } from "./support-parts.ts";

const ALL = "All";
const COUNTED_TOPICS = ["Agents", "Dictation", "Meetings", "Account", "General"];
const SEARCH_SETTLES_MS = 350;
const LONGEST_QUERY = 48;

/** Without an account service there is no team that reads tickets, or whether an answer was helpful. */
const hasTeam = () => !window.zpDash.cloudIsLocal;
const topicOf = (entry: FaqEntry) => entry.cat?.trim() ?? "";

export function createFaqs(has: { meetings(): boolean; dictation(): boolean }): {
  element: HTMLElement;
  load(): Promise<void>;
  draw(): void;
} {
  let entries: FaqEntry[] = [];
  let isLoading = false;
  let topic = ALL;
  let open: FaqEntry | undefined;
  let searchTimer: number | undefined;

  const search = searchField({ placeholder: "Search help articles" }, () => {
    drawList();
    clearTimeout(searchTimer);
    searchTimer = window.setTimeout(
      () => productEvent("help_searched", { result_count: visible().length }),
      SEARCH_SETTLES_MS,
    );
  });
  const chips = h("div", { class: "help-topics", role: "group", "aria-label": "Filter by topic" });
  const list = h("div");
  const offered = () => entries.filter(isOffered);

  function isOffered(entry: FaqEntry): boolean {
    const topic = topicOf(entry);
    if (topic === "Meetings") return has.meetings();
    if (entry.needs === "support team") return hasTeam();
    if (entry.needs === "macOS dictation" && !onMac()) return false;
    return has.dictation() || !(entry.needs || topic === "Dictation");
  }

  function visible(): FaqEntry[] {
    const query = search.input.value.trim().toLowerCase();
    return offered()
      .filter((entry) => topic === ALL || topicOf(entry) === topic)
      .filter((entry) =>
        [entry.q, entry.a, topicOf(entry)].some((text) => text.toLowerCase().includes(query)),
      );
  }

  async function load(isRetry = false): Promise<void> {
    if (entries.length > 0 || isLoading) return;
    isLoading = true;
    if (!isRetry)
      list.replaceChildren(
        h("div", { class: "help-waiting" }, ...[1, 2, 3].map(() => h("span", { class: "t-skeleton" }))),
      );
    const answer = await window.zpDash.helpFaqs().catch(() => null);
    entries = Array.isArray(answer) ? answer : [];
    isLoading = false;
    search.element.hidden = entries.length === 0;
    if (entries.length > 0) return draw();
    const retry: HTMLElement = button("Try again", () => busy(retry, load(true)));
    const advice = `${isRetry ? "Still couldn’t connect. " : ""}Check your connection, then try again.`;
    list.replaceChildren(emptyState("warning", "Couldn't load help articles", advice, retry));
    if (isRetry) retry.focus();
  }

  function draw(): void {
    if (entries.length === 0) return;
    const topics = [...new Set(offered().map(topicOf))].filter(Boolean);
    if (!topics.includes(topic)) topic = ALL;
    chips.replaceChildren(...(topics.length > 0 ? [ALL, ...topics] : []).map(chip));
    drawList();
  }

  function chip(name: string): HTMLElement {
    function click(): void {
      topic = name;
      for (const one of chips.children) one.ariaPressed = String(one.textContent === name);
      drawList();
    }
    return h(
      "button",
      { type: "button", class: "t-pill", "aria-pressed": String(name === topic), click },
      name,
    );
  }

  function drawList(): void {
    if (entries.length === 0) return;
    const shown = visible();
    if (shown.length === 0) {
      list.replaceChildren(noResults(search.input.value.trim()));
      return;
    }
    if (!open || !shown.includes(open)) open = shown[0];
    list.replaceChildren(h("div", { class: "t-group" }, ...shown.map(foldingRow)));
  }

  function foldingRow(entry: FaqEntry): HTMLElement {
    function click(): void {
      // The row opens or closes only after this click, so its state here is still the old one.
      open = fold.open ? undefined : entry;
      const article_category = COUNTED_TOPICS.includes(topicOf(entry))
        ? topicOf(entry).toLowerCase()
        : "other";
      if (open) productEvent("help_article_opened", { article_category });
    }
    const fold: HTMLDetailsElement = h(
      "details",
      { class: "t-fold help-faq", name: "help-faq", open: entry === open },
      h(
        "summary",
        { click },
        iconElement("chevron-right", 14),
        h("span", {}, entry.q),
        topic === ALL && h("small", {}, topicOf(entry)),
      ),
      h("p", {}, entry.a),
      hasTeam() && helpfulRow(),
    );
    return fold;
  }

  return {
    element: h("div", { class: "help-stack" }, search.element, chips, list),
    load: () => load(),
    draw,
  };
}

function helpfulRow(): HTMLElement {
  function thank(): void {
    element.closest("details")?.querySelector("summary")?.focus();
    inlineResult(element, "Thanks for the feedback");
  }
  const answers = ["Yes", "No"].map((label) => button(label, thank, "t-btn--sm"));
  const element: HTMLElement = h("div", { class: "help-helpful" }, "Was this helpful?", ...answers);
  return element;
}

function noResults(query: string): HTMLElement {
  const orAsk = hasTeam() ? ", or open a ticket below." : ".";
  if (!query) return emptyState("search", "No articles on this topic yet", `Pick another topic${orAsk}`);
  const letters = [...query];
  const shown = letters.length > LONGEST_QUERY ? `${letters.slice(0, LONGEST_QUERY - 1).join("")}…` : query;
  return emptyState("search", `No results for “${shown}”`, `Try other words${orAsk}`);
}
