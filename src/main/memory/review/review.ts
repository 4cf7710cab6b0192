/** Asks a cheap model which of a project's old entries are worth keeping. It changes nothing. */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { MASK } from "../../../common/rules/redactor.ts";
import { attempt } from "../../base/thrown.ts";
import { jsonIn } from "../extract/answer.ts";
import { type OldEntry, readLegacyEntries } from "../store/legacy.ts";
import { type Lesson, normalizeEntry, textHash } from "../store/lesson.ts";
import type { MemoryPlace } from "../store/place.ts";
import { lines, shortLine } from "../store/texts.ts";

export const REVIEW_MODEL = "claude:haiku";
/** Fifteen entries are answered well within the run's time limit. */
const DEFAULT_BATCH = 15;
const DEFAULT_PARALLEL = 4;
const MAX_OLD_CHARS = 600;
const MAX_RULES_CHARS = 24_000;

export const VALUES = ["high", "medium", "low"] as const;
export const DROP_REASONS = {
  code: "how the code or product works or where something lives, which an agent can read in the code, even when worded as a rule, unless it says the user decided it or names an error that agents make",
  documented: "the rule files already say it",
  "one-off": "true only of one task, of one fault that was fixed, or of one moment",
  status: "what was done, committed, released or deployed",
  duplicate:
    'the same as another entry here: keep the best one, and set "duplicate_of" of the others to its ref',
  stale:
    "the rule files contradict it, or it is tied to a version, a date or a limit that has likely changed",
  vague: "too unclear to act on",
  secret: "a key, token or password",
};
const OLD_LABELS: Record<string, string> = {
  R: "rule",
  C: "convention",
  T: "trap",
  G: "decision",
  F: "fact",
  D: "dead end",
};

type Verdict =
  | { verdict: "keep"; reason: "keep"; value: (typeof VALUES)[number]; entry: Lesson }
  | { verdict: "drop"; reason: string; duplicateOf: string }
  | { verdict: "unsure"; reason: "unsure" };

/** A secret's `oldText` is masked, so an entry is known again by `oldHash`. */
export type ReviewItem = { ref: string; oldKind: string; oldText: string; oldHash: string } & Verdict;

export interface MemoryReviewReport {
  version: 1;
  createdAt: number;
  repoPath: string;
  model: string;
  items: ReviewItem[];
}

export interface ReviewOptions {
  now: number;
  /** Answers what the model printed, also when it was cut off. */
  runModel(prompt: string): Promise<string>;
  batchSize?: number;
  parallel?: number;
  limit?: number;
  onBatch?(progress: { done: number; total: number; decided: number; size: number }): void;
}

export const oldLabel = (ref: string) => OLD_LABELS[ref.charAt(0)] ?? "note";

export async function review(place: MemoryPlace, options: ReviewOptions): Promise<MemoryReviewReport> {
  const { now, runModel, batchSize = DEFAULT_BATCH, parallel = DEFAULT_PARALLEL, limit, onBatch } = options;
  const { repoPath } = place;
  const entries = readLegacyEntries(place).filter(normalizeEntry).slice(0, limit);
  const batches = Map.groupBy(entries, (_, at) => Math.floor(at / batchSize));
  const rules = readRules(repoPath);
  const verdicts = new Map<string, Verdict>();
  const waiting = batches.values();
  let done = 0;

  async function lane(): Promise<void> {
    for (const batch of waiting) {
      const ask = async () =>
        parseVerdicts(await runModel(reviewPrompt(batch, basename(repoPath), rules)).catch(() => ""), batch);
      const first = await ask();
      const second = first.size < batch.length ? await ask() : first;
      const best = second.size > first.size ? second : first;
      for (const [ref, verdict] of best) verdicts.set(ref, verdict);
      onBatch?.({ done: ++done, total: batches.size, decided: best.size, size: batch.length });
    }
  }
  await Promise.all(Array.from({ length: Math.min(parallel, batches.size) }, lane));

  const items = entries.map((old): ReviewItem => {
    const verdict = verdicts.get(old.ref) ?? { verdict: "unsure", reason: "unsure" };
    const oldHash = textHash(normalizeEntry(old)?.text ?? "");
    return {
      ref: old.ref,
      oldKind: old.kind,
      oldText: verdict.reason === "secret" ? MASK : old.text,
      oldHash,
      ...verdict,
    };
  });
  return { version: 1, createdAt: now, repoPath, model: REVIEW_MODEL, items };
}

function parseVerdicts(output: string, batch: OldEntry[]): Map<string, Verdict> {
  const refs = batch.map(({ ref }) => ref);
  const word = (value: unknown) => textOf(value).trim().toLowerCase();
  const verdicts = new Map<string, Verdict>();
  for (const said of recordsOf(jsonIn(output).verdicts)) {
    const ref = textOf(said.ref).trim();
    if (!refs.includes(ref) || verdicts.has(ref)) continue;
    const entry = normalizeEntry({ kind: said.kind, text: said.text, why: said.why, files: said.files });
    if (word(said.verdict) === "keep" && entry) {
      const value = VALUES.find((known) => known === word(said.value)) ?? "medium";
      verdicts.set(ref, { verdict: "keep", reason: "keep", value, entry });
    } else if (word(said.verdict) === "drop") {
      const reason = Object.hasOwn(DROP_REASONS, word(said.reason)) ? word(said.reason) : "vague";
      const duplicateOf =
        refs.find((other) => other !== ref && other === textOf(said.duplicate_of).trim()) ?? "";
      verdicts.set(ref, { verdict: "drop", reason, duplicateOf });
    }
  }
  return verdicts;
}

function readRules(repoPath: string): string {
  const files = ["AGENTS.md", "CLAUDE.md"].map((name) => {
    const text = attempt(() => readFileSync(join(repoPath, name), "utf8").trim());
    return text ? `--- ${name} ---\n${text}` : "";
  });
  const rules = paragraphs(...files);
  return rules.length > MAX_RULES_CHARS ? `${rules.slice(0, MAX_RULES_CHARS)}\n[cut]` : rules;
}

function reviewPrompt(batch: OldEntry[], projectName: string, rules: string): string {
  return paragraphs(
    rules && "The project's rule files as they are today. They win over any entry below.",
    rules,
    `You are cleaning up the old shared memory of the coding agents that work on the project "${projectName}". An older system saved these entries automatically and kept far too much. From now on memory holds only four kinds of note, each one sentence that an agent can act on:
- decision: a call the user made about the product or the process that the code cannot show
- correction: something agents tend to get wrong, and what is true instead
- trap: something that looks right and is not
- deadend: an approach that was tried and failed, and why`,
    lines(
      'For every entry answer "keep" or "drop". A drop carries one of these reasons:',
      ...Object.entries(DROP_REASONS).map(([reason, meaning]) => `- ${reason}: ${meaning}`),
    ),
    `Keep only what would make a future agent act differently. Be strict: most entries should go. Rewrite a kept entry as one plain sentence under 300 characters, with its kind. Keep exact names, paths, commands and numbers, put the entry's own reason in "why" and the paths it names in "files", and add nothing that it does not say. Rate its "value": high (an agent without it would likely break something or lose an hour), medium (it saves real time) or low (only good to know).`,
    lines(
      "Entries:",
      ...batch.map(({ ref, text }) => `[${ref}] (${oldLabel(ref)}) ${shortLine(text, MAX_OLD_CHARS)}`),
    ),
    `Answer with JSON and nothing else:
{"verdicts": [{"ref": "R1", "verdict": "keep|drop", "reason": "keep, or a drop reason", "kind": "decision|correction|trap|deadend", "text": "the rewritten note, when kept", "value": "high|medium|low", "why": "", "files": [], "duplicate_of": ""}]}
Every ref above needs exactly one verdict.`,
  );
}
