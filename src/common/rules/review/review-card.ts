/** The short form of a saved review, as its card shows it. */
import type { ReviewIssue, ReviewMessage } from "../../contract/records/chat-message.ts";

type Action = NonNullable<ReviewMessage["review"]>["action"];

export interface ReviewCard {
  action: Action;
  label: string;
  summary: string;
  findings: ShownFinding[];
}

export interface ShownFinding {
  title: string;
  impact: string;
  priority: "Important" | "Worth fixing" | "Small detail";
  file: string;
  /** 0 for none. */
  line: number;
}

const MAX_TITLE_CHARS = 180;
/** A finding as the text of a review lists it: its number and severity, its place, and the evidence below. */
const WRITTEN_FINDING =
  /\*\*\d+\. (Critical|Warning|Nit|Note|High|Medium|Low)\*\*(?: in `([^`]+)`)?[^\n]*\n(.*?)(?=\n\n\*\*\d+\. |\n\n\*\*Other ways considered|$)/gis;

export function reviewCard(message: ReviewMessage): ReviewCard {
  // Reviews from before the record was saved are read back from their words.
  const {
    action,
    issues = [],
    summary = "",
  } = message.review ?? {
    action: writtenAction(message.text),
    issues: writtenFindings(message.text),
  };
  const findings = issues.map(shownFinding).filter(({ title }) => title !== "");
  return {
    action,
    findings,
    label: labelOf(action, findings.length),
    summary: plain(summary) || usualSummary(action, findings.length),
  };
}

function labelOf(action: Action, count: number): string {
  if (action === "PROCEED") return "Review complete";
  if (action === "ESCALATE_TO_USER") return "Your decision needed";
  if (action === "REVISE_ACTOR") return `${count || "Some"} ${count === 1 ? "thing" : "things"} to fix`;
  return "Review needs a closer look";
}

function usualSummary(action: Action, count: number): string {
  if (action === "PROCEED")
    return count > 0 ? "No blocking issues. The reviewer left these notes." : "The reviewer found no issues.";
  if (action === "UNREADABLE") return "Open the full review to read what the reviewer returned.";
  return "You can ask the agent to fix these, or use its earlier options.";
}

function shownFinding({ severity, title, impact, issue, file, line }: ReviewIssue): ShownFinding {
  const level = String(severity ?? "").toLowerCase();
  const isMiddle = /warning|medium/.test(level) && "Worth fixing";
  return {
    title: plain(title) || firstSentence(issue),
    impact: plain(impact),
    priority: /critical|high/.test(level) ? "Important" : isMiddle || "Small detail",
    file: String(file ?? ""),
    line: Math.max(0, Number(line) || 0),
  };
}

function firstSentence(text: string | undefined): string {
  const [sentence = ""] = /^.*?[.!?](?=\s|$)|^.*/.exec(plain(text)) ?? [];
  return sentence.length > MAX_TITLE_CHARS
    ? `${sentence.slice(0, MAX_TITLE_CHARS - 3).trimEnd()}...`
    : sentence;
}

function plain(text: unknown): string {
  return String(text ?? "")
    .replaceAll(/\*\*|__|`/g, "")
    .replaceAll(/\s+/g, " ")
    .trim();
}

function writtenAction(text: string): Action {
  if (/changes requested|things? to fix/i.test(text)) return "REVISE_ACTOR";
  if (/over to you/i.test(text)) return "ESCALATE_TO_USER";
  return /\bapproved\b/i.test(text) ? "PROCEED" : "UNREADABLE";
}

function writtenFindings(text: string): ReviewIssue[] {
  return [...text.matchAll(WRITTEN_FINDING)].map(([, severity, place = "", body = ""]) => {
    const [, file = place, line = ""] = /^(.*):(\d+)$/.exec(place) ?? [];
    return { severity, file, line: Number(line), issue: body.split(/^Fix:/m)[0]!.trim() };
  });
}
