/**
 * Has each finished turn of an agent in a terminal reviewed. No chat could hold the findings, so they go straight back to
 * the agent.
 */
import type { TerminalReview } from "../../common/contract/records/terminals.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { changeReader } from "../outputs/index.ts";
import type { ReviewedSession } from "../terminals/index.ts";
import type { ReviewNeeds } from "./chat-reviews.ts";
import { PeerReviewCoordinator } from "./judge.ts";
import { buildReviewPrompt, changeOf } from "./prompt.ts";
import { REVIEW_TIMEOUT_MS } from "./reviewer-run.ts";

/** Answers the function to call after each turn. It starts a review, unless one is running. */
export async function createSessionReview(
  { clock, home }: Host,
  { clis, turns, projects, memory, skills, keepAwake }: ReviewNeeds,
  session: ReviewedSession,
): Promise<() => Promise<void>> {
  const { repoPath, cwd, branchSlug: branch, closed } = session;
  const choiceId = clis.models.realChoiceId(session.reviewerChoiceId);
  const reader = await changeReader();
  const judge = new PeerReviewCoordinator(nameOf(choiceId));
  const cli = cliOf(choiceId);
  const loginId = cli === session.coderCli ? session.loginId : "";
  let isRunning = false;

  function nameOf(id: string): string {
    const choice = clis.models.findChoice(id);
    return choice ? `${choice.cliLabel} ${choice.label}` : id;
  }

  async function readChange() {
    // Nobody sees such a turn begin, so all that has changed since the agent's start is read.
    const place = { folder: cwd, before: null, since: session.startedAt, toolRows: [] };
    return changeOf(await reader.wholeChange({ git: projects.git, clock, home }, place));
  }

  /** Reviews the agent's change. Undefined when there is nothing new to judge. */
  async function review(): Promise<TerminalReview | undefined> {
    const change = await readChange();
    if (!change.diff.trim() || !judge.isDue(change.diff)) return undefined;
    session.tell({ event: "review-start", round: judge.currentRound + 1 });
    const request = await memory.branchGoal(repoPath, branch);
    const files = change.files.map(({ path }) => path);
    const prompt = buildReviewPrompt({
      change,
      exchange: { request, pasted: [], answer: "", earlier: [] },
      actorName: nameOf(session.coderChoiceId),
      folder: cwd,
      isWhole: true,
      memory: await memory.reviewContext({ repoPath, branch, request, files }),
      rules: cli ? skills.instructionTexts({ cli, cwd, login: clis.logins.envFor(cli, loginId) }) : [],
      previousFindings: judge.previousFindings(),
    });
    const { ok, error, texts } = await turns.cheapPass({
      kind: "terminal-review",
      on: { choiceId, cwd, loginId },
      choiceId,
      effort: clis.models.effortFor(choiceId),
      prompt,
      stop: closed,
      timeoutMs: REVIEW_TIMEOUT_MS,
    });
    const output = texts.join("");
    if (!output.trim()) throw new Error(error || "The reviewer produced nothing.");
    const { action, message, verdict, feedbackPrompt = "" } = judge.processReview(output, { cut: !ok });
    if (action === "UNREADABLE") throw new Error(error || message);
    const isSent = action === "REVISE_ACTOR" && (await session.send(feedbackPrompt));
    return { event: "review-done", action, findings: verdict.issues.length, isSent };
  }

  return async () => {
    if (isRunning) return;
    isRunning = true;
    const rest = keepAwake.noteAgentRun();
    const came = await review().catch(
      (error) => ({ event: "review-error", error: messageOf(error) }) as const,
    );
    if (came && !closed.aborted) session.tell(came);
    rest();
    isRunning = false;
  };
}
