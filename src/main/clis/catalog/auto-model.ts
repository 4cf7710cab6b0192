/**
 * Auto: a short run of the chat's own CLI picks the model and effort for each message. The menu offers it as one more
 * model, but a chat never stores that id. It keeps the model picked last and a flag, so all that reads it finds one
 * that runs.
 */

import type { ComposerSettings } from "../../../common/contract/records/chat.ts";
import type { ListedModel, ModelChoice } from "../../../common/contract/records/clis.ts";
import { type AgentCli, cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { isAutoId } from "../../../common/rules/clis/agent-model-prefs.ts";
import type { EffortLevel } from "../../../common/rules/clis/effort-levels.ts";
import { fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { bareChoice } from "./choice-builders.ts";

export interface AutoCandidate {
  id: string;
  label: string;
  description: string;
  levels: EffortLevel[];
  defaultLevel: EffortLevel | "";
}

export interface AutoDecision {
  choiceId: string;
  effort: EffortLevel | "";
  reason: string;
}

/** Only these CLIs offer Auto: each can change its model within a thread, and has a quick one to decide with. */
const DECIDER_MODEL: Partial<Record<AgentCli | "", string>> = {
  claude: "sonnet",
  codex: "gpt-5.6-luna",
  agy: "gemini-3.8-flash",
  grok: "grok-4.7",
  muse: "muse-spark-1.2",
};

/** What tells how much a review has to do. */
export interface ReviewedSize {
  /** What the user asked for. */
  task: string;
  files: readonly string[];
  diffChars: number;
}

const ROLES = [
  { choice: "coderChoiceId", flag: "coderAuto", effort: "effort", fast: "fast", ultrafast: "ultrafast" },
  {
    choice: "reviewerChoiceId",
    flag: "reviewerAuto",
    effort: "reviewerEffort",
    fast: "reviewerFast",
    ultrafast: "reviewerUltrafast",
  },
] as const;

/** A longer conversation would be cut short by any model without a window of a million tokens. */
const LARGE_CONTEXT_TOKENS = 150_000;
/**
 * Levels that Auto never picks. They also spread the work over several agents, which only the user may decide
 * to pay for.
 */
const SKIPPED_LEVELS: EffortLevel[] = ["ultra", "ultracode"];
const MESSAGE_CHARS = 4_000;
const LAST_ANSWER_CHARS = 1_500;
const TASK_CHARS = 2_000;
const MAX_NAMED_FILES = 30;
const ANSWER_FORMAT = [
  "",
  "Reply with one line of JSON and nothing else:",
  '{"model": "<an id from the list>", "effort": "<one of that model\'s levels, or empty>", "reason": "<at most 8 plain words>"}',
];

export function supportsAuto(cli: AgentCli | ""): boolean {
  return cli in DECIDER_MODEL;
}

/**
 * Adds an Auto row behind each CLI's last model: a new chat falls back to the first. A CLI with one model
 * gets none, since Auto would only add a wait.
 */
export function withAutoChoices(choices: readonly ListedModel[]): ListedModel[] {
  return choices.flatMap((choice) => {
    const { cli } = choice;
    const own = choices.filter((other) => other.cli === cli);
    if (!supportsAuto(cli) || own.length < 2 || own.at(-1) !== choice) return choice;
    const auto: ListedModel = {
      ...bareChoice(cli, { model: "auto", label: "Auto" }),
      auto: true,
      available: own.some(({ available }) => available),
      effortLevels: [],
      defaultEffort: "",
      topEffort: "",
    };
    return [choice, auto];
  });
}

/** The settings as a chat stores them. What is left out of the answer stays as the chat has it. */
export function normalizeSettings<Sent extends Partial<ComposerSettings>>(
  chat: ComposerSettings | null,
  sent: Sent,
  firstModelFor: (cli: AgentCli | "") => string,
): Sent {
  const next: Partial<ComposerSettings> = { ...sent };
  for (const role of ROLES) {
    const id = next[role.choice];
    const current = chat?.[role.choice] ?? "";
    if (typeof next[role.flag] !== "boolean") delete next[role.flag];
    if (typeof id !== "string") continue;

    if (id === "") next[role.flag] = false;
    // A sender that knows nothing of Auto sends back the model that it was shown.
    else if (!isAutoId(id))
      Object.assign(next, id !== current && !(role.flag in next) && { [role.flag]: false });
    else {
      const cli = cliOf(id);
      const real = cliOf(current) === cli && !isAutoId(current) ? current : firstModelFor(cli);
      if (real && supportsAuto(cli)) {
        // A paid speed would be carried over to whichever model is picked.
        Object.assign(next, {
          [role.choice]: real,
          [role.flag]: true,
          [role.fast]: false,
          [role.ultrafast]: false,
        });
        delete next[role.effort];
      } else {
        delete next[role.choice];
        delete next[role.flag];
      }
    }
  }
  return next as Sent;
}

export function candidatesFor(
  choices: readonly (ModelChoice & Pick<ListedModel, "effortLevels" | "defaultEffort">)[],
  contextTokens: number,
): AutoCandidate[] {
  const all = choices.map(({ id, label, description = "", effortLevels, defaultEffort }) => ({
    id,
    label,
    description: oneLine(description).slice(0, 120),
    levels: effortLevels.filter((level) => !SKIPPED_LEVELS.includes(level)),
    defaultLevel: defaultEffort,
  }));
  const large = all.filter(({ id, label }) => /\[1m\]$/i.test(id) || /\(1M\) *$/i.test(label));
  return contextTokens > LARGE_CONTEXT_TOKENS && large.length > 0 ? large : all;
}

/**
 * The model that decides, or empty when there is none. Should it have left the catalogue, the first candidate
 * decides, or every decision would fail.
 */
export function deciderChoiceFor(cli: AgentCli | "", candidates: readonly AutoCandidate[]): string {
  if (!supportsAuto(cli) || candidates.length === 0) return "";
  const wanted = `${cli}:${DECIDER_MODEL[cli]}`;
  // For Claude it is an alias that the CLI resolves itself, and for agy the beginning of an id.
  const isThere = cli === "claude" || candidates.some(({ id }) => `${id}-`.startsWith(`${wanted}-`));
  return isThere ? wanted : candidates[0]!.id;
}

/** The last answer is there so that "yes, go ahead" is judged by the work that it agrees to. */
export function coderPrompt(
  message: string,
  lastAnswer: string,
  candidates: readonly AutoCandidate[],
): string {
  return [
    "Choose which model handles the next message in a coding chat, and how hard it thinks.",
    "Pick the cheapest model and the lowest effort that will still do the job well. Stronger models and higher effort are slower and cost more.",
    "",
    "- Quick or mechanical work (a rename, a small text change, a short factual question, running a command): the smallest model, low effort.",
    "- Normal coding (a feature in a few files, a fault with a clear cause, writing tests): a middle model, medium or high effort.",
    "- Hard work (design, a large refactor, a failure with no clear cause, security, many files): the strongest model, high effort or more.",
    '- A short reply such as "yes", "go ahead" or "continue" carries on the work of the last answer. Judge that work.',
    "",
    ...modelLines(candidates),
    ...(lastAnswer.trim() ? ["", tagged("last_answer", lastAnswer, LAST_ANSWER_CHARS)] : []),
    "",
    tagged("message", message, MESSAGE_CHARS),
    ...ANSWER_FORMAT,
  ].join("\n");
}

/** The diff itself stays out: reading it would cost what the review costs, and its size says enough. */
export function reviewerPrompt(
  { task, files, diffChars }: ReviewedSize,
  candidates: readonly AutoCandidate[],
): string {
  const more = files.length - MAX_NAMED_FILES;
  return [
    "Choose which model reviews a code change, and how hard it thinks.",
    "Pick the cheapest model and the lowest effort that will still catch real faults in this change.",
    "",
    "- A tiny change (one or two files, a text or configuration edit): the smallest model, low effort.",
    "- A normal change (a feature or fix across a few files): a middle model, medium or high effort.",
    "- A large or risky change (many files, sign-in, payments, data, security, concurrency): the strongest model, high effort or more.",
    "",
    ...modelLines(candidates),
    "",
    `Changed files: ${files.length}. Characters to read: ${diffChars.toLocaleString("en")}.`,
    ...files.slice(0, MAX_NAMED_FILES).map((file) => `- ${file}`),
    ...(more > 0 ? [`- and ${more} more`] : []),
    ...(task.trim() ? ["", tagged("task", task, TASK_CHARS)] : []),
    ...ANSWER_FORMAT,
  ].join("\n");
}

function modelLines(candidates: readonly AutoCandidate[]): string[] {
  return candidates.map(({ id, label, description, levels }) => {
    const efforts =
      levels.length > 0 ? `effort: ${levels.join(", ")}` : "no effort levels, leave effort empty";
    return `- ${id}: ${label}${description && ` (${description})`}; ${efforts}`;
  });
}

/** Null for a reply that names none of the candidates. */
export function readDecision(reply: string, candidates: readonly AutoCandidate[]): AutoDecision | null {
  const said = fieldsOf(parseJson(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1)));
  const model = textOf(said.model).trim();
  const pick = candidates.find(({ id }) => id === model || id === `${cliOf(id)}:${model}`);
  if (!pick) return null;
  const level = (wanted: string) => pick.levels.find((each) => each === wanted);
  const effort = level(textOf(said.effort).trim().toLowerCase()) ?? level(pick.defaultLevel) ?? level("high");
  return {
    choiceId: pick.id,
    effort: effort ?? pick.levels.at(-1) ?? "",
    reason: oneLine(textOf(said.reason)).slice(0, 80),
  };
}

function tagged(tag: string, text: string, limit: number): string {
  const whole = text.trim();
  return `<${tag}>\n${whole.length > limit ? `${whole.slice(0, limit)}\n[cut short]` : whole}\n</${tag}>`;
}
