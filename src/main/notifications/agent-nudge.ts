/**
 * Decides what follows from a nudge: an entry under the bell, a card, a tone. An agent's name and a title may be the
 * user's words, so the log gets neither.
 */

import { zpAgent } from "../../common/contract/agents.ts";
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import type { Rect } from "../../platform/desktop.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import type { CardActivation } from "./cards/card-activation.ts";
import type { NoticeCards } from "./cards/notice-cards.ts";
import type { NotificationCenter } from "./notification-center.ts";
import {
  cut,
  isApproval,
  type NudgeTarget,
  nudgeKind,
  ownTitle,
  parseTarget,
  shortTitle,
} from "./nudge-kinds.ts";
import type { NudgeSwitches } from "./nudge-switches.ts";
import { soundKindForReason, type ToneKind, toneOf } from "./tones.ts";

const AGENT_NUDGE_DEFER_WINDOW_MS = 600_000;
const AGENT_NUDGE_MAX_TRACKED = 30;
const COUNTED_AS = { notification_kind: "agent", channel: "popup" };

export interface Nudges {
  /** Never throws. */
  showAgentNudge(nudge: AgentNudge): void;
  /** Whether a click on a card or a system notification may still be on its way. */
  recentAgentNudgeShown(): boolean;
}

interface NudgeParts {
  switches: Pick<NudgeSwitches, "current">;
  center: Pick<NotificationCenter, "record">;
  cards: Pick<NoticeCards, "show">;
  activation: Omit<CardActivation, "isPressRecent">;
}

export function createNudges(host: Host, { switches, center, cards, activation }: NudgeParts): Nudges {
  const { analytics, clock, mainWindow } = host;
  const log = (line: string) => host.log(`[agent-nudge] ${line}`);
  const report = (error: unknown) => host.errors.reportError("agent-nudge", error);
  let tracked: { shownAt: number }[] = [];

  function decide(nudge: AgentNudge): void {
    if (!nudge.target_id) return;
    const target = parseTarget(nudge);
    if (!target) log(`skipped: not a Tamsel chat kind=${nudgeKind(nudge)}`);
    const stored = switches.current();
    if (!target || !stored.enabled) return;
    center.record(nudge, target);

    const popup = typeof nudge.popup === "boolean" ? nudge.popup : stored.popup;
    const sound = typeof nudge.sound === "boolean" ? nudge.sound : stored.sound;
    const tone = sound ? soundKindForReason(nudge.reason) : null;
    if (popup) showCard(nudge, target, tone);
    else if (!tone) log(`nudge skipped: popup and sound disabled reason=${reasonOf(nudge)}`);
    else {
      play(tone);
      log(`native notification shown reason=${reasonOf(nudge)} sound=${tone} (sound-only)`);
    }
  }

  function showCard(nudge: AgentNudge, target: NudgeTarget, tone: ToneKind | null): void {
    const entry = { shownAt: clock.now() };
    tracked = [...tracked, entry].slice(-AGENT_NUDGE_MAX_TRACKED);
    cards.show({
      title: ownTitle(nudge) || (target.chatId ? shortTitle(nudge) : scheduleTitle(nudge)),
      body: agentName(nudge),
      tone: nudge.reason === "finished" ? "done" : "attention",
      bounds: anchorBounds(nudge),
      // The tone comes with the card, so that one that never shows leaves no sound.
      onShow() {
        analytics.track("notification_presented", COUNTED_AS);
        if (tone) play(tone);
        log(`notice shown reason=${reasonOf(nudge)} sound=${tone ?? "off"}`);
      },
      onPress: activation.activateForNoticePress,
      onClick() {
        analytics.track("notification_action_completed", { ...COUNTED_AS, operation: "open" });
        log(`native notification clicked reason=${reasonOf(nudge)}`);
        (target.chatId ? openChat(target.chatId) : openScheduler()).catch(report);
      },
      onClose() {
        tracked = tracked.filter((other) => other !== entry);
      },
    });
  }

  function openChat(chatId: string): Promise<void> {
    return activation.guardNoticeOpen(async () => {
      await mainWindow.openDashboard("agents", { userAsked: true, reason: "notification-click-chat" });
      const page = mainWindow.dashboard();
      if (page) host.pages.pushTo(page, zpAgent.members.onFocusChat, { chatId });
    });
  }

  async function openScheduler(): Promise<void> {
    await mainWindow.openDashboard("scheduler", { userAsked: true, reason: "notification-click-schedule" });
    await activation.guardNoticeActivation();
  }

  function play(tone: ToneKind): void {
    host.desktop.sound.play(toneOf(tone)).catch((error) => log(`tone playback failed: ${messageOf(error)}`));
  }

  function anchorBounds({ window_bounds: frame }: AgentNudge): Rect | undefined {
    if (Array.isArray(frame) && frame.length === 4 && frame.every(Number.isFinite)) {
      const [x, y, width, height] = frame;
      if (width > 0 && height > 0) return { x, y, width, height };
    }
    const window = mainWindow.window();
    return window?.isVisible() ? window.getBounds() : undefined;
  }

  return {
    showAgentNudge(nudge) {
      try {
        decide(nudge);
      } catch (error) {
        report(error);
      }
    },
    recentAgentNudgeShown: () =>
      tracked.some(({ shownAt }) => shownAt >= clock.now() - AGENT_NUDGE_DEFER_WINDOW_MS),
  };
}

const reasonOf = ({ reason }: AgentNudge) => reason || "unknown";

function agentName({ app_name }: AgentNudge): string {
  const name = cut(app_name, 80) || "Background window";
  return /^\/|\/var\/folders\/|\/tmp\//.test(name) ? "Agent" : name;
}

function scheduleTitle(nudge: AgentNudge): string {
  const name = agentName(nudge);
  if (nudge.reason === "finished") return `${name} finished its work`;
  if (isApproval(nudge))
    return nudge.reminder ? `${name} still needs approval` : `${name} needs your approval`;
  return nudge.reminder ? `${name} is still waiting` : `${name} is waiting`;
}
