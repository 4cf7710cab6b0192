/** One run of a chat's reviewer, which the chat shows while it works. It has no tools, and so changes nothing. */

import type { ChatAddress, ComposerSettings } from "../../common/contract/records/chat.ts";
import type { ReviewWork, TurnModel } from "../../common/contract/records/chat-message.ts";
import type { TokenUsage } from "../../common/contract/records/usage.ts";
import { cliOf, splitChoiceId } from "../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Analytics } from "../base/analytics.ts";
import type { Clock } from "../base/clock.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Chats } from "../chats/index.ts";
import { type Clis, supportsAuto } from "../clis/index.ts";
import type { KeepAwake } from "../keep-awake/index.ts";
import type { Turns } from "../turns/index.ts";
import { LiveRow } from "./live-row.ts";
import type { Change } from "./prompt.ts";
import { createReviewUsage, WorkingLog } from "./working-log.ts";

export const REVIEW_TIMEOUT_MS = 30 * 60_000;
const REVIEW_FILES_SHOWN = 40;
const OUTSIDE_SHOWN = 5;

export type ReviewerSettings = Pick<
  ComposerSettings,
  "reviewerChoiceId" | "reviewerAuto" | "reviewerEffort" | "reviewerFast" | "reviewerUltrafast"
>;

export interface ReviewerServices {
  chats: Chats;
  clis: Pick<Clis, "models">;
  turns: Pick<Turns, "cheapPass" | "pickReviewer">;
  keepAwake: Pick<KeepAwake, "noteAgentRun">;
  analytics: Analytics;
  clock: Clock;
}

export interface ReviewerTask {
  address: ChatAddress;
  settings: ReviewerSettings;
  prompt: string;
  change: Change;
  /** What the user asked for. */
  request: string;
  /** The closing row of the turn under review. The live row stands under it. */
  anchorId: string;
  stop: AbortSignal;
}

export interface ReviewerOutcome {
  ok: boolean;
  /** The reviewer's whole answer. It may be cut off when `ok` is false. */
  output: string;
  error: string;
  stopped: boolean;
  work?: ReviewWork;
  usage?: TokenUsage;
  model?: TurnModel;
}

/** Never rejects. */
export async function runChatReviewer(
  services: ReviewerServices,
  task: ReviewerTask,
): Promise<ReviewerOutcome> {
  const { chats, turns, keepAwake, analytics, clock } = services;
  const { address, prompt, change, anchorId, stop } = task;
  const rest = keepAwake.noteAgentRun();
  const startedAt = clock.now();
  const scope = shownScope(change);
  const log = new WorkingLog();
  const usage = createReviewUsage();
  const row = new LiveRow(chats, clock, { chatId: address.chatId, anchorId }, log, scope);
  const texts: string[] = [];
  let model: TurnModel | undefined;
  const outcomeOf = ({ ok = false, stopped = false, error = "" }): ReviewerOutcome => ({
    ok,
    stopped,
    error,
    model,
    output: texts.join(""),
    usage: usage.result(),
    work: model && { ...log.snapshot(), ...scope, ms: clock.now() - startedAt },
  });

  try {
    if (isAuto(task.settings)) row.name("Auto");
    const picked = await modelFor(services, task);
    if (stop.aborted) return outcomeOf({ stopped: true });
    model = picked;
    row.name(nameOnRow(model));
    const { choiceId, effort, fast, ultrafast, auto = false } = model;
    const cli = cliOf(choiceId);
    const model_id = splitChoiceId(choiceId)?.model;
    analytics.track("agent_review_started", { cli, model_id, trigger: "user", auto });

    const result = await turns.cheapPass({
      kind: "review",
      on: address,
      choiceId,
      effort,
      fast,
      ultrafast,
      prompt,
      stop,
      timeoutMs: REVIEW_TIMEOUT_MS,
      onEvent(event) {
        usage.add(event);
        if (event.kind === "text") texts.push(event.text);
        if (log.add(event)) row.grew({ atOnce: event.kind === "tool" });
      },
    });
    const cancelled = result.outcome === "stopped";
    if (!result.ok) analytics.track("agent_review_failed", { cli, error_code: "provider", cancelled });
    return outcomeOf({ ...result, stopped: cancelled });
  } catch (error) {
    return outcomeOf({ error: messageOf(error) });
  } finally {
    row.end();
    rest();
  }
}

export function isAuto({ reviewerAuto, reviewerChoiceId }: ReviewerSettings): boolean {
  return reviewerAuto && supportsAuto(cliOf(reviewerChoiceId));
}

/** Auto's pick is kept on the chat, so that the model menu shows it. */
async function modelFor(services: ReviewerServices, task: ReviewerTask): Promise<TurnModel> {
  const { chats, clis } = services;
  const { models } = clis;
  const { settings, address, change, prompt, request, stop } = task;
  const { reviewerChoiceId: choiceId, reviewerEffort, reviewerFast, reviewerUltrafast } = settings;
  const choice = models.findChoice(choiceId);
  const chosen = {
    ...named(services, choiceId),
    effort: models.effortFor(choiceId, reviewerEffort),
    fast: reviewerFast && !reviewerUltrafast && choice?.fast === true,
    ultrafast: reviewerUltrafast && choice?.ultrafast === true,
  };
  if (!isAuto(settings)) return chosen;

  const size = { task: request, files: change.files.map(({ path }) => path), diffChars: prompt.length };
  const { decision, told } = await services.turns.pickReviewer({ address, choiceId, size, stop });
  if (!decision) return { ...chosen, ...told, fast: false, ultrafast: false };
  const now = chats.readChat(address);
  // The user may have picked a reviewer by hand meanwhile.
  if (now?.reviewerAuto && now.reviewerChoiceId === choiceId && !stop.aborted)
    chats.setModels(address, { reviewerChoiceId: decision.choiceId, reviewerEffort: decision.effort });
  return { ...named(services, decision.choiceId), effort: decision.effort, ...told };
}

function named({ clis }: ReviewerServices, choiceId: string): Pick<TurnModel, "choiceId" | "label" | "cli"> {
  const choice = clis.models.findChoice(choiceId);
  return { choiceId, label: choice?.label ?? choiceId, cli: textOf(choice?.cliLabel) };
}

function nameOnRow({ auto, cli, label }: TurnModel): string {
  return cli ? `${auto ? "Auto: " : ""}${cli} ${label}` : "The reviewer";
}

function shownScope({ files, moreFiles, outside }: Change) {
  return {
    files: files.slice(0, REVIEW_FILES_SHOWN).map(({ path }) => path),
    moreFiles: moreFiles + Math.max(0, files.length - REVIEW_FILES_SHOWN),
    outside: outside.slice(0, OUTSIDE_SHOWN),
  };
}
