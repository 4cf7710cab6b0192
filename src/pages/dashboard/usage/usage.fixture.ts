/** Home in the dashboard's frame, over sources that a test sets. */
import "../dashboard.css";
import { ScriptedBridge } from "../../../../test/pages/agents/bridge.ts";
import { frame as nextFrame } from "../../../../test/pages/harness.ts";
import type { AgentUsageSummary, LoginUsage, UsagePeriod } from "../../../common/contract/records/usage.ts";
import { dayKey } from "../../../common/rules/usage/usage-keys.ts";
import { installDesign } from "../../design/ui.ts";
import { createDictationStats } from "../../shared/dictation/dictation-stats.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import { AGENTS_HOME_EVENT, type HomeChatRow } from "../agents/when-there.ts";
import { createFrame } from "../frame.ts";
import { SCREENS } from "../screens.ts";
import { createHome } from "./screen.ts";

export const bridge = new ScriptedBridge();
installDesign(window);

let leave = () => {};

/** `prepare` sets the bridge's answers before Home asks. */
export async function openHome(prepare = () => {}, { keepStore = false } = {}) {
  leave();
  document.body.replaceChildren();
  if (!keepStore) localStorage.clear();
  bridge.reset();
  bridge.answer("usageSummary", () => ({ ok: true, summary: summaryOf(), logins: [] }));
  bridge.answer("usageWindows", () => ({ ok: true, accounts: [], at: 0 }));
  prepare();

  let rows: HomeChatRow[] | null = null;
  const opened: string[] = [];
  const routes: Record<string, unknown> = {};
  const stats = createDictationStats(async (path) => routes[path.includes("daily") ? "daily" : "summary"]);
  const agentsHome = Promise.resolve({
    hasReported: () => rows !== null,
    snapshot: () => [...(rows ?? [])],
    projectFolders: () => ["/home/ada/shop"],
    openChat: async (id: string) => void opened.push(id),
  });
  const createScreen: CreateScreen = (place, dashboard) =>
    createHome(place, dashboard, { agentsHome, stats, started: Promise.resolve() });
  const today = { ...SCREENS.today, atStart: createScreen };
  const frame = createFrame({ ...SCREENS, today, agents: { title: "Agents" } });
  leave = () => void frame.showView("agents");
  await nextFrame();

  return {
    frame,
    opened,
    stats,
    report(next: HomeChatRow[]) {
      rows = next;
      window.dispatchEvent(new Event(AGENTS_HOME_EVENT));
    },
    async backendSays(summary: unknown, daily: unknown) {
      Object.assign(routes, { summary, daily });
      await stats.refresh();
    },
  };
}

export const all = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].filter((one) => one.checkVisibility());
export const seen = (selector: string) =>
  // biome-ignore lint/performance/useDomNodeTextContent: only the drawn text tells where one cell ends.
  all(selector).map(({ innerText }) => innerText.replaceAll(/\n+/g, "|"));
/** A card's figure and line, by its label. */
export const card = (label: string) =>
  seen(".home-card")
    .find((text) => text.startsWith(`${label}|`))
    ?.slice(label.length + 1);
export const button = (name: string) =>
  all("button, [role^=menuitem]").find((one) => one.textContent.startsWith(name))!;

export function chatRow(id: string, more: Partial<HomeChatRow> = {}): HomeChatRow {
  const texts = { accountLabel: "", branch: "", question: "", lastLine: "", activity: "" };
  const figures = { startedAt: 0, lastAt: 0, contextTokens: 0, contextWindow: 0 };
  const names = { id, title: id, cli: "claude", model: "Opus", project: "shop" };
  return { ...texts, ...figures, ...names, state: "idle", kind: "build", ...more };
}

export function loginRow(more: Partial<LoginUsage>): LoginUsage {
  return {
    cli: "claude",
    id: "default",
    label: "Default",
    account: "",
    plan: "",
    windows: [],
    error: "",
    at: 0,
    ...more,
  };
}

export function period(tokens: number, turns = 0): UsagePeriod {
  const chats = Math.ceil(turns / 5);
  return {
    input: tokens * 0.9,
    output: tokens / 10,
    tokens,
    turns,
    chats,
    projects: Math.min(chats, 4),
    durationMs: turns * 142_000,
  };
}

/** 91 days with tokens. `tokensOn` is called with the number of days back from today. */
export function daysOf(tokensOn: (daysAgo: number) => number): AgentUsageSummary["daily"] {
  return Array.from({ length: 91 }, (_, index) => {
    const date = new Date();
    date.setDate(date.getDate() - (90 - index));
    const tokens = tokensOn(90 - index);
    return { date: dayKey(date), tokens, turns: Math.ceil(tokens / 200_000) };
  });
}

export function summaryOf(more: Partial<AgentUsageSummary> = {}): AgentUsageSummary {
  const [none, lists] = [
    period(0),
    { models: [], projects: [], hours: [], durations: [], accounts: [], agents: [] },
  ];
  return {
    totals: none,
    week: none,
    month: none,
    daily: daysOf(() => 0),
    chartDays: 14,
    login: null,
    ...lists,
    ...more,
  };
}
