/** Claude's `can_use_tool` control request. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, jsonOf, parseJson, recordsOf, textOf } from "../loose-json.ts";
import { browserCard, type OpenPage } from "./approval-browser.ts";
import { type CardFields, card, type Decision } from "./approval-card.ts";

export type ClaudeReply = { behavior: "allow"; updatedInput: Fields } | { behavior: "deny"; message: string };

/** What a file holds before a call changes it. The call has only the new text. Null if it can't be shown. */
export type FileNow = string | null | undefined;

const SESSION_HINT = "Claude will not ask again for what this button names, until you close the chat.";
export const UNSEEN = "What the file holds now can't be shown.";
export const BROWSER = "mcp__tamsel_browser__browser";
export const EDITS = /^(Edit|MultiEdit|Write|NotebookEdit)$/;
/** Claude's tools that run a shell command. "Bash" gives the output at the end, and "Monitor" as it comes. */
export const SHELLS: readonly unknown[] = ["Bash", "Monitor"];

/** `now` is undefined where there is no such file. */
export function fromClaude(request: Fields, now?: FileNow, page?: OpenPage): ApprovalCard {
  const { note, ...fields } = toolFields(request, now, page);
  const outside = request.blocked_path && `Outside the project: ${textOf(request.blocked_path)}`;
  return card({
    ...fields,
    note: [note, request.decision_reason || outside].filter(Boolean).join("\n"),
    sessionHint: SESSION_HINT,
    reasonReaches: true,
  });
}

/** A yes for the whole chat is remembered by the app. To Claude it is a yes for this call. */
export function claudeReply(request: Fields, decision: Decision, message = ""): ClaudeReply {
  if (decision === "allow" || decision === "session")
    return { behavior: "allow", updatedInput: fieldsOf(request.input) };
  return { behavior: "deny", message: denial(decision, message.trim()) };
}

function toolFields(request: Fields, now: FileNow, page?: OpenPage): CardFields {
  const input = fieldsOf(request.input);
  const path = input.file_path;
  const file = { detail: path };
  const replacement = (edit: Fields) => ({ path, old: edit.old_string, new: edit.new_string });
  switch (request.tool_name) {
    case "Bash":
    case "Monitor":
    case "PowerShell":
      return { kind: "command", detail: input.command, cwd: request.cwd, said: input.description };
    case "Write":
      if (now === undefined) return { ...file, kind: "create", diffs: [{ path, new: input.content }] };
      return {
        ...file,
        kind: "edit",
        title: "Replace a file",
        note: now === null ? UNSEEN : "",
        diffs: [{ path, old: now, new: input.content }],
      };
    case "Edit":
      return {
        ...file,
        kind: "edit",
        ...(input.replace_all ? everyPlace(input, now) : { diffs: [replacement(input)] }),
      };
    case "MultiEdit":
      return { ...file, kind: "edit", title: "Edit a file", diffs: recordsOf(input.edits).map(replacement) };
    case "NotebookEdit":
      return { kind: "edit", detail: input.notebook_path, ...cellChange(input, now) };
    case "Read":
      return { ...file, title: "Read a file" };
    case BROWSER:
      return browserCard(input, page);
    case "WebFetch":
      return {
        kind: "fetch",
        detail: input.url,
        said: input.prompt ? `To find: ${textOf(input.prompt)}` : "",
      };
    case "WebSearch":
      return { kind: "search", detail: input.query };
    default:
      return { kind: "other", tool: request.display_name || request.tool_name, detail: jsonOf(input, 2) };
  }
}

/**
 * The change when every matching place is replaced: each changed line with its number. An old text of several
 * lines is shown once, with the number of places in the title.
 */
function everyPlace(input: Fields, now: FileNow): CardFields {
  const [path, old, fresh] = [input.file_path, textOf(input.old_string), textOf(input.new_string)];
  const places = old ? (now ?? "").split(old).length - 1 : 0;
  if (places === 0)
    return { title: "Edit every matching place in a file", diffs: [{ path, old, new: fresh }] };
  const lines = (now ?? "").split("\n").flatMap((line, index) => {
    const changed = line.replaceAll(old, () => fresh);
    return line.includes(old) ? [`Line ${index + 1}`, `- ${line}`, `+ ${changed}`] : [];
  });
  return {
    title: places > 1 ? `Edit a file in ${places} places` : "",
    diffs: [lines.length > 0 ? { path, text: lines.join("\n") } : { path, old, new: fresh }],
  };
}

function cellChange(
  { notebook_path: path, cell_id, edit_mode, new_source }: Fields,
  now: FileNow,
): CardFields {
  if (edit_mode === "insert") return { title: "Add a notebook cell", diffs: [{ path, new: new_source }] };
  const cells = recordsOf(fieldsOf(parseJson(now ?? "")).cells);
  // A notebook of an older format gives its cells no ids, and then Claude counts them.
  const [, index] = /^cell-(\d+)$/.exec(textOf(cell_id)) ?? [];
  const { source } = cells.find(({ id }) => id === cell_id) ?? cells[Number(index)] ?? {};
  const old = Array.isArray(source) ? source.join("") : source;
  if (edit_mode === "delete") return { title: "Delete a notebook cell", diffs: [{ path, old }] };
  return { title: "Edit a notebook cell", diffs: [{ path, old, new: new_source }] };
}

function denial(decision: Decision, reason: string): string {
  if (reason) return `The user denied this action and said: ${reason}`;
  if (decision === "cancel") return "The user stopped the turn before answering.";
  return "The user denied this action. Do not try another way to do it; ask the user what they want instead.";
}
