/** The `requestApproval` requests of Codex's app-server. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../loose-json.ts";
import { card, type Decision } from "./approval-card.ts";

/**
 * `as const` keeps the exact words, from which `codexReply` takes its return type.
 */
const ANSWERS = { allow: "accept", session: "acceptForSession", deny: "decline", cancel: "cancel" } as const;

/**
 * Null for a request that is no approval. One for a file change holds no diff: `changes` are those of the item that
 * Codex announced before it.
 */
export function fromCodex(method: string, params: Fields, changes?: unknown): ApprovalCard | null {
  // Each kind of approval goes by two method names, and both lead to the same card. Missing
  // `changes` become an empty list, so a file card can still be made.
  switch (method) {
    case "item/commandExecution/requestApproval":
    case "execCommandApproval":
      return commandCard(params);
    case "item/fileChange/requestApproval":
    case "applyPatchApproval":
      return fileCard(params, recordsOf(changes));
    default:
      return null;
  }
}

export function codexReply(decision: Decision): { decision: (typeof ANSWERS)[Decision] } {
  return { decision: ANSWERS[decision] };
}

/**
 * A command may come as a list of words or as one text: `["git", "status"]` is shown as "git
 * status".
 */
function commandCard({ command, cwd, reason }: Fields): ApprovalCard {
  return card({
    kind: "command",
    detail: Array.isArray(command) ? command.map(textOf).join(" ") : command,
    cwd,
    note: reason,
    canSession: true,
    sessionHint: "Codex will not ask again for this exact command in this chat.",
  });
}

/**
 * "create" needs exactly one change, of type "add"; two added files already count as "edit".
 * Without any path the detail falls back to a general phrase, and `grantRoot` is mentioned just
 * when no reason was given.
 */
function fileCard({ reason, grantRoot }: Fields, changes: Fields[]): ApprovalCard {
  const paths = changes.map((change) => textOf(change.path)).filter(Boolean);
  return card({
    kind: changes.length === 1 && fieldsOf(changes[0]?.kind).type === "add" ? "create" : "edit",
    detail: paths.join("\n") || "Files in this project",
    diffs: changes.map(({ path, diff }) => ({ path, text: diff })),
    note: reason || (grantRoot ? `Write access to ${textOf(grantRoot)}` : ""),
    canSession: true,
    sessionHint: "Codex will not ask again for these files in this chat.",
  });
}
