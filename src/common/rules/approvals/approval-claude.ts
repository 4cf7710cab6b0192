/** Claude's `can_use_tool` control request. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, jsonOf, recordsOf, textOf } from "../loose-json.ts";
import { type CardFields, card, type Decision } from "./approval-card.ts";

export type ClaudeReply =
  | { behavior: "allow"; updatedInput: Fields; updatedPermissions?: Fields[] }
  | { behavior: "deny"; message: string };

const COMMAND_HINT = "Claude will not ask again for this kind of command in this chat.";
const EDIT_HINT = "Claude will not ask again for edits in this chat.";

export function fromClaude(request: Fields): ApprovalCard {
  const fields = toolFields(request);
  const outside = request.blocked_path ? `Outside the project: ${textOf(request.blocked_path)}` : "";
  return card({
    ...fields,
    note: fields.note || request.decision_reason || outside,
    canSession: standingRules(request).length > 0,
    reasonReaches: true,
  });
}

export function claudeReply(request: Fields, decision: Decision, message = ""): ClaudeReply {
  const updatedInput = fieldsOf(request.input);
  if (decision === "allow") return { behavior: "allow", updatedInput };
  if (decision !== "session") return { behavior: "deny", message: denial(decision, message.trim()) };
  // Any other destination would write a rule into the settings file inside the user's project.
  const updatedPermissions = standingRules(request).map((rule) => ({ ...rule, destination: "session" }));
  return { behavior: "allow", updatedInput, updatedPermissions };
}

/** A job runs whatever it is handed, so a rule for "this kind of command" would let every command run unasked. */
function standingRules(request: Fields): Fields[] {
  const rules = recordsOf(request.permission_suggestions);
  return jsonOf([rules, fieldsOf(request.input).command]).includes("tamsel-job") ? [] : rules;
}

function toolFields(request: Fields): CardFields {
  const input = fieldsOf(request.input);
  const path = input.file_path;
  const file = { detail: path, sessionHint: EDIT_HINT };
  const replacement = (edit: Fields) => ({ path, old: edit.old_string, new: edit.new_string });
  switch (request.tool_name) {
    case "Bash":
      return { kind: "command", detail: input.command, note: input.description, sessionHint: COMMAND_HINT };
    case "Write":
      return { ...file, kind: "create", diffs: [{ path, new: input.content }] };
    case "Edit":
      return { ...file, kind: "edit", diffs: [replacement(input)] };
    case "MultiEdit":
      return { ...file, kind: "edit", title: "Edit a file", diffs: recordsOf(input.edits).map(replacement) };
    case "NotebookEdit":
      return {
        kind: "edit",
        detail: input.notebook_path,
        diffs: [{ path: input.notebook_path, new: input.new_source }],
      };
    case "WebFetch":
      return { kind: "fetch", detail: input.url, note: input.prompt && `To find: ${textOf(input.prompt)}` };
    case "WebSearch":
      return { kind: "search", detail: input.query };
    default:
      return { kind: "other", tool: request.display_name || request.tool_name, detail: jsonOf(input, 2) };
  }
}

function denial(decision: Decision, reason: string): string {
  if (reason) return `The user denied this action and said: ${reason}`;
  if (decision === "cancel") return "The user stopped the turn before answering.";
  return "The user denied this action. Do not try another way to do it; ask the user what they want instead.";
}
