/** What a nudge is about, as the card and the bell both read it. */
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import type { NotificationItem } from "../../common/contract/records/outputs.ts";
import { textOf } from "../../common/rules/loose-json.ts";

export type NudgeTarget = Pick<NotificationItem, "chatId" | "scheduleId">;

const APPROVAL_REASONS = ["approval", "tool_permission", "confirmation", "yes_no"];

/** Null for a terminal tab and for an agent outside the app: those stay quiet. */
export function parseTarget({ source, target_id }: AgentNudge): NudgeTarget | null {
  const [, kind, id = ""] = /^tamsel:(chat|schedule):([\w-]+)$/.exec(textOf(target_id)) ?? [];
  if (source !== "tamsel" || !kind) return null;
  return kind === "chat" ? { chatId: id, scheduleId: "" } : { chatId: "", scheduleId: id };
}

/** A word for the log. */
export function nudgeKind({ source, target_id }: AgentNudge): string {
  if (source !== "tamsel") return "outside";
  return /^tamsel:(chat|schedule):/.exec(textOf(target_id))?.[1] ?? "terminal-tab";
}

export const isApproval = ({ reason }: AgentNudge) => APPROVAL_REASONS.includes(textOf(reason));

/** Short, because the card's button leaves a title little room. */
export function shortTitle(nudge: AgentNudge): string {
  if (nudge.reason === "finished") return "Reply ready";
  return isApproval(nudge) ? "Approval needed" : "Reply needed";
}

export const ownTitle = ({ title }: AgentNudge) => cut(title, 60);

export function cut(text: unknown, length: number): string {
  return [...textOf(text).trim()].slice(0, length).join("");
}
