/**
 * The tabs that agents open. Such a tab belongs to its chat and not to the dashboard. So it stays when the
 * dashboard is closed or loaded again, and joins the column of the next one.
 */
import { randomUUID } from "node:crypto";
import { zpAgent } from "../../../common/contract/agents.ts";
import { zpPreviewWindow } from "../../../common/contract/preview-window.ts";
import type { AgentTabOwner } from "../../../common/contract/records/preview.ts";
import type { ViewInput } from "../../../common/contract/records/web-view.ts";
import type { Place } from "../../../common/rules/projects/agent-place.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { WebView } from "../../../platform/web-view.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { Host } from "../../base/host.ts";
import type { AgentDriver, AgentHold, Tab } from "./tab.ts";

export interface AgentPage {
  readonly view: WebView;
  /** The address must have passed `checkAgentBrowserTarget`. Resolves as `WebView.load` does. */
  load(url: string, begun?: () => void): Promise<string>;
  isOpen(): boolean;
  /** Whether the user can see it: it is in the column or in a window of its own. */
  isInSight(): boolean;
  /**
   * Shows in the tab's strip who drives it. Null when its chat is gone: the tab is the user's own from then on, or closes
   * when nobody can see it.
   */
  setOwner(owner: AgentTabOwner | null): void;
  /** Tells that the agent has used the tab. A tab out of sight that isn't used for a while is closed. */
  used(): void;
}

const { members: panel } = zpAgent;
/** How long a tab out of sight may go unused. It costs a process that the user can neither see nor close. */
const MOST_IDLE_MS = 10 * 60_000;
const SWEEP_MS = 60_000;

/**
 * Input that doesn't take the tab over from its agent. People point and scroll while they watch, and answer a
 * page's question because the agent can't.
 */
const WATCHING = /^(?:mousemove|mouseup|keyup|wheel|focus|drawn|answer)$/;
export const takesOver = ({ type }: ViewInput) => !WATCHING.test(type);

interface TabActions {
  load(tab: Tab, url: string, begun?: () => void): Promise<string>;
  destroy(tab: Tab): void;
  report(tab: Tab): void;
}

export function createAgentTabs(
  { clock, pages, mainWindow }: Host,
  tabs: ReadonlyMap<string, Tab>,
  { load, destroy, report }: TabActions,
) {
  let sweeping: CancelTimer | undefined;

  const held = () => [...tabs.values()].flatMap((tab) => (tab.agent ? [{ tab, hold: tab.agent }] : []));
  const isInSight = ({ window, agent }: Tab) => Boolean(window || agent?.dashboard);

  function dashboardOnScreen(): Page | null {
    const page = mainWindow.dashboard();
    return page && mainWindow.window()?.views().includes(page) ? page : null;
  }

  /**
   * Gives the agents' tabs to the dashboard, if one is on screen. It may have some of them already, which
   * does no harm.
   */
  function join(): void {
    const dashboard = dashboardOnScreen();
    for (const { tab, hold } of held()) {
      if (!dashboard || hold.dashboard === dashboard) continue;
      hold.dashboard = dashboard;
      const { agent, chatTitle, chat } = hold.owner;
      const url = tab.view.state().url || tab.target;
      const { place } = hold;
      pages.push(panel.onPreviewAgentTab, {
        id: tab.id,
        url,
        agent,
        chatTitle,
        chat,
        place,
        partition: tab.partition,
      });
      tell(tab, hold);
      report(tab);
    }
    sweepWhileHidden();
  }

  function tell(tab: Tab, { owner }: AgentHold): void {
    pages.push(panel.onPreviewAgentState, { id: tab.id, ...owner });
    if (tab.window) pages.pushTo(tab.window.page, zpPreviewWindow.members.onAgent, owner);
  }

  function sweepWhileHidden(): void {
    const isNeeded = [...tabs.values()].some((tab) => tab.agent && !isInSight(tab));
    if (isNeeded) sweeping ??= clock.every(SWEEP_MS, sweep);
    else {
      sweeping?.();
      sweeping = undefined;
    }
  }

  function sweep(): void {
    for (const { tab, hold } of held())
      if (!isInSight(tab) && clock.steady() - hold.usedAt > MOST_IDLE_MS) destroy(tab);
    sweepWhileHidden();
  }

  return {
    newId: () => `browser:agent-${randomUUID()}`,
    isInSight,
    join,

    hold(tab: Tab, owner: AgentTabOwner, place: Place | null, driver: AgentDriver): AgentPage {
      const hold: AgentHold = {
        owner,
        driver,
        place: place?.key ?? "",
        usedAt: clock.steady(),
        dashboard: null,
      };
      tab.agent = hold;
      join();
      return {
        view: tab.view,
        load: (url, begun) => load(tab, url, begun),
        isOpen: () => tabs.get(tab.id) === tab,
        isInSight: () => isInSight(tab),
        setOwner(next) {
          if (tab.agent !== hold) return;
          if (next) {
            hold.owner = next;
            tell(tab, hold);
          } else if (isInSight(tab)) {
            tab.agent = null;
            if (tab.window) pages.pushTo(tab.window.page, zpPreviewWindow.members.onAgent, null);
          } else destroy(tab);
        },
        used() {
          hold.usedAt = clock.steady();
        },
      };
    },

    /** Called when a dashboard is closed, or loads again and has forgotten its tabs. */
    lost(dashboard: Page): void {
      for (const { hold } of held()) if (hold.dashboard === dashboard) hold.dashboard = null;
      sweepWhileHidden();
    },
  };
}
