/** Besides permissions, Cursor asks the user questions, and has its plans approved. */
import { card, type Decision, sanitizeRow } from "../../../common/rules/approvals/approval-card.ts";
import { type Fields, fieldsOf, listOf, parseJson, recordsOf } from "../../../common/rules/loose-json.ts";
import type { Ask } from "../turn/turn-asks.ts";

const QUESTION = "cursor/ask_question";
const PLAN = "cursor/create_plan";

interface CursorReply {
  outcome: {
    outcome: "answered" | "skipped" | "accepted" | "rejected" | "cancelled";
    reason?: string;
    answers?: { questionId: unknown; selectedOptionIds: unknown[] }[];
  };
}

export const CANCELLED: CursorReply = { outcome: { outcome: "cancelled" } };

export function isCursorRequest({ method }: Fields): boolean {
  return method === QUESTION || method === PLAN;
}

export function cursorCard(method: unknown, params: Fields): ReturnType<Ask["card"]> {
  const title = params.title || params.name;
  if (method !== QUESTION) {
    const detail = params.plan || params.overview;
    const plan = card({ title: title || "Review Cursor plan", detail, reasonReaches: true });
    return { ...plan, cursorRequest: "plan", questions: [] };
  }
  const asking = { cli: "cursor", cursorRequest: "question" } as const;
  const { questions } = sanitizeRow({ ...asking, questions: params.questions }) ?? {};
  return {
    ...card({ title: title || "Cursor needs your answer", reasonReaches: true }),
    ...asking,
    questions,
  };
}

/** `answer` is the user's reason, or for an allowed question the chosen options as JSON. */
export function interactionReply({ method, params }: Fields, decision: Decision, answer = ""): CursorReply {
  if (decision === "deny")
    return { outcome: { outcome: method === QUESTION ? "skipped" : "rejected", reason: answer } };
  if (decision !== "allow") return { outcome: { outcome: "cancelled", reason: answer } };
  if (method !== QUESTION) return { outcome: { outcome: "accepted" } };

  const questions = recordsOf(fieldsOf(params).questions);
  if (questions.length === 0) return skipped("No questions were supplied.");
  const given = recordsOf(parseJson(answer));
  const answers = [];
  for (const { id, options, allowMultiple } of questions) {
    const chosen = new Set(listOf(given.find(({ questionId }) => questionId === id)?.selectedOptionIds));
    const valid = [...chosen].filter((choice) => recordsOf(options).some((option) => option.id === choice));
    if (valid.length === 0 || (valid.length > 1 && !allowMultiple))
      return skipped("No valid answer was selected for every question.");
    answers.push({ questionId: id, selectedOptionIds: valid });
  }
  return { outcome: { outcome: "answered", answers } };
}

export function skipped(reason: string): CursorReply {
  return { outcome: { outcome: "skipped", reason } };
}
