/** The two things that Claude Code is asked about models: which it has, and whether it runs a certain one. */

import type { EffortLevel } from "../../../../common/rules/clis/effort-levels.ts";
import {
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  parseJson,
  textOf,
} from "../../../../common/rules/loose-json.ts";
import { oneLine } from "../../../../common/rules/one-line.ts";
import type { RunResult } from "../../../base/programs/run-program.ts";
import { FULL_LADDERS } from "../effort-ladders.ts";
import { isLabel, isModelId, MAX_ROWS } from "../lists/list-rules.ts";

/** One row of Claude's own list, also as it is saved. */
export interface ClaudeCliModel {
  value: string;
  displayName: string;
  effortLevels: EffortLevel[];
  fast: boolean;
  /** The user or their company has named it, as by ANTHROPIC_DEFAULT_OPUS_MODEL for a gateway. */
  isCustom: boolean;
}

export interface ProbeVerdict {
  /** Null when the run said nothing about the model, as when the network was down. */
  accepted: boolean | null;
  /** The user reads its first line. What a program printed follows on another, for the log. */
  reason: string;
  /** The model ran and was paid for, and yet settled nothing. */
  isPaidInVain?: boolean;
}

/** Claude names its models in its answer to `initialize`. No model is called, no hook runs and no session is saved. */
export const CLAUDE_LIST_QUESTION = {
  args: [
    "-p",
    "--input-format",
    "stream-json",
    "--output-format",
    "stream-json",
    "--verbose",
    "--strict-mcp-config",
    "--no-session-persistence",
    "--settings",
    '{"disableAllHooks":true}',
  ],
  input: `${JSON.stringify({ type: "control_request", request_id: "tamsel-models", request: { subtype: "initialize" } })}\n`,
  timeoutMs: 30_000,
};

export const PROBE_TIMEOUT_MS = 60_000;

const MODEL_REJECTED =
  /not_found_error|issue with the selected model|\bmodel\b.{0,80}(not (found|available|supported|exist|have access)|invalid|unknown|no access)|(invalid|unknown|unsupported) model/i;

export function parseClaudeInitModels(stdout: string): ClaudeCliModel[] {
  const answers = recordsIn(stdout).filter(({ type }) => type === "control_response");
  const lists = answers.map(({ response }) => fieldsOf(fieldsOf(response).response).models);
  return cleanClaudeCliModels(lists.find(Array.isArray));
}

/** Takes Claude's own form, and the saved one. */
export function cleanClaudeCliModels(list: unknown): ClaudeCliModel[] {
  const isLevel = (word: unknown): word is EffortLevel =>
    word !== "ultracode" && FULL_LADDERS.claude.some((level) => level === word);
  return listOf(list)
    .slice(0, MAX_ROWS)
    .map(fieldsOf)
    .flatMap(({ value, displayName, ...entry }) => {
      if (!isModelId(value) || !isLabel(displayName)) return [];
      const words = entry.effortLevels ?? (entry.supportsEffort === true && entry.supportedEffortLevels);
      const fast = entry.fast === true || entry.supportsFastMode === true;
      const isCustom = entry.isCustom === true || /^Custom\b/.test(textOf(entry.description));
      // Its value may be "opus", which would be another model as soon as the variable is gone.
      const named = isCustom && isModelId(entry.resolvedModel) ? entry.resolvedModel : value;
      return { value: named, displayName, effortLevels: listOf(words).filter(isLevel), fast, isCustom };
    });
}

/** A paid run, so it is as small as one can be, and capped. */
export function probeArgs(model: string): string[] {
  return [
    "--safe-mode",
    "--strict-mcp-config",
    "--tools",
    "",
    "--no-session-persistence",
    "-p",
    "--output-format",
    "json",
    "--model",
    model,
    "--effort",
    "low",
    "--max-budget-usd",
    "0.25",
    "--system-prompt",
    "Reply briefly.",
    "Reply with exactly OK.",
  ];
}

export function readProbe(model: string, { code, stdout, stderr }: RunResult): ProbeVerdict {
  const output = `${stdout}\n${stderr}`;
  const no = (reason: string) => ({ accepted: false, reason });
  const unclear = (reason: string, isPaidInVain = false) => ({ accepted: null, reason, isPaidInVain });
  if (/unrecognized_model/i.test(output)) return no("Claude does not know this model");
  const result = recordsIn(output).find((record) => "modelUsage" in record || "is_error" in record);
  if (!result) return unclear(`Claude gave no answer\nexit ${code}, ${lastWords(output) || "no output"}`);

  const said = textOf(result.result);
  const usage = fieldsOf(result.modelUsage);
  const plain = (id: string) => `${id.replace("[1m]", "")}-`;
  const ranAs = Object.keys(usage).find((key) => plain(key).startsWith(plain(model)));
  if (result.is_error) {
    const words = lastWords(said || output);
    // Only the words count. The record is one line, in which any error stands near some "model".
    return MODEL_REJECTED.test(`${said}\n${textOf(result.errors)}\n${stderr}`)
      ? no(`Claude refused the model: ${words}`)
      : unclear(`Claude ended in an error${said ? ": " : "\n"}${words}`, ranAs !== undefined);
  }

  if (!ranAs) return no(`another model answered: ${Object.keys(usage).join(", ") || "none"}`);
  const window = numberOf(fieldsOf(usage[ranAs]).contextWindow);
  if (model.endsWith("[1m]") && window < 1_000_000)
    return no(`ran at a ${window || "unknown"} window, not 1M`);
  if (said.trim() === "OK") return { accepted: true, reason: `ran as ${ranAs}` };
  return unclear(`Claude did not answer as asked: ${lastWords(said)}`, true);
}

function recordsIn(output: string) {
  return output.split("\n").map(parseJson).filter(isFields);
}

function lastWords(text: string): string {
  return oneLine(text).slice(-300);
}
