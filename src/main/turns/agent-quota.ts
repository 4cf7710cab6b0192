/** No CLI tells of a spent allowance or a busy service by its exit code, so both are recognised by their words. */
import type { LimitFacts } from "../../common/contract/records/chat-message.ts";
import { resetTime } from "../../common/rules/clis/reset-time.ts";
import { resetWords } from "../base/region-time.ts";

const QUOTA_MESSAGE = "This login has hit its usage limit.";
const BUSY_MESSAGE = "The service is busy right now.";

const QUOTA_ERROR_PATTERNS = [
  /rate[_\s-]?limit/i,
  // Not the line or column in a stack trace.
  /(?<!\d:)\b429\b(?!:\d)/,
  /insufficient[_\s-]?(?:quota|balance)/i,
  /quota[_\s-]?exceeded|exceeded your current quota/i,
  /free usage exceeded/i,
  /you have reached your .* limit/i,
  /usage[_\s-]?limit[_\s-]?reached/i,
  /usage credit limit reached/i,
  /spend limit reached/i,
  /you['’]?ve hit your\b[^.\n]*\b(?:limit|budget)/i,
  /you hit your spend cap/i,
  /you['’]?ve reached your\b[^.\n]*\busage limit/i,
  /credit balance is too low/i,
  /\bout of (?:(?:extra )?usage|credits)\b/i,
  /overloaded[_\s-]?error/i,
  /\b529 overloaded/i,
  /^\s*overloaded\W*$/i,
  /\bmodel is at capacity\b/i,
  /resource[_\s-]?exhausted/i,
  /too many requests/i,
];

const SPENT_WORDING =
  /hit your|usage[_\s-]?limit|limit reached|quota|credit|insufficient balance|spend|budget|exhausted|\bresets?\b|try again (?:at|in)\b(?! a moment)/i;
const BUSY_WORDING = /overloaded|at capacity|\b529\b|\b429\b|too many requests/i;

const PHRASE_STOPS = String.raw`\n.()·—–,;|`;
const PHRASE = `[^${PHRASE_STOPS}]{1,40}?`;
const PHRASE_END = String.raw`\s*(?:[${PHRASE_STOPS}]|$)`;
const RESETS = new RegExp(String.raw`\bresets\s+(${PHRASE})${PHRASE_END}`, "i");
const TRY_AGAIN = new RegExp(String.raw`\btry again\s+((?:at|in)\s+${PHRASE})${PHRASE_END}`, "i");

export function isQuotaError(text: string): boolean {
  return QUOTA_ERROR_PATTERNS.some((pattern) => pattern.test(text));
}

/** A busy service recovers by itself in a moment. A spent allowance doesn't. */
export function isTransientLimit(text: string): boolean {
  return isQuotaError(text) && BUSY_WORDING.test(text) && !SPENT_WORDING.test(text);
}

/** When the limit lifts, on this computer's clock. Words that name no time stand as they are; empty when there are none. */
export function quotaReset(text: string, now: number): Pick<LimitFacts, "resetText" | "resetsAt"> {
  const [, ...named] = text.split(/\b(?:resets|try again)\s+/i);
  const resetsAt = named.map((words) => resetTime(words, now)).find(Boolean);
  if (resetsAt) return { resetText: resetWords(resetsAt, now), resetsAt };
  return { resetText: (RESETS.exec(text) ?? TRY_AGAIN.exec(text))?.[1]?.trim() ?? "" };
}

/** What a row says in the place of a quota error's own words. */
export function quotaFriendlyText(text: string): string {
  return isTransientLimit(text) ? BUSY_MESSAGE : QUOTA_MESSAGE;
}
