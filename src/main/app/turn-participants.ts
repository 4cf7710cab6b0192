import type { AgentBrowser } from "../agent-browser/index.ts";
import type { AnalyticsDomain } from "../analytics/index.ts";
import type { Attachments } from "../attachments/index.ts";
import type { Connectors } from "../connectors/index.ts";
import type { Context } from "../context/index.ts";
import type { Helpers } from "../helpers/index.ts";
import type { Jobs } from "../jobs/index.ts";
import type { KeepAwake } from "../keep-awake/index.ts";
import type { Mac } from "../mac/index.ts";
import type { Memory } from "../memory/index.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Outputs } from "../outputs/index.ts";
import type { Plans } from "../plans/index.ts";
import type { ProjectChanges } from "../project-changes/index.ts";
import type { Reviews } from "../review/index.ts";
import type { Schedules } from "../schedules/index.ts";
import type { Skills } from "../skills/index.ts";
import type { Suggestions } from "../suggestions/index.ts";
import type { Tools } from "../tools/index.ts";
import type { TurnParticipant, Turns } from "../turns/index.ts";
import type { Usage } from "../usage/index.ts";

interface Takers {
  analytics: AnalyticsDomain;
  turns: Turns;
  memory: Memory;
  context: Context;
  keepAwake: KeepAwake;
  notifications: Notifications;
  usage: Usage;
  helpers: Helpers;
  jobs: Jobs;
  plans: Plans;
  outputs: Outputs;
  attachments: Attachments;
  skills: Skills;
  reviews: Reviews;
  suggestions: Suggestions;
  schedules: Schedules;
  connectors: Connectors;
  agentBrowser: AgentBrowser;
  mac: Mac;
  tools: Tools;
  projectChanges: ProjectChanges;
}

/**
 * Everyone who takes part in a chat's turns. The order here is the order of their texts in front of a message, of
 * their rows at a turn's end, and of their work after it.
 */
export function turnParticipants(domains: Takers): TurnParticipant[] {
  const own = domains.turns.participants;
  return [
    domains.projectChanges.participants.heldFolders,
    own.autoChoice,
    domains.tools.participant,
    domains.connectors.participant,
    domains.agentBrowser.participant,
    domains.mac.participant,
    domains.jobs.participant,
    domains.plans.participant,
    domains.memory.participant,
    domains.skills.participants.guides,
    own.briefing,
    domains.projectChanges.participants.moveNote,
    domains.context.participants.note,
    own.chatNotes,
    domains.skills.participants.namedSkills,
    domains.attachments.participant,
    own.streamedWords,
    own.liveJoin,
    own.approvalRows,
    domains.helpers.participant,
    domains.schedules.participant,
    own.codexContext,
    own.threadRecord,
    own.nextLogin,
    own.naming,
    domains.outputs.participant,
    // The review reads what this turn has changed, so it comes before a long chat's thread is replaced.
    domains.reviews.participant,
    domains.context.participants.keeper,
    own.sideAnswers,
    domains.suggestions.participant,
    domains.keepAwake.participant,
    domains.notifications.participant,
    domains.usage.participant,
    domains.analytics.participant,
  ];
}
