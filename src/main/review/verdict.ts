/**
 * Reads a reviewer's answer. Only a plain approval may ever count as one: whatever is cut off, negated, hedged or of no
 * known form decides nothing, because an unreviewed change must not read as a reviewed one.
 */
import type { ReviewIssue } from "../../common/contract/records/chat-message.ts";
import { type ChoiceOption, cleanChoices } from "../../common/rules/answers/agent-choices.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  parseJson,
  textOf,
} from "../../common/rules/loose-json.ts";

export interface ReviewVerdict {
  status: "APPROVED" | "CHANGES_REQUESTED" | "UNREADABLE";
  summary: string;
  issues: ReviewIssue[];
  alternatives: Alternative[];
  choices: ChoiceOption[];
  /** The reviewer said that it approves, but listed findings that block. */
  approvedOverBlockers?: true;
}

export interface Alternative {
  approach: string;
  better: boolean;
  why: string;
  tradeoff: string;
}

const NOTHING = { issues: [], alternatives: [], choices: [] };
const APPROVING_STATUS = /^(?:approved?|lgtm)$/i;
/** Anywhere in the answer, since a sentence or a fence may lead up to the verdict. */
const STARTS_VERDICT = /^(?:```\w*\s*)?[{[]|\{\s*"/;
const APPROVAL = /\b(?:approved?|looks good|lgtm|no issues|no findings)\b/gi;
/** What may stand around an approval. Any other word could take it back, or name a fault. */
const PLAIN_WORDS =
  /\b(?:i|we|you|me|us|this|that|it|the|is|are|in|and|to|with|as|for|diff|code|patch|all|here|found|overall|thanks)\b/gi;
const MARKS = /[\s.,:;!*_`'"()-]+/g;

/** `cut`: the run ended badly, so the answer may lack its end. */
export function parseReviewVerdict(answer: string, { cut = false } = {}): ReviewVerdict {
  const text = answer.trim();
  if (!text) return unreadable("The reviewer returned nothing.");

  const written = parseJson(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1));
  if (isFields(written) && written.status && Array.isArray(written.issues))
    return verdictIn(written) ?? unreadable(text);
  if (cut || STARTS_VERDICT.test(text)) return unreadable(text);

  if (/change|critical issue/i.test(text)) {
    const issue = { severity: "WARNING", file: "", line: null, issue: text, suggestion: "Review feedback" };
    return { ...NOTHING, status: "CHANGES_REQUESTED", summary: text, issues: [issue] };
  }
  const others = text.replaceAll(APPROVAL, "");
  const isPlain = others.replaceAll(PLAIN_WORDS, "").replaceAll(MARKS, "") === "";
  return others !== text && isPlain ? { ...NOTHING, status: "APPROVED", summary: text } : unreadable(text);
}

/** Null when it asks for changes and names none. */
function verdictIn({ status, summary, issues, alternatives, choices }: Fields): ReviewVerdict | null {
  const verdict = {
    summary: textOf(summary).trim(),
    issues: listOf(issues).flatMap(issueIn),
    alternatives: listOf(alternatives).filter(isFields).map(alternativeIn),
    choices: cleanChoices(choices) ?? [],
  };
  if (APPROVING_STATUS.test(textOf(status).trim())) return { ...verdict, status: "APPROVED" };
  if (verdict.issues.length === 0) {
    if (!verdict.summary) return null;
    verdict.issues.push({ severity: "WARNING", issue: verdict.summary });
  }
  return { ...verdict, status: "CHANGES_REQUESTED" };
}

/** Takes a finding in any form, also in the reviewer's own fields: without it, the rest might approve. */
function issueIn(given: unknown): ReviewIssue[] {
  const { severity, file, line, ...words } = isFields(given) ? given : fieldsOf({ issue: given });
  const [title, impact, issue, suggestion] = ["title", "impact", "issue", "suggestion"].map((name) =>
    textOf(words[name]).trim(),
  );
  const found = {
    severity: textOf(severity).trim(),
    file: textOf(file).trim(),
    line: numberOf(Number(line)) || null,
    title,
    impact,
    suggestion,
    issue: issue || title ? issue : Object.values(words).map(textOf).join(" ").trim(),
  };
  return [found.severity, found.file, title, found.issue].some(Boolean) ? [found] : [];
}

function alternativeIn({ approach, better, why, tradeoff }: Fields): Alternative {
  return {
    approach: textOf(approach).trim(),
    better: better === true,
    why: textOf(why).trim(),
    tradeoff: textOf(tradeoff).trim(),
  };
}

function unreadable(summary: string): ReviewVerdict {
  return { ...NOTHING, status: "UNREADABLE", summary };
}
