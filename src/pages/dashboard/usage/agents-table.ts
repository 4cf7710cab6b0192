/** The agents right now: four counters, and a table with those first that work or wait. */

import type { ChatDotState } from "../../../common/rules/chats/agent-chat-status.ts";
import { agentMarkElement } from "../../design/agent-marks.ts";
import { h } from "../../design/elements.ts";
import { fmtInt } from "../../shared/formats.ts";
import type { HomeChatRow } from "../agents/when-there.ts";
import { cliName, dotted, fmtElapsed, fmtTokens } from "./formats.ts";
import { cutText, figureCard, oBar } from "./pieces.ts";

const HOME_AGENT_PAGE_SIZE = 10;
const MAX_DOTS = 24;
const FULL_CONTEXT_PERCENT = 80;

const STATES: Record<ChatDotState, { rank: number; dot: string; words(row: HomeChatRow): string }> = {
  working: { rank: 0, dot: "Answering now", words: ({ activity }) => dotted("Running", activity) },
  waiting: {
    rank: 1,
    dot: "Waiting for you",
    words: ({ question }) => (question ? `Asked: ${question}` : "Waiting for you"),
  },
  error: { rank: 2, dot: "Last turn ended in an error", words: () => "Ended in an error" },
  unread: { rank: 3, dot: "New answer you have not read", words: () => "Finished · new answer" },
  idle: { rank: 4, dot: "Idle", words: () => "Idle" },
};

const COUNTERS: { label: string; states: ChatDotState[]; wantsUser?: true }[] = [
  { label: "Agents", states: ["working", "waiting", "error", "unread", "idle"] },
  { label: "Running", states: ["working"] },
  { label: "Waiting on you", states: ["waiting", "error"], wantsUser: true },
  { label: "Unread answer", states: ["unread"] },
];

const COLUMNS = ["Agent", "Project", "State", "Turn", "Context"];

export interface TableParts {
  /** Null until the Agents view has read its chats. */
  rows(): HomeChatRow[] | null;
  openChat(chatId: string): void;
  openAgents(): void;
}

export function createAgentsTable({ rows, openChat, openAgents }: TableParts) {
  const cards = COUNTERS.map((counter) => ({ ...counter, card: figureCard(counter.label) }));
  const counters = h(
    "section",
    { class: "home-cards home-counters", "aria-label": "Agents right now" },
    ...cards.map(({ card }) => card.element),
  );
  const list = h("div", { role: "group", "aria-label": "Open agent chats" });
  const more = h(
    "button",
    { type: "button", class: "t-btn t-btn--plain home-more", click: showMore },
    "Show more",
  );
  const head = h(
    "div",
    { class: "home-row", "aria-hidden": "true" },
    ...COLUMNS.map((name) => h("span", {}, name)),
  );
  const table = h(
    "section",
    { hidden: true },
    h("header", { class: "home-heading" }, h("h2", {}, "Agents")),
    h("div", { class: "t-group home-table" }, head, list, more),
  );
  const empty = emptyCard(openAgents);
  /**
   * The rows' buttons. They are kept while their words change, and with them the focus and a press that has
   * begun.
   */
  let buttons = new Map<string, { button: HTMLElement; drawnFrom: string }>();
  let drawnDots = "";
  let limit = HOME_AGENT_PAGE_SIZE;

  function draw(): void {
    const all = rows()?.sort(byUrgency);
    if (!all) return;
    drawCounters(all);
    table.hidden = all.length === 0;
    empty.hidden = all.length > 0;
    more.hidden = all.length <= limit;
    drawRows(all.slice(0, limit));
  }

  function drawCounters(all: HomeChatRow[]): void {
    for (const { card, states, wantsUser = false } of cards) {
      const count = all.filter(({ state }) => states.includes(state)).length;
      card.setVal(fmtInt(count));
      card.element.classList.toggle("is-zero", count === 0);
      card.element.classList.toggle("is-warning", wantsUser && count > 0);
    }
    const states = all.slice(0, MAX_DOTS).map(({ state }) => state);
    if (states.join() === drawnDots) return;
    drawnDots = states.join();
    cards[0]!.card.line.replaceChildren(
      ...states.map((state) => h("i", { class: "home-dot", "data-state": state })),
    );
  }

  function drawRows(shown: HomeChatRow[]): void {
    const focused = document.activeElement;
    const before = buttons;
    buttons = new Map();
    for (const row of shown) {
      const known = before.get(row.id);
      const button =
        known?.button ?? h("button", { type: "button", class: "home-row", click: () => openChat(row.id) });
      const time = turnTime(row, Date.now());
      const drawnFrom = JSON.stringify([row, time]);
      if (drawnFrom !== known?.drawnFrom) {
        button.dataset.state = row.state;
        button.replaceChildren(...cellsOf(row, time));
      }
      buttons.set(row.id, { button, drawnFrom });
    }
    const wanted = [...buttons.values()].map(({ button }) => button);
    if (wanted.length === list.children.length && wanted.every((button, at) => list.children[at] === button))
      return;
    list.replaceChildren(...wanted);
    wanted.find((button) => button === focused)?.focus({ preventScroll: true });
  }

  function showMore(): void {
    const firstNew = limit;
    limit += HOME_AGENT_PAGE_SIZE;
    draw();
    if (more.hidden) (list.children[firstNew] as HTMLElement | undefined)?.focus();
  }

  return { counters, table, empty, draw };
}

function byUrgency(one: HomeChatRow, other: HomeChatRow): number {
  const time = one.state === "working" ? "startedAt" : "lastAt";
  return STATES[one.state].rank - STATES[other.state].rank || other[time] - one[time];
}

function turnTime({ state, startedAt, lastAt }: HomeChatRow, now: number): string {
  if (state === "working") return startedAt ? fmtElapsed(now - startedAt) : "";
  return lastAt ? `${fmtElapsed(now - lastAt)} ago` : "";
}

function cellsOf(row: HomeChatRow, time: string): HTMLElement[] {
  const { cli, accountLabel, project, title, branch, model, state } = row;
  const second = project ? title || branch : branch;
  return [
    h(
      "span",
      { class: "home-agent" },
      h("i", { class: "home-dot", "data-state": state, "data-tip": STATES[state].dot }),
      agentMarkElement(cli),
      h(
        "span",
        { class: "home-cut" },
        cliName(cli) || "Agent",
        accountLabel && h("small", {}, ` ${accountLabel}`),
      ),
    ),
    h(
      "span",
      { class: "home-names", "data-tip": dotted(title, branch, model) },
      h("b", { class: "home-cut" }, project || title),
      " ",
      second && h("span", { class: "home-cut" }, second),
    ),
    cutText(STATES[state].words(row), "home-state"),
    h("span", {}, time),
    contextCell(row),
  ];
}

function contextCell({ state, contextTokens, contextWindow }: HomeChatRow): HTMLElement {
  if (!(contextTokens > 0 && contextWindow > 0)) {
    const tip = "The context window is measured at the end of each turn";
    return h("span", { "data-tip": tip }, state === "working" ? "Measuring" : "Not measured");
  }
  const percent = Math.min(Math.round((contextTokens / contextWindow) * 100), 100);
  return h(
    "span",
    {
      class: percent >= FULL_CONTEXT_PERCENT ? "home-context is-warning" : "home-context",
      "data-tip": `${fmtTokens(contextTokens)} of ${fmtTokens(contextWindow)} in the context window`,
    },
    oBar(percent / 100),
    h("span", { class: "home-percent" }, `${percent}%`),
  );
}

function emptyCard(click: () => void): HTMLElement {
  const text =
    "Open Agents, pick a project, and start a chat. Every agent you run shows up here with its state, its turn time and how much of its usage window is left.";
  return h(
    "section",
    { class: "t-card t-empty home-nothing", hidden: true },
    h("h2", { class: "t-empty__title" }, "Nothing running yet"),
    h("p", { class: "t-empty__text" }, text),
    h("button", { type: "button", class: "t-btn t-btn--primary", click }, "Open Agents"),
  );
}
