/** Home: the agents at work, what they used, and how much each login has left. Hidden, it reads and draws nothing. */
import "./usage.css";
import { h, setText } from "../../design/elements.ts";
import { segmented } from "../../design/segmented.ts";
import { afterStart } from "../../shared/after-start.ts";
import { type DictationStats, dictationStats } from "../../shared/dictation/dictation-stats.ts";
import { readStored, writeStored } from "../../shared/page-store.ts";
import type { CreateScreen, Dashboard, Screen } from "../../shared/screen.ts";
import { AGENTS_HOME_EVENT, type AgentsHome, agentsHome } from "../agents/when-there.ts";
import { createAgentFigures } from "./agent-figures.ts";
import { createAgentsTable } from "./agents-table.ts";
import type { HomeRange } from "./pieces.ts";
import { createUsageCard } from "./usage-card.ts";
import { createDictationCard, createWrenCard } from "./voice-cards.ts";

const HOME_RANGE_KEY = "tamsel_home_range";
/** How often the times in the table are updated. */
const TICK_MS = 30_000;

const HOME_RANGES: { value: HomeRange; label: string; heading: string }[] = [
  { value: "7d", label: "7 days", heading: "Last 7 days" },
  { value: "30d", label: "30 days", heading: "Last 30 days" },
  { value: "all", label: "All time", heading: "All time" },
];

export interface HomeSources {
  agentsHome: Promise<Omit<AgentsHome, "setOwnerName">>;
  stats: DictationStats;
  /** Resolves when the page's start is over. Reading the allowances starts the CLIs, so it waits for this. */
  started: Promise<void>;
}

export const createScreen: CreateScreen = (place, dashboard) =>
  createHome(place, dashboard, { agentsHome, stats: dictationStats, started: afterStart() });

export function createHome(place: HTMLElement, dashboard: Dashboard, sources: HomeSources): Screen {
  const { stats, started } = sources;
  let agents: Awaited<HomeSources["agentsHome"]> | null = null;
  const rangeNamed = (value: string | null) =>
    HOME_RANGES.find((one) => one.value === value) ?? HOME_RANGES[0]!;
  let range = rangeNamed(readStored(HOME_RANGE_KEY)).value;
  let isShown = false;
  let tick = 0;
  /**
   * A minimised window doesn't count. It may stay on Home for hours, and the end of every turn would start
   * the CLIs for nobody.
   */
  const isSeen = () => isShown && !document.hidden;

  const table = createAgentsTable({
    rows: () => (agents?.hasReported() ? agents.snapshot() : null),
    openAgents: () => dashboard.showView("agents"),
    openChat(chatId) {
      void dashboard.showView("agents");
      void agents?.openChat(chatId);
    },
  });
  const figures = createAgentFigures({
    projectFolders: () => agents?.projectFolders() ?? [],
    range: () => range,
    onAccountChosen: () => usage.draw(),
  });
  const usage = createUsageCard(figures.picker.picked);
  const dictation = createDictationCard(dashboard, stats);
  const wren = createWrenCard(dashboard);
  const heading = h("h2", {}, rangeNamed(range).heading);
  const rangeSwitch = segmented(h("div", { "aria-label": "Range" }), {
    options: HOME_RANGES,
    value: range,
    onChange(value) {
      range = value;
      writeStored(HOME_RANGE_KEY, range);
      setText(heading, rangeNamed(range).heading);
      figures.drawRange();
      drawVoiceCards();
    },
  });

  const column = h(
    "div",
    { class: "home-column" },
    table.counters,
    h(
      "section",
      {},
      h("header", { class: "home-heading" }, heading, rangeSwitch.el, figures.picker.element),
      figures.note,
      h("div", { class: "home-cards" }, ...figures.cards, dictation.element, wren.element),
    ),
    usage.element,
    table.table,
    table.empty,
    figures.insights,
    dictation.cue,
  );
  place.append(h("div", { class: "home", tabindex: -1 }, column));

  function drawVoiceCards(): void {
    dictation.draw(range);
    void wren.refresh(range);
  }

  function readFigures(): void {
    // Without the projects' folders there is nothing to read yet.
    if (agents) void figures.refresh();
    void started.then(() => void (isSeen() && usage.refresh()));
  }

  /** Updates everything when Home comes into sight, and stops updating when it is out of sight. */
  function followSight(): void {
    clearInterval(tick);
    if (!isSeen()) return;
    tick = window.setInterval(() => {
      table.draw();
      usage.followResets();
    }, TICK_MS);
    table.draw();
    readFigures();
    drawVoiceCards();
  }

  document.addEventListener("visibilitychange", followSight);
  window.addEventListener(AGENTS_HOME_EVENT, () => isSeen() && table.draw());
  stats.onChange(() => isSeen() && dictation.draw(range));
  window.zpAgent.onChatEvent(({ kind }) => {
    if (kind !== "turn-end") return;
    usage.markStale();
    if (isSeen()) readFigures();
  });

  void sources.agentsHome.then((found) => {
    agents = found;
    if (isSeen()) void figures.refresh();
  });

  return {
    show() {
      isShown = true;
      followSight();
      // Gives Home the focus, so that the keys that scroll work right after the start.
      if (document.activeElement === document.body) column.parentElement?.focus();
      rangeSwitch.place(true);
    },
    hide() {
      isShown = false;
      followSight();
    },
    featuresChanged: () => isSeen() && drawVoiceCards(),
  };
}
