/** The `requestApproval` requests of Codex's app-server. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, jsonOf, recordsOf, textOf } from "../loose-json.ts";
import { lineForShell } from "../rights/shell-commands.ts";
import { drasticPatch } from "./approval-acp.ts";
import { browserCard, type OpenPage } from "./approval-browser.ts";
import { card, type Decision } from "./approval-card.ts";
import { UNSEEN } from "./approval-claude.ts";

/** The app remembers a yes for the whole chat. Codex's own would cover more than the button says. */
const ANSWERS = { allow: "accept", session: "accept", deny: "decline", cancel: "cancel" } as const;

const SESSION_HINT = "Codex will not ask again for what this button names, until you close the chat.";

/** How Codex asks whether a tool of an MCP server may run. */
const ELICITATION = "mcpServer/elicitation/request";
export const BROWSER_SERVER = "tamsel_browser";

/**
 * Null for a request that is no approval. A request to change files holds no diff, so `changes` are those
 * that Codex announced with the item before it. In a change that adds a file, `now` is what its path already
 * holds, if anything.
 */
export function fromCodex(
  method: string,
  params: Fields,
  changes?: unknown,
  page?: OpenPage,
): ApprovalCard | null {
  switch (method) {
    case "item/commandExecution/requestApproval":
    case "execCommandApproval":
      return commandCard(params);
    case "item/fileChange/requestApproval":
    case "applyPatchApproval":
      return fileCard(params, recordsOf(changes));
    case ELICITATION:
      return toolCard(params, page);
    default:
      return null;
  }
}

/** The result for a request of this method. */
export function codexAnswer(method: string, decision: Decision): object {
  const answer = ANSWERS[decision];
  return method === ELICITATION ? { action: answer, content: null } : { decision: answer };
}

/** A tool of an MCP server, by the name under which a yes for the chat is remembered. Empty for any other request. */
export function askedTool(method: string, { _meta, serverName }: Fields): string {
  const { codex_approval_kind, tool_name } = fieldsOf(_meta);
  return method === ELICITATION && codex_approval_kind ? jsonOf([serverName, tool_name]) : "";
}

/** Null for a question of the server's own. It comes by the same method, but a card can't take an answer. */
function toolCard({ _meta, serverName, message }: Fields, page?: OpenPage): ApprovalCard | null {
  const { codex_approval_kind, tool_name, tool_params } = fieldsOf(_meta);
  if (codex_approval_kind !== "mcp_tool_call") return null;
  if (serverName === BROWSER_SERVER)
    return card({ ...browserCard(fieldsOf(tool_params), page), canSession: true, sessionHint: SESSION_HINT });
  return card({
    tool: tool_name || serverName,
    detail: jsonOf(tool_params, 2),
    said: message,
    canSession: true,
    sessionHint: "Codex will not ask again for this tool in this chat.",
  });
}

function commandCard({ command, cwd, reason }: Fields): ApprovalCard {
  return card({
    kind: "command",
    detail: lineForShell(Array.isArray(command) ? command.map(textOf).join(" ") : textOf(command)),
    cwd,
    said: reason,
    canSession: true,
    sessionHint: SESSION_HINT,
  });
}

function fileCard({ reason, grantRoot }: Fields, changes: Fields[]): ApprovalCard {
  const paths = changes.map((change) => textOf(change.path)).filter(Boolean);
  const files = changes.map(({ path, kind }) => {
    const { type, move_path } = fieldsOf(kind);
    return { type: move_path ? "move" : type, filePath: path, movePath: move_path };
  });
  const drastic = drasticPatch(files);
  const isAdded = changes.length === 1 && fieldsOf(changes[0]?.kind).type === "add";
  const isNew = changes[0]?.now === undefined;
  return card({
    kind: isAdded && isNew ? "create" : "edit",
    title: drastic?.title ?? (isAdded && !isNew ? "Replace a file" : ""),
    detail: drastic?.detail || paths.join("\n") || "Files in this project",
    diffs: changes.map(diffOf),
    note: changes.some(({ now }) => now === null)
      ? UNSEEN
      : grantRoot
        ? `Write access to ${textOf(grantRoot)}`
        : "",
    said: reason,
    canSession: true,
    sessionHint: "Codex will not ask again for these files in this chat.",
  });
}

/** For an added or deleted file, Codex gives the text itself, whose lines must not be read as a diff's. */
function diffOf({ path, kind, diff, now }: Fields): Fields {
  const { type } = fieldsOf(kind);
  if (type === "add" && now) return { path, old: now, new: diff };
  return { path, [type === "add" ? "new" : type === "delete" ? "old" : "text"]: diff };
}
