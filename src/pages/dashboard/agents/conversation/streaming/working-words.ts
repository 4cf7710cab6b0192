import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { formatTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import type { LiveTurn } from "../../model/work/live-turn.ts";
import { SEPARATOR } from "../../turns/rows/closing-words.ts";
import type { Tokens } from "./job-words.ts";

const WORKING_WORDS = ["Thinking", "Working", "Digging", "Reading", "Reasoning", "Chewing", "Considering"];
const WORD_SECONDS = 8;
const QUIET_AFTER_S = 1800;

/** What is known of a turn's work beyond that it goes on. */
export interface KnownWork {
  /** The agent has asked the user, and goes on only with an answer. */
  waitsForUser?: boolean;
  /** The tool call under way: "Running npm test". */
  step?: string;
}

/**
 * What the working line says at the time `now`. If nothing is known of the work, it shows words from a list.
 */
export function workingWords(
  live: LiveTurn,
  spent: Tokens,
  now: number,
  { waitsForUser = false, step = "" }: KnownWork = {},
): { label: string; figures: string; quiet: boolean } {
  const secondsSince = (time: number) => Math.max(0, Math.round((now - time) / 1000));
  const silence = secondsSince(live.lastEventAt);
  const quiet = silence >= QUIET_AFTER_S && !waitsForUser;
  const words =
    (waitsForUser && "Waiting for you") ||
    live.status ||
    (quiet && `Still running, quiet for ${Math.floor(silence / 60)} min`) ||
    step ||
    WORKING_WORDS[Math.floor(secondsSince(live.startedAt) / WORD_SECONDS) % WORKING_WORDS.length]!;

  const figures = [formatDuration(now - live.startedAt)];
  if (spent.input > 0 || spent.output > 0)
    figures.push(`tokens so far ${formatTokens(spent.input)} in / ${formatTokens(spent.output)} out`);
  return { label: `${words.replace(/…$/, "")}…`, figures: `(${figures.join(SEPARATOR)})`, quiet };
}
