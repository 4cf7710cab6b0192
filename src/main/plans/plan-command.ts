/** `tamsel-plan`, with which an agent lays out its steps and goes through them. */

import { quotedPhrases } from "../../common/rules/quoted-phrases.ts";
import type { Environment } from "../base/system.ts";
import { countFromTool } from "../base/tool-analytics.ts";
import {
  type ChatPlan,
  doneStep,
  PlanAdvice,
  PlanError,
  progress,
  setSteps,
  skipStep,
  startStep,
} from "./plan.ts";
import { readPlan, updatePlan } from "./plan-file.ts";
import { formatPlan } from "./plan-texts.ts";

const USAGE = `tamsel-plan: show the user your plan for a big job, live in the chat

Only for work with 3 or more separate steps. Never for a question, one edit or a small fix.

  tamsel-plan set "first step" "second step" "third step" [--reason "why it changed"]
      make the plan, or change it (steps you keep keep their status)
  tamsel-plan set --new "..." "..." "..."   a different job: start a fresh plan
  tamsel-plan start <n>                  begin step n (one step at a time)
  tamsel-plan done <n>                   step n is finished
  tamsel-plan skip <n> --reason "why"    step n will not be done
  tamsel-plan show                       print the plan

Quote each step. Steps are short and say what changes or gets checked.`;

interface Call {
  file: string;
  words: string[];
  reason: string;
  fresh: boolean;
  now: number;
}

const VERBS: Record<string, (call: Call) => string> = {
  set({ file, words, reason, fresh, now }) {
    const plan = updatePlan(file, (before) =>
      setSteps(fresh ? null : before, quotedPhrases(words), { reason, now }),
    );
    return `${setLine(plan)}\n\n${formatPlan(plan)}`;
  },
  start({ file, words: [word = ""], now }) {
    const { active, total } = progress(updatePlan(file, (plan) => startStep(plan, word, now)));
    return `Step ${active} of ${total} in progress.`;
  },
  done({ file, words: [word = ""], now }) {
    const { active, next, done, total } = progress(updatePlan(file, (plan) => doneStep(plan, word, now)));
    if (!next) return `Step ${Number(word)} done. Every step is finished.`;
    return `Step ${Number(word)} done. ${done} of ${total} done.${active ? "" : ` Next: tamsel-plan start ${next}`}`;
  },
  skip({ file, words: [word = ""], reason, now }) {
    const { next } = progress(updatePlan(file, (plan) => skipStep(plan, word, reason, now)));
    return `Step ${Number(word)} skipped. The user sees why.${next ? "" : " Every step is finished."}`;
  },
  show: ({ file }) => formatPlan(readPlan(file)),
};

export function runPlanCommand(
  [verb, ...args]: string[],
  env: Environment,
  now: number,
): { ok: boolean; text: string } {
  const refusal = (text: string) => ({ ok: false, text });
  if (!verb || ["help", "--help", "-h"].includes(verb)) return { ok: true, text: USAGE };
  const file = env.TAMSEL_PLAN_FILE?.trim();
  if (!file)
    return refusal(
      "tamsel-plan works inside a Tamsel chat, where the plan is shown to the user. This shell is not in one.",
    );
  if (!Object.hasOwn(VERBS, verb)) return refusal(`tamsel-plan: unknown command "${verb}"\n\n${USAGE}`);
  try {
    const text = VERBS[verb]!({ file, now, ...parseArgs(args) });
    if (verb !== "show") countChange(env, verb, readPlan(file));
    return { ok: true, text };
  } catch (error) {
    const { message } = error as Error;
    if (error instanceof PlanAdvice) return { ok: true, text: message };
    return refusal(
      error instanceof PlanError ? `tamsel-plan ${verb}: ${message}` : `tamsel-plan: ${message}`,
    );
  }
}

function countChange(env: Environment, verb: string, plan: ChatPlan | null): void {
  if (!plan) return;
  const { total, done } = progress(plan);
  const operation = verb === "done" ? "complete" : verb;
  countFromTool(env, "agent_plan_changed", { operation, step_count: total, completed_count: done });
}

function parseArgs(args: string[]): Pick<Call, "words" | "reason" | "fresh"> {
  const parsed = { words: [] as string[], reason: "", fresh: false };
  for (let at = 0; at < args.length; at++) {
    const word = args[at]!;
    const reason = /^--(?:reason|why)(?:=(.*))?$/s.exec(word);
    if (word === "--new") parsed.fresh = true;
    else if (reason) parsed.reason = reason[1] ?? args[++at] ?? "";
    else parsed.words.push(word);
  }
  return parsed;
}

function setLine(plan: ChatPlan): string {
  const { total, active, next } = progress(plan);
  if (plan.change?.rev !== plan.rev) {
    const hint = next && !active ? ` Start step ${next} with: tamsel-plan start ${next}` : "";
    return `Plan set: ${total} steps. The user sees it now.${hint}`;
  }
  const { added, dropped, reason } = plan.change;
  const counts = [added.length && `added ${added.length}`, dropped.length && `dropped ${dropped.length}`];
  return `Plan changed, ${counts.filter(Boolean).join(", ")}. The user sees what changed${reason && " and why"}.`;
}
