/** What becomes of a reviewed change: it may proceed, goes back for fixes, or is handed to the user. */
import { createHash } from "node:crypto";
import type { ReviewIssue, ReviewMessage } from "../../common/contract/records/chat-message.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { parseReviewVerdict, type ReviewVerdict } from "./verdict.ts";

/** How often one change is reviewed. An edited change is a new one, so a chat as a whole has no limit. */
const MAX_REVIEW_ROUNDS = 2;
/** A point that was raised so often has been fixed twice without success. */
const STUCK_AFTER = 3;
const MAX_PREVIOUS_FINDINGS = 10;
const MAX_FINDING_CHARS = 300;

export interface ReviewDecision {
  action: NonNullable<ReviewMessage["review"]>["action"];
  /** For the user. */
  message: string;
  verdict: ReviewVerdict;
  /** The findings that keep coming back, when that is why the user is asked. */
  stuck?: ReviewIssue[];
  /** What the agent is sent when the user wants the findings fixed. */
  feedbackPrompt?: string;
}

/** Remembers one agent's reviews, because a finding counts by how often it came back. */
export class PeerReviewCoordinator {
  /** How often the present change has been reviewed so far. */
  currentRound = 0;
  /** Whether the present change has its final decision. */
  isComplete = false;
  /** Whether small points still ask for another round. */
  nitsBlock = true;
  readonly #reviewerName: string;
  readonly #seenIssues = new Map<string, number>();
  #latest: ReviewIssue[] = [];
  #diffHash = "";
  #hasAskedForChanges = false;

  constructor(reviewerName: string) {
    this.#reviewerName = reviewerName;
  }

  /**
   * Whether the change needs a review. The same one is reviewed again only while it is undecided. After
   * changes were once requested, small points no longer block.
   */
  isDue(diff: string): boolean {
    const diffHash = createHash("sha1").update(diff).digest("hex");
    if (diffHash === this.#diffHash) return !this.isComplete && this.currentRound < MAX_REVIEW_ROUNDS;
    this.#diffHash = diffHash;
    this.currentRound = 0;
    this.isComplete = false;
    if (this.#hasAskedForChanges) this.nitsBlock = false;
    return true;
  }

  /** The findings of the last readable review, for the next prompt. */
  previousFindings(): string[] {
    return this.#latest.slice(0, MAX_PREVIOUS_FINDINGS).map((found) => {
      const text = clip(oneLine(evidenceOf(found)), MAX_FINDING_CHARS, "[...]");
      return `• [${found.severity || "NOTE"}]${placeOf(found)}: ${text}`;
    });
  }

  processReview(answer: string, how?: { cut: boolean }): ReviewDecision {
    this.currentRound++;
    const verdict = parseReviewVerdict(answer, how);
    if (verdict.status === "UNREADABLE") {
      const message = "The review did not come back in a form Tamsel could read, so nothing was decided.";
      return { action: "UNREADABLE", message, verdict };
    }

    for (const found of verdict.issues) this.#count(found);
    this.#latest = verdict.issues;
    const blocking = verdict.issues.filter(({ severity }) => this.nitsBlock || rankSeverity(severity) > 1);
    // An approval with blocking findings is none.
    if (verdict.status === "APPROVED" && blocking.length > 0)
      Object.assign(verdict, { status: "CHANGES_REQUESTED", approvedOverBlockers: true });
    return this.#decide(verdict, blocking);
  }

  #decide(verdict: ReviewVerdict, blocking: ReviewIssue[]): ReviewDecision {
    this.isComplete = true;
    if (blocking.length === 0) {
      const message =
        verdict.issues.length > 0
          ? "Nothing left that asks for another round; the remaining notes are nits."
          : "Diff approved by peer reviewer.";
      return { action: "PROCEED", message, verdict };
    }
    const feedbackPrompt = this.#fixList(blocking);
    if (blocking.every(({ timesRaised = 0 }) => timesRaised >= STUCK_AFTER)) {
      const points =
        blocking.length === 1
          ? "The same point has come back"
          : `The same ${blocking.length} points keep coming back`;
      const message = `${points} after being fixed${blocking.length === 1 ? " twice" : ""}. Worth a look yourself.`;
      return { action: "ESCALATE_TO_USER", message, verdict, stuck: blocking, feedbackPrompt };
    }
    if (this.currentRound >= MAX_REVIEW_ROUNDS) {
      const message = `This change has been reviewed ${MAX_REVIEW_ROUNDS} times and these findings are still open, so the reviewer is handing it to you.`;
      return { action: "ESCALATE_TO_USER", message, verdict, feedbackPrompt };
    }
    this.isComplete = false;
    this.#hasAskedForChanges = true;
    return { action: "REVISE_ACTOR", message: "", verdict, feedbackPrompt };
  }

  #count(found: ReviewIssue): void {
    const fingerprint = fingerprintIssue(found);
    found.timesRaised = (this.#seenIssues.get(fingerprint) ?? 0) + 1;
    found.repeated = found.timesRaised > 1;
    this.#seenIssues.set(fingerprint, found.timesRaised);
  }

  #fixList(blocking: ReviewIssue[]): string {
    const lines = blocking.map((found, index) => {
      const raised = found.repeated ? ` (raised ${found.timesRaised} times, still open)` : "";
      const fix = found.suggestion ? ` (Fix: ${found.suggestion})` : "";
      return `${index + 1}. [${found.severity || "NOTE"}]${placeOf(found)}${raised}: ${evidenceOf(found)}${fix}`;
    });
    return [
      `Peer review by ${this.#reviewerName} for round ${this.currentRound} requested the following fixes:\n`,
      ...lines,
      "\nPlease update your code in the worktree to address these issues.",
    ].join("\n");
  }
}

/** From 1 for a small point to 3 for one that must be fixed. A reviewer may use words of its own. */
export function rankSeverity(severity = ""): number {
  if (/crit|block|high|major|sev1/i.test(severity)) return 3;
  if (/warn|medium|moderate|should/i.test(severity)) return 2;
  return /nit|low|minor|info|style|trivial/i.test(severity) ? 1 : 2;
}

/** A finding is known by its evidence and not its title, so that a reworded one is still the same. */
export function fingerprintIssue(found: ReviewIssue): string {
  const words = evidenceOf(found)
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N} ]+/gu, " ")
    .split(/\s+/)
    .filter(Boolean);
  return `${(found.file ?? "").trim().toLowerCase()}::${words.slice(0, 8).join(" ")}`;
}

/** The note is not counted in the limit. */
export function clip(text: string, limit: number, note: string): string {
  return text.length > limit ? `${text.slice(0, limit)}\n${note}` : text;
}

function evidenceOf({ issue, title }: ReviewIssue): string {
  return issue || title || "";
}

function placeOf({ file, line }: ReviewIssue): string {
  return file ? ` ${file}${line ? `:${line}` : ""}` : "";
}
