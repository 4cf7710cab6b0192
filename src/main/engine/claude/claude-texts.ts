import { type Fields, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { resetWords } from "../../base/region-time.ts";

/** None says "rate limit": the chat shows any line with those words as a usage limit that was reached. */
const RETRY_CAUSES = new Map([
  ["overloaded", "Claude is overloaded"],
  ["rate_limit", "Claude asked for a pause"],
  ["server_error", "Claude had a server error"],
  ["connection", "The connection to Claude dropped"],
  ["billing_error", "Claude reported a billing problem"],
  ["authentication_failed", "Claude could not sign in"],
  ["invalid_request", "Claude refused the request"],
]);

const LIMITS = new Map([
  ["five_hour", "five-hour usage limit"],
  ["seven_day", "weekly usage limit"],
  ["seven_day_opus", "weekly Opus usage limit"],
  ["seven_day_sonnet", "weekly Sonnet usage limit"],
]);

const MODEL_IS_GONE = /issue with the selected model/;

/** Claude names the last model that it tried, which may be the backup of the one that the user chose. */
export function claudeErrorText(message: string, chosenModel: string): string {
  if (!MODEL_IS_GONE.test(message)) return message;
  return `${chosenModel} is not there, or not for this login. Choose another model under the message box, then try again.`;
}

export function claudeRetryText(record: Fields): string {
  const cause = RETRY_CAUSES.get(textOf(record.error)) ?? "Claude is waiting on its API";
  const delay = numberOf(record.retry_delay_ms);
  const attempt = numberOf(record.attempt);
  const most = numberOf(record.max_retries);
  const time = delay >= 1000 ? `${Math.round(delay / 1000)} s` : `${Math.round(delay)} ms`;
  const wait = delay > 0 ? ` in ${time}` : "";
  const tries = attempt > 0 ? ` (try ${attempt}${most > 0 ? ` of ${most}` : ""})` : "";
  return `${cause}. Retrying${wait}${tries}.`;
}

export function claudeRateLimitText(info: Fields, now: number): string {
  const limit = LIMITS.get(textOf(info.rateLimitType)) ?? "usage limit";
  const resetsAt = numberOf(info.resetsAt);
  const resets = resetsAt > 0 ? ` It resets ${resetWords(resetsAt * 1000, now)}.` : "";
  if (info.status === "rejected") return `This login's ${limit} is reached.${resets}`;
  const used = numberOf(info.utilization);
  const share = used > 0 && used <= 1.5 ? ` (${Math.round(used * 100)}% used)` : "";
  return `This login is near its ${limit}${share}.${resets}`;
}

/** With `work`, the names are of work that a background agent handed on. */
export function claudeCutMessage(names: readonly string[], { work = false } = {}): string {
  const named = work ? `work ${quoted(names)}` : agents(names);
  const subject = names.length > 0 ? `The background ${named}` : "Background work";
  const verb = names.length > 1 ? "were" : "was";
  return `${subject} ${verb} stopped before it answered, so this reply is not final. Send "continue" to pick it up.`;
}

export function userStopMessage(names: readonly string[]): string {
  return `You stopped the background ${agents(names)}.`;
}

function agents(names: readonly string[]): string {
  return `${names.length > 1 ? "agents" : "agent"} ${quoted(names)}`;
}

function quoted(names: readonly string[]): string {
  return names.map((name) => `"${name}"`).join(", ");
}
