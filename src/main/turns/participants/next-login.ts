/** A chat whose login ran out moves to the user's next one. With none left it is offered the other agents. */
import type { AgentProfile } from "../../../common/contract/records/clis.ts";
import { isWorkBegun } from "../../../common/rules/chats/going-on.ts";
import { AGENT_CLIS, CLI_FACTS, makerIn } from "../../../common/rules/clis/agent-clis.ts";
import { limitPlainText } from "../../../common/rules/clis/agent-limit-nudge.ts";
import type { ProfileStore } from "../../clis/logins/index.ts";
import { isTransientLimit, quotaReset } from "../agent-quota.ts";
import { failoverLine } from "../agent-turn-log.ts";
import { switchModels } from "../launch/turn-settings.ts";
import type { TurnParticipant } from "../participant.ts";
import { releaseProcesses } from "../running/agent-chat-processes.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

export function nextLogin(services: TurnServices): TurnParticipant {
  return {
    name: "next-login",
    begin(turn) {
      let moved = "";
      return {
        afterClosingRow({ quotaText }) {
          if (quotaText) moved = moveChatToNextLogin(services, turn, quotaText);
        },
        // A user who wasn't there reads it in a notice.
        ended: () => (moved ? { error: moved } : undefined),
      };
    },
  };
}

/**
 * Moves the chat to the user's next login, if one is left. The message is not sent again: the thread lies in
 * the old login's folder, so that is the user's to decide. Returns what has changed for all of the agent's
 * chats, if anything.
 */
function moveChatToNextLogin(services: TurnServices, turn: Turn, said: string): string {
  const { chats, profiles, log, analytics, clock } = services;
  const { address, rows } = turn;
  // The login that really ran: another chat's move may have made a fresh one active since.
  const from = profiles.get(turn.cli, turn.settings.loginId);
  const chat = chats.readChat(address);
  if (!from || !chat) return "";
  const { cli } = from;
  const { chatId } = address;
  const transient = isTransientLimit(said);
  // A busy service is as busy for every other login.
  const to = transient ? null : loginAfter(profiles, from);
  analytics.track("agent_provider_limit_reached", {
    cli,
    reason: transient ? "rate_limit" : "quota",
    recoverable: true,
  });

  if (!to) {
    log(failoverLine({ chatId, cli, from: from.id, transient }));
    if (!transient) {
      profiles.markRateLimited(cli, from.id);
      // The user may sign in with another account in a terminal, and some CLIs read their login only when they start.
      releaseProcesses(services, address);
    }
    const spent = AGENT_CLIS.filter((each) => profiles.isSpent(each));
    const reset = transient ? { resetText: "" } : quotaReset(said, clock.now());
    const limit = { cli, maker: makerIn(turn.settings.choiceId), ...reset, transient, spent };
    rows.add({ role: "assistant", kind: "error", text: limitPlainText(limit), limit });
    return "";
  }

  log(failoverLine({ chatId, cli, from: from.id, to: to.id }));
  // The user has moved the chat themselves while the turn ran.
  if (chats.currentKey(chat) !== turn.threadKey) {
    rows.addError(`${from.label} hit its limit.`);
    return "";
  }
  switchModels(services, address, { accountId: to.id });
  analytics.track("agent_provider_limit_action_completed", {
    cli,
    operation: "switch_profile",
    success: true,
  });
  // If the message were sent again, finished steps would be done twice.
  const next = isWorkBegun(chat.messages) ? "Send a message" : "Send your message again";
  rows.addError(
    `${from.label} hit its limit, so this chat moved to ${to.label}. ${next} to carry on: the new login starts its own thread and is handed this conversation along with the message.`,
  );
  services.onLoginMoved({ cli, chatId, from: from.label, to: to.label });
  return `${from.label} hit its usage limit. ${CLI_FACTS[cli].label} now uses ${to.label}.`;
}

function loginAfter(profiles: ProfileStore, from: AgentProfile): AgentProfile | null {
  const active = profiles.get(from.cli);
  if (active && active.id !== from.id && profiles.canTakeOver(active)) {
    profiles.markRateLimited(from.cli, from.id);
    return active;
  }
  const moved = profiles.failover(from.cli, from.id);
  return moved.ok ? moved.to : null;
}
