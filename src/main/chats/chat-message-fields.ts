/** Which fields of a message are saved: no empty ones, and long ones only up to their limit. */
import type { ChatMessage, ReviewWork, TurnModel } from "../../common/contract/records/chat-message.ts";
import { sanitizeMessage } from "../../common/rules/answers/agent-output.ts";
import { sanitizeRow } from "../../common/rules/approvals/approval-card.ts";
import { sanitize as sanitizeEdit } from "../../common/rules/chats/agent-edit-diff.ts";
import { fieldsOf, listOf, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { trimmed } from "../../common/rules/review/review-log.ts";
import { randomLetters } from "./chat-record.ts";

const MAX_OUTSIDE_FOLDERS = 5;

type Unsaved<Message> = Message extends ChatMessage ? Omit<Message, "id" | "at"> : never;

export type MessageDraft = Unsaved<ChatMessage>;

export function savedMessage(draft: MessageDraft, now: number): ChatMessage {
  const id = `m-${now.toString(36)}-${randomLetters(4)}`;
  return sanitizeMessage({ id, ...withoutEmpty(limited(draft)), text: draft.text, at: now });
}

function limited(draft: MessageDraft): MessageDraft {
  if (draft.role === "user") return { ...draft, scheduleName: draft.scheduleName?.slice(0, 80) };
  switch (draft.kind) {
    case "tool":
      return { ...draft, edit: sanitizeEdit(draft.edit) ?? undefined };
    case "approval":
      return { ...draft, approval: sanitizeRow(draft.approval) ?? draft.approval };
    case "error":
      return {
        ...draft,
        limit: draft.limit && { ...draft.limit, resetText: draft.limit.resetText.slice(0, 60) },
      };
    case "meta":
      return { ...draft, model: limitedModel(draft.model) };
    case "review":
      return { ...draft, model: limitedModel(draft.model), work: reviewWorkOf(draft.work) ?? undefined };
    default:
      return draft;
  }
}

function limitedModel(model: TurnModel | undefined): TurnModel | undefined {
  if (!model) return undefined;
  const { choiceId, label, cli, effort, fastOff, fallback, autoReason } = model;
  const texts = {
    fastOff: fastOff?.slice(0, 120),
    fallback: fallback?.slice(0, 80),
    autoReason: autoReason?.slice(0, 120),
  };
  return { ...withoutEmpty({ ...model, ...texts }), choiceId, label, cli, effort };
}

/** The steps and thoughts of a reviewer, as a chat keeps them: only the newest, up to a limit. */
export function reviewWorkOf(value: unknown): ReviewWork | null {
  const work = fieldsOf(value);
  if (!Array.isArray(work.entries)) return null;
  const entries = recordsOf(work.entries).flatMap(({ k, t, name, detail }): ReviewWork["entries"] => {
    if (k === "tool") return [{ k, name: textOf(name) || "tool", detail: textOf(detail) }];
    return k === "think" || k === "say" ? [{ k, t: textOf(t) }] : [];
  });

  const kept = trimmed(entries);
  const count = (figure: unknown) => Math.max(0, numberOf(figure));
  const texts = (list: unknown) => listOf(list).map(textOf).filter(Boolean);
  return {
    entries: kept.entries,
    dropped: count(work.dropped) + kept.dropped,
    tools: count(work.tools),
    ms: count(work.ms),
    files: texts(work.files),
    moreFiles: count(work.moreFiles),
    outside: texts(work.outside).slice(0, MAX_OUTSIDE_FOLDERS),
  };
}

function withoutEmpty<Record extends object>(record: Record): Record {
  const kept = Object.entries(record).filter(([, value]) =>
    Array.isArray(value) ? value.length > 0 : value,
  );
  return Object.fromEntries(kept) as Record;
}
