/** Muse's `approval/request`, which a later `approval/decide` answers. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, jsonOf, recordsOf, textOf } from "../loose-json.ts";
import { type CardFields, card, type Decision } from "./approval-card.ts";

export function fromMuse(params: Fields): ApprovalCard {
  return card({
    ...subjectFields(params),
    note: params.judgeEscalated ? "Muse could not decide this one itself." : "",
    said: params.judgeEscalated ? params.reviewerReason : "",
    reasonReaches: choiceFor(params, "deny")?.acceptsFeedback === true,
  });
}

/** The fields of `approval/decide`; null when Muse offered no such choice. */
export function museDecision(
  params: Fields,
  decision: Decision,
  message = "",
): { choiceId: string; feedback?: string } | null {
  const choice = choiceFor(params, decision);
  if (!choice) return null;
  const feedback = choice.acceptsFeedback === true ? message.trim() : "";
  return { choiceId: textOf(choice.choiceId), ...(feedback && { feedback }) };
}

/** The decision to send, and to record: a yes that Muse has no choice for goes out as a no. */
export function museDecisionSent(params: Fields, decision: Decision): Decision {
  return decision === "cancel" || choiceFor(params, decision) ? decision : "deny";
}

function subjectFields(params: Fields): CardFields {
  const subject = fieldsOf(params.subject);
  const args = fieldsOf(params.rawArgs);
  const tool = textOf(params.toolName);
  const canSession = choiceFor(params, "session") !== undefined;
  if (subject.kind === "shell" || tool === "bash" || args.command) {
    return {
      kind: "command",
      detail: subject.command || args.command,
      cwd: subject.cwd || args.cwd,
      canSession,
    };
  }
  const path = subject.path || args.path || args.file_path;
  if (path || /write|edit|patch/.test(tool)) {
    return {
      kind: /write|create/.test(tool) && !args.old_string ? "create" : "edit",
      detail: path,
      diffs: [{ path, old: args.old_string, new: args.new_string ?? args.content }],
      canSession,
    };
  }
  const url = subject.url || args.url;
  return url ? { kind: "fetch", detail: url } : { kind: "other", tool, detail: jsonOf(args, 2) };
}

function choiceFor(params: Fields, decision: Decision): Fields | undefined {
  const choices = recordsOf(params.availableChoices).filter((choice) => choice.choiceId);
  const named = (id: string) => choices.find((choice) => choice.choiceId === id);
  switch (decision) {
    case "allow":
      return choices.find((choice) => choice.decision === "approved") ?? named("allow_once");
    case "session":
      return choices.find((choice) => choice.decision === "approvedForSession" || choice.scope === "session");
    default:
      return (
        named("abort") ?? choices.find((choice) => /^(denied|rejected|abort)/.test(textOf(choice.decision)))
      );
  }
}
