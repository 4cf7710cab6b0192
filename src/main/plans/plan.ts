/** A chat's plan and the rules of its steps. Each change answers a new plan. */

import type { PlanView, StepStatus } from "../../common/contract/records/chat-message.ts";
import { shortened } from "../../common/rules/chats/answer-lines.ts";
import { oneLine } from "../../common/rules/one-line.ts";

export const SCHEMA_VERSION = 1;
/** Under three steps there is nothing to follow, and over twelve the card is no longer read at a glance. */
const MIN_STEPS = 3;
const MAX_STEPS = 12;
const MAX_TITLE = 120;
const MAX_NOTE = 240;

export interface ChatPlan {
  version: typeof SCHEMA_VERSION;
  id: string;
  /** Every change raises it. */
  rev: number;
  /** The highest step number handed out, so that no id is used twice. */
  seq: number;
  createdAt: number;
  updatedAt: number;
  steps: PlanStep[];
  dropped: { id: string; title: string; rev: number }[];
  /** The last `set` that added or dropped steps. */
  change: PlanView["change"];
}

export interface PlanStep {
  id: string;
  title: string;
  status: StepStatus;
  addedRev: number;
  startedAt?: number;
  endedAt?: number;
  /** Why it was skipped. */
  note?: string;
}

/** Its message tells the agent what to do. */
export class PlanError extends Error {}
/** Printed as a success, since the agent would try again after a failure. */
export class PlanAdvice extends PlanError {}

export const isFinishedStep = ({ status }: { status: string }) => status === "done" || status === "skipped";
export const isFinished = (plan: ChatPlan) => plan.steps.every(isFinishedStep);

export function progress({ steps }: ChatPlan) {
  const count = (wanted: StepStatus) => steps.filter(({ status }) => status === wanted).length;
  const active = steps.findIndex(({ status }) => status === "active") + 1;
  const next = steps.findIndex((step) => !isFinishedStep(step)) + 1;
  const total = steps.length;
  /** `active` and `next` are step numbers, and 0 when there is none. */
  return {
    total,
    done: count("done"),
    skipped: count("skipped"),
    active,
    next,
    current: active || next || total,
  };
}

/** A step whose title comes again keeps its status, and a finished one stays even when it is left out. */
export function setSteps(
  before: ChatPlan | null,
  wanted: string[],
  { reason = "", now }: { reason?: string; now: number },
): ChatPlan {
  const titles = checkTitles(wanted);
  if (!before || isFinished(before)) return freshPlan(titles, now);

  const rev = before.rev + 1;
  let { seq } = before;
  const listed = titles.map((title): PlanStep => {
    const known = before.steps.find((step) => sameTitle(step.title, title));
    return known ? { ...known, title } : { id: `s${++seq}`, title, status: "pending", addedRev: rev };
  });
  const leftOut = before.steps.filter((step) => !listed.some(({ id }) => id === step.id));
  const kept = leftOut.filter(isFinishedStep);
  if (kept.length + listed.length > MAX_STEPS)
    throw new PlanError(
      `A plan has at most 12 steps, counting the ${kept.length} already finished. Merge some.`,
    );

  const dropped = leftOut
    .filter((step) => !isFinishedStep(step))
    .map(({ id, title }) => ({ id, title, rev }));
  const added = listed.filter(({ addedRev }) => addedRev === rev).map(({ title }) => title);
  const change = {
    rev,
    added,
    dropped: dropped.map(({ title }) => title),
    reason: cleanText(reason, MAX_NOTE),
  };
  return {
    ...before,
    rev,
    seq,
    updatedAt: now,
    steps: [...kept, ...listed],
    dropped: [...before.dropped, ...dropped],
    change: added.length + dropped.length > 0 ? change : before.change,
  };
}

/** Takes up a skipped step too. */
export function startStep(before: ChatPlan | null, word: string, now: number): ChatPlan {
  const { plan, step, number } = stepAt(before, word);
  const { active } = progress(plan);
  if (step.status === "done") throw new PlanError(`Step ${number} is already done.`);
  if (active === number) return plan;
  if (active)
    throw new PlanError(
      `Step ${active} is still in progress. Mark it first: tamsel-plan done ${active}, or tamsel-plan skip ${active} --reason "why".`,
    );
  return withStep(
    plan,
    { ...step, status: "active", startedAt: now, endedAt: undefined, note: undefined },
    now,
  );
}

export function doneStep(before: ChatPlan | null, word: string, now: number): ChatPlan {
  const { plan, step, number } = stepAt(before, word);
  if (step.status === "done") return plan;
  if (step.status === "skipped")
    throw new PlanError(`Step ${number} was skipped. Start it first if you did it after all.`);
  return withStep(plan, { ...step, status: "done", startedAt: step.startedAt ?? now, endedAt: now }, now);
}

export function skipStep(before: ChatPlan | null, word: string, reason: string, now: number): ChatPlan {
  const { plan, step, number } = stepAt(before, word);
  const note = cleanText(reason, MAX_NOTE);
  if (!note)
    throw new PlanError(`Say why step ${number} is skipped: tamsel-plan skip ${number} --reason "why"`);
  if (step.status === "done") throw new PlanError(`Step ${number} is already done.`);
  return withStep(plan, { ...step, status: "skipped", endedAt: now, note }, now);
}

function freshPlan(titles: string[], now: number): ChatPlan {
  return {
    version: SCHEMA_VERSION,
    id: `p_${now.toString(36)}_${Math.random().toString(36).slice(2, 6)}`,
    rev: 1,
    seq: titles.length,
    createdAt: now,
    updatedAt: now,
    steps: titles.map((title, at) => ({ id: `s${at + 1}`, title, status: "pending", addedRev: 1 })),
    dropped: [],
    change: null,
  };
}

function checkTitles(wanted: string[]): string[] {
  const titles = wanted.map((title) => cleanText(title, MAX_TITLE)).filter(Boolean);
  if (titles.length < MIN_STEPS) throw new PlanAdvice("No plan needed for under 3 steps. Just do the work.");
  if (titles.length > MAX_STEPS)
    throw new PlanError(
      "A plan has at most 12 steps. Merge some, or plan the first part now and set the rest later.",
    );
  const twice = titles.find((title, at) => titles.slice(at + 1).some((later) => sameTitle(title, later)));
  if (twice) throw new PlanError(`Two steps are both called "${twice}". Give each step its own name.`);
  return titles;
}

function stepAt(plan: ChatPlan | null, typed: string) {
  if (!plan)
    throw new PlanError(
      'There is no plan yet. Make one with: tamsel-plan set "first step" "second step" "third step"',
    );
  const word = typed.trim();
  const range = `The plan has steps 1 to ${plan.steps.length}.`;
  if (!word) throw new PlanError(`Give the step number. ${range}`);
  const step = /^[1-9]\d*$/.test(word) && plan.steps[Number(word) - 1];
  if (!step) throw new PlanError(`There is no step ${word}. ${range}`);
  return { plan, step, number: Number(word) };
}

function withStep(plan: ChatPlan, changed: PlanStep, now: number): ChatPlan {
  const steps = plan.steps.map((step) => (step.id === changed.id ? changed : step));
  return { ...plan, rev: plan.rev + 1, updatedAt: now, steps };
}

function cleanText(text: string, limit: number): string {
  return shortened(oneLine(text), limit);
}

function sameTitle(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
