import type { ChatRecord, ComposerSettings } from "../../common/contract/records/chat.ts";
import { LEVELS } from "../../common/rules/approvals/agent-approvals.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { resolveModeId } from "../clis/modes/index.ts";

const TYPES = {
  coderChoiceId: "string",
  reviewerChoiceId: "string",
  coderAuto: "boolean",
  reviewerAuto: "boolean",
  effort: "string",
  reviewerEffort: "string",
  fast: "boolean",
  reviewerFast: "boolean",
  ultrafast: "boolean",
  reviewerUltrafast: "boolean",
  mode: "string",
  accountId: "string",
  approvalLevel: "string",
} satisfies Record<keyof ComposerSettings, string>;

const NAMES = Object.keys(TYPES) as (keyof ComposerSettings)[];

/**
 * What a chat's settings become with those that a composer sent. One that is missing or makes no sense leaves the
 * chat's own. Saving, starting ahead and joining a turn all ask here, so they can't disagree.
 */
export function settingsWith(
  chat: ChatRecord,
  sent: Partial<ComposerSettings> | undefined,
): ComposerSettings {
  const own = (name: keyof ComposerSettings) => typeof sent?.[name] !== TYPES[name];
  const entries = NAMES.map((name) => [name, own(name) ? chat[name] : sent?.[name]]);
  const next: ComposerSettings = Object.fromEntries(entries);

  next.coderChoiceId ||= chat.coderChoiceId;
  next.mode = resolveModeId(next.mode) || chat.mode;
  if (!LEVELS.includes(next.approvalLevel)) next.approvalLevel = chat.approvalLevel;

  if (sent?.ultrafast === true) next.fast = false;
  else if (sent?.fast === true) next.ultrafast = false;
  if (sent?.reviewerUltrafast === true) next.reviewerFast = false;
  else if (sent?.reviewerFast === true) next.reviewerUltrafast = false;

  // A login is one CLI's own folder, at which another CLI must never be pointed.
  if (chat.coderChoiceId && cliOf(chat.coderChoiceId) !== cliOf(next.coderChoiceId)) next.accountId = "";
  return next;
}
