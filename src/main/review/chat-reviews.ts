/**
 * Has each finished turn of a chat reviewed, one after another, and saves what came of it. A review only reports: its
 * findings reach the agent when the user sends them.
 */
import type { Done } from "../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage, ReviewMessage } from "../../common/contract/records/chat-message.ts";
import { choicesFence } from "../../common/rules/answers/agent-choices.ts";
import { GO_ON } from "../../common/rules/chats/going-on.ts";
import { opensTurn } from "../../common/rules/chats/turns.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { looksSignedOut, refusingMaker, signedOutNotice } from "../../common/rules/clis/agent-signed-out.ts";
import { reviewCard } from "../../common/rules/review/review-card.ts";
import { endingOf } from "../../common/rules/review/review-log.ts";
import { within } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { attempt } from "../base/thrown.ts";
import type { Chats } from "../chats/index.ts";
import type { Clis } from "../clis/index.ts";
import type { KeepAwake } from "../keep-awake/index.ts";
import type { Memory } from "../memory/index.ts";
import type { Notifications } from "../notifications/index.ts";
import type { changeReader, TurnSnapshot } from "../outputs/index.ts";
import { memoryBranchOf, type Projects } from "../projects/index.ts";
import type { Skills } from "../skills/index.ts";
import type { Turn, Turns } from "../turns/index.ts";
import { PeerReviewCoordinator, type ReviewDecision } from "./judge.ts";
import { buildReviewPrompt, type Change, changeOf, type Exchange, lastExchange } from "./prompt.ts";
import { isAuto, type ReviewerOutcome, type ReviewerSettings, runChatReviewer } from "./reviewer-run.ts";
import { clockOf, describeReviewDecision, type Ending, reviewEndingText } from "./texts.ts";
import { parseReviewVerdict } from "./verdict.ts";

/** How long a message may be held back while its repositories are read for the review. */
const REVIEW_SNAPSHOT_LIMIT_MS = 30_000;
const COULD_NOT_RUN = "Review could not run";
const VERDICT_EVENT = {
  PROCEED: "verified",
  REVISE_ACTOR: "changes_requested",
  ESCALATE_TO_USER: "escalated",
  UNREADABLE: "unreadable",
} as const;

export interface ReviewNeeds extends Pick<Notifications, "notifyAgentChat"> {
  chats: Chats;
  clis: Clis;
  turns: Turns;
  projects: Pick<Projects, "git">;
  memory: Pick<Memory, "reviewContext" | "branchGoal">;
  skills: Pick<Skills, "instructionTexts">;
  keepAwake: Pick<KeepAwake, "noteAgentRun">;
}

/** From where a turn's change is read. */
interface Start {
  /** The files before the turn, or when the work on which it reports was left to itself in the background. */
  before: Promise<TurnSnapshot | null>;
  /** The rows of the requests that the change answers. */
  requests: string[];
}

/** A finished turn as it ended, so that a review which has to wait still judges this turn and no later one. */
interface FinishedTurn {
  address: ChatAddress;
  settings: ReviewerSettings;
  /** The closing row. */
  anchorId: string;
  actorName: string;
  askedAt: number;
  folder: string;
  exchange: Exchange;
  start: Start;
  change: Promise<Change>;
}

/** What is remembered of a chat's reviews. After a restart all of it begins anew. */
interface ReviewedChat {
  /** The repositories beside the chat's folder that its turns worked in. */
  outside: Parameters<ChangeReader["rememberOutside"]>[0];
  /** The start of the turn whose review gave no verdict, for a second try. May hold megabytes of files. */
  unjudged: Start | null;
  /** The start of the turn that failed last, for the turn that goes on with its work. */
  brokenOff: Start | null;
  /** The change that is being read. The next turn must not add to it. */
  reading: Promise<unknown>;
  /** The reviews that run or wait, in order. The key stops the review. */
  reviews: Map<AbortController, FinishedTurn>;
  last: Promise<void>;
  rounds?: Rounds;
}

interface Rounds {
  /** Names the reviewer, the folder and the branch. When one of them changes, the rounds begin anew. */
  key: string;
  judge: PeerReviewCoordinator;
  reviewerName: string;
}

type ChangeReader = Awaited<ReturnType<typeof changeReader>>;

export function createChatReviews(host: Host, needs: ReviewNeeds, reader: ChangeReader) {
  const { clock, home, analytics } = host;
  const { chats, clis, turns, projects, memory, skills, keepAwake, notifyAgentChat } = needs;
  const { models } = clis;
  const surroundings = { git: projects.git, clock, home };
  const services = { chats, clis, turns, keepAwake, analytics, clock };
  const reviewed = new Map<string, ReviewedChat>();
  const leftFiles = reader.createLeftFiles(turns);

  function stateOf(chatId: string): ReviewedChat {
    const known = reviewed.get(chatId);
    const state = known ?? {
      outside: [],
      unjudged: null,
      brokenOff: null,
      reviews: new Map<AbortController, FinishedTurn>(),
      reading: Promise.resolve(),
      last: Promise.resolve(),
    };
    reviewed.set(chatId, state);
    return state;
  }

  async function snapshot(turn: Turn): Promise<TurnSnapshot | null> {
    const { address, chat } = turn;
    const { reading } = stateOf(address.chatId);
    const [before] = await Promise.all([
      filesNow(address, chat),
      within(clock, REVIEW_SNAPSHOT_LIMIT_MS, reading, null),
    ]);
    return before;
  }

  /** The chat's files as they are, or as they were at `at`, a moment ago. */
  function filesNow({ repoPath, chatId }: ChatAddress, chat: ChatRecord, at?: number) {
    const { outside } = stateOf(chatId);
    const limitMs = REVIEW_SNAPSHOT_LIMIT_MS;
    return reader.snapshotWithin(surroundings, turns.folderOf(repoPath, chat), { at, outside, limitMs });
  }

  /** Called at a turn's end. Answers a function that starts its review, for when the chat is idle. */
  function end(turn: Turn, chat: ChatRecord, found: TurnSnapshot | null, { isWell }: { isWell: boolean }) {
    const { address } = turn;
    const state = stateOf(address.chatId);
    const begun = turn.message.shown === GO_ON ? state.brokenOff : null;
    const told = leftFiles.toldBy(turn);
    const before = leftFiles.of(told).then(async (left) => left ?? (await begun?.before) ?? found);
    const requests = [...(begun?.requests ?? []), ...told.map(({ rowId }) => rowId)];
    state.brokenOff = isWell ? null : { before, requests: [...requests, turn.userRowId] };
    void leftFiles.leave(turn, Promise.resolve(isWell ? found : null), () =>
      filesNow(address, chat, clock.now()),
    );
    if (!isWell) return async () => {};
    const finished = finish(address, chat, turn.chat, { before, requests });
    return () => review(finished);
  }

  /** Begins to read what the newest turn has changed. */
  function finish(address: ChatAddress, chat: ChatRecord, settings: ReviewerSettings, start: Start) {
    const state = stateOf(address.chatId);
    const { messages } = chat;
    const asked = messages.findLastIndex(opensTurn);
    const closing = messages.findLast((message) => message.kind === "meta");
    const folder = turns.folderOf(address.repoPath, chat);
    const askedAt = messages[asked]?.at ?? 0;
    const toolRows = messages.slice(asked + 1).filter((message) => message.kind === "tool");
    const change = start.before
      .then(async (before) => {
        const elsewhere = await reader.writtenElsewhere(
          { chats, turns, home },
          address,
          before?.at ?? askedAt,
        );
        return reader.wholeChange(surroundings, { folder, before, since: askedAt, toolRows, elsewhere });
      })
      .then((repositories) => {
        const outside = repositories.filter((repository) => repository.outside);
        state.outside = reader.rememberOutside(state.outside, outside);
        return changeOf(repositories);
      });
    // Keeps only the end of the reading and not the change, which may hold megabytes.
    state.reading = change.then(
      () => {},
      () => {},
    );
    const { cli = "", label = "the agent" } = closing?.model ?? {};
    const turn: FinishedTurn = {
      address,
      settings,
      folder,
      askedAt,
      start,
      change,
      anchorId: closing?.id ?? "",
      actorName: `${cli} ${label}`.trim(),
      exchange: lastExchange(chat, start.requests, (path) => masked(address, chats.readPaste(path))),
    };
    return turn;
  }

  /** Resolves when the review is over, and never rejects. */
  function review(turn: FinishedTurn): Promise<void> {
    const { chatId } = turn.address;
    const state = stateOf(chatId);
    const stop = new AbortController();
    const work = turns.work.begin({ chatId, kind: "review", errands: [] });
    state.reviews.set(stop, turn);
    state.last = state.last
      .then(() => reviewNow(turn, state, stop.signal))
      .catch((error) => {
        const text = `The review could not run: ${masked(turn.address, messageOf(error))}`;
        chats.addRow(turn.address, { role: "assistant", kind: "error", text });
        notifyAgentChat(turn.address, "question", text, COULD_NOT_RUN);
      })
      .finally(() => {
        state.reviews.delete(stop);
        turns.work.close(work, { isTold: true });
      });
    return state.last;
  }

  async function reviewNow(turn: FinishedTurn, state: ReviewedChat, stop: AbortSignal): Promise<void> {
    const { address, settings, anchorId, folder, actorName } = turn;
    const change = await turn.change;
    const chat = chats.readChat(address);
    if (!chat || !isStillThere(turn) || !change.diff.trim()) return;
    const rounds = roundsOf(state, chat, settings, folder);
    if (!rounds.judge.isDue(change.diff)) return;

    const cli = cliOf(settings.reviewerChoiceId);
    const login = clis.logins.envFor(cli, cli === cliOf(chat.coderChoiceId) ? chat.accountId : "");
    const branch = memoryBranchOf(chat, folder);
    // A message may be no more than a picture.
    const request = turn.exchange.request || (await memory.branchGoal(address.repoPath, branch));
    const exchange = { ...turn.exchange, request };
    const hadSnapshot = [...((await turn.start.before)?.repos.values() ?? [])].some(Boolean);
    const prompt = buildReviewPrompt({
      change,
      exchange,
      actorName,
      folder,
      isWhole: !hadSnapshot,
      memory: await memory.reviewContext({
        repoPath: address.repoPath,
        branch,
        request,
        files: change.files.map(({ path }) => path),
      }),
      rules: cli ? skills.instructionTexts({ cli, cwd: folder, login }) : [],
      previousFindings: rounds.judge.previousFindings(),
    });
    const outcome = await runChatReviewer(services, {
      address,
      settings,
      prompt,
      change,
      request,
      anchorId,
      stop,
    });
    if (!isStillThere(turn)) return;
    const ending = endingFor(outcome);
    state.unjudged = ending ? turn.start : null;
    // If the review was not stopped by the user, the signal's reason says by what.
    outcome.error = masked(address, typeof stop.reason === "string" ? stop.reason : outcome.error);
    const draft = ending ? endingRow(rounds, outcome, ending) : verdictRow(rounds, outcome, changeFrom(turn));
    const row = chats.addRow(address, { ...draft, changeFrom: changeFrom(turn) });
    const news = row?.kind === "review" && newsOf(row);
    if (news) notifyAgentChat(address, "question", "", news);
  }

  /** Whether the reviewed turn is still in the chat, as the user may have deleted it. */
  function isStillThere({ address, anchorId }: FinishedTurn): boolean {
    return chats.readChat(address)?.messages.some(({ id }) => id === anchorId) ?? false;
  }

  /** The text with its secrets masked. If that isn't possible, a sentence takes its place. */
  function masked(address: ChatAddress, text: string): string {
    return attempt(() => turns.redactorFor(address)(text)) ?? "The chat's variables could not be read.";
  }

  function roundsOf(
    state: ReviewedChat,
    { branchSlug }: ChatRecord,
    settings: ReviewerSettings,
    folder: string,
  ): Rounds {
    const { reviewerChoiceId } = settings;
    const choice = models.findChoice(reviewerChoiceId);
    // Auto's picks change from one review to the next, and are one reviewer all the same.
    const name = isAuto(settings) ? "Auto" : (choice?.label ?? reviewerChoiceId);
    const reviewerName = `${choice?.cliLabel ?? ""} ${name}`.trim();
    const key = JSON.stringify([isAuto(settings) ? reviewerName : reviewerChoiceId, folder, branchSlug]);
    if (state.rounds?.key !== key)
      state.rounds = {
        key,
        reviewerName,
        judge: new PeerReviewCoordinator(reviewerName),
      };
    return state.rounds;
  }

  function endingRow({ reviewerName }: Rounds, outcome: ReviewerOutcome, ending: Ending): ReviewDraft {
    const { work, usage, model } = outcome;
    const cli = cliOf(model?.choiceId ?? "");
    const signedOut = (ending === "failed" && looksSignedOut(outcome.error) && cli) || undefined;
    const refusedBy = refusingMaker(outcome.error, model?.choiceId ?? "");
    const error = signedOut ? signedOutNotice(signedOut, refusedBy) : outcome.error;
    return {
      role: "assistant",
      kind: "review",
      name: reviewerName,
      ending,
      signedOut,
      work,
      usage,
      model: usage && model,
      text: reviewEndingText(ending, error, reviewerName),
    };
  }

  /** The time of the reviewed turn. Empty for the newest turn, right under which the review stands. */
  function changeFrom({ address, askedAt }: FinishedTurn): string {
    const newest = chats.readChat(address)?.messages.findLast(opensTurn)?.at ?? 0;
    return newest > askedAt ? clockOf(askedAt) : "";
  }

  function verdictRow(rounds: Rounds, outcome: ReviewerOutcome, askedAt: string): ReviewDraft {
    const { reviewerName, judge } = rounds;
    const { work, usage, model, output, ok } = outcome;
    const decision = judge.processReview(output, { cut: !ok });
    const { action, verdict, stuck, feedbackPrompt } = decision;
    analytics.track("agent_review_completed", {
      cli: cliOf(model?.choiceId ?? ""),
      duration_ms: work?.ms ?? 0,
      verdict: VERDICT_EVENT[action],
      issue_count: verdict.issues.length,
    });
    return {
      role: "assistant",
      kind: "review",
      name: reviewerName,
      work,
      usage,
      model: usage && model,
      text: [
        describeReviewDecision(decision, reviewerName),
        askedAt && `_Judged the change from ${askedAt}._`,
        // The options stand last, because the chat makes buttons of them.
        optionsOf(decision),
      ]
        .filter(Boolean)
        .join("\n\n"),
      review: { action, summary: verdict.summary, issues: stuck ?? verdict.issues },
      feedback: feedbackPrompt,
    };
  }

  function reviewAgain(address: ChatAddress): Done {
    const chat = chats.readChat(address);
    const last = chat?.messages.at(-1);
    const refusal = (error: string) => ({ ok: false, error }) as const;
    if (!chat) return refusal("That chat is gone.");
    if (!hasReviewer(chat)) return refusal("This chat has no reviewer. Pick one in the model menu.");
    if (turns.isAnswering(address.chatId))
      return refusal("The agent is still working. Try again when it is done.");
    if (stateOf(address.chatId).reviews.size > 0) return refusal("A review is already running.");
    if (last?.kind !== "review" || !endingOf(last) || last.retried)
      return refusal("There is no unfinished review to run again.");

    chats.patchRow(address, last.id, { retried: true });
    const start = stateOf(address.chatId).unjudged ?? { before: Promise.resolve(null), requests: [] };
    void review(finish(address, chat, chat, start));
    return { ok: true };
  }

  /** Stops the running review and answers whether there was one. Reviews that wait behind it go on. */
  function stopCurrent(chatId: string): boolean {
    const [current] = reviewed.get(chatId)?.reviews.keys() ?? [];
    current?.abort();
    return current !== undefined;
  }

  function stopAllOf(chatId: string, why?: string): boolean {
    const stops = [...(reviewed.get(chatId)?.reviews.keys() ?? [])];
    for (const stop of stops) stop.abort(why);
    return stops.length > 0;
  }

  /**
   * Called when messages were taken out of the chat. Reviews of them are stopped. If a review was among them,
   * its change counts as new.
   */
  function cut(chatId: string, dropped: readonly ChatMessage[]): void {
    const state = reviewed.get(chatId);
    if (!state) return;
    // A message that went on with a failed turn and failed too is sent again, and still needs its start.
    if (dropped.find(opensTurn)?.text !== GO_ON) state.brokenOff = null;
    for (const [stop, { anchorId }] of state.reviews)
      if (dropped.some(({ id }) => id === anchorId)) stop.abort();
    if (dropped.some(({ kind }) => kind === "review")) state.rounds = undefined;
  }

  return {
    snapshot,
    end,
    reviewAgain,
    stopCurrent,
    stopAllOf,
    cut,
    forget(chatId: string): void {
      stopAllOf(chatId);
      reviewed.delete(chatId);
    },
    /** Stops all reviews. Resolves when they have saved how they ended. */
    async stopEvery(): Promise<void> {
      for (const chatId of reviewed.keys()) stopAllOf(chatId, "Tamsel closed and stopped the review.");
      await Promise.all([...reviewed.values()].map(({ last }) => last));
    },
  };
}

type ReviewDraft = Omit<ReviewMessage, "id" | "at">;

function hasReviewer({ reviewerChoiceId }: ReviewerSettings): boolean {
  return reviewerChoiceId.trim() !== "";
}

/** The title of a notice. None for an approval, nor for what the user has stopped. */
function newsOf(row: ReviewMessage): string {
  if (row.ending === "stopped") return "";
  if (row.ending) return row.ending === "timeout" ? "Review did not finish" : COULD_NOT_RUN;
  const { action, label } = reviewCard(row);
  return action === "PROCEED" ? "" : `Review: ${label[0]!.toLowerCase()}${label.slice(1)}`;
}

/** Why there is no verdict. Empty when there is one: a run that was cut off may have finished its answer before. */
function endingFor({ ok, stopped, error, output }: ReviewerOutcome): Ending | "" {
  if (stopped) return "stopped";
  const isWhole = ok
    ? output.trim() !== ""
    : parseReviewVerdict(output, { cut: true }).status !== "UNREADABLE";
  if (isWhole) return "";
  return error === "timeout" ? "timeout" : "failed";
}

function optionsOf({ action, verdict }: ReviewDecision): string {
  return action !== "UNREADABLE" && verdict.choices.length > 0 ? choicesFence(verdict.choices) : "";
}
