/** Claude's `can_use_tool` control request. */
import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, jsonOf, parseJson, recordsOf, textOf } from "../loose-json.ts";
import { type CardFields, card, type Decision } from "./approval-card.ts";

export type ClaudeReply =
  | { behavior: "allow"; updatedInput: Fields; updatedPermissions?: Fields[] }
  | { behavior: "deny"; message: string };

/** The text of the file that a call changes, which names only what it puts there. Null when it can't be shown. */
export type FileNow = string | null | undefined;

const COMMAND_HINT = "Claude will not ask again for what this button names, until you close the chat.";
const EDIT_HINT = "Claude will not ask again for edits in this chat.";
export const UNSEEN = "What the file holds now can't be shown.";
export const BROWSER = "mcp__tamsel_browser__browser";
const KEPT_BY_APP: readonly unknown[] = ["Bash", "PowerShell", BROWSER];
const EDITS = /^(Edit|MultiEdit|Write|NotebookEdit)$/;

/** `now` is undefined where there is no such file. */
export function fromClaude(request: Fields, now?: FileNow): ApprovalCard {
  const fields = toolFields(request, now);
  const outside = request.blocked_path ? `Outside the project: ${textOf(request.blocked_path)}` : "";
  const rules = standingRules(request).map((rule) => ruleWords(rule, request));
  return card({
    ...fields,
    note: fields.note || request.decision_reason || outside,
    canSession: rules.length > 0,
    sessionRule: [...new Set(rules)].join(", "),
    reasonReaches: true,
  });
}

export function claudeReply(request: Fields, decision: Decision, message = ""): ClaudeReply {
  const updatedInput = fieldsOf(request.input);
  if (decision === "allow") return { behavior: "allow", updatedInput };
  if (decision !== "session") return { behavior: "deny", message: denial(decision, message.trim()) };
  const rules = keptByClaude(request);
  // Any other destination would write a rule into the settings file inside the user's project.
  const permission = { type: "addRules", behavior: "allow", destination: "session", rules };
  return { behavior: "allow", updatedInput, updatedPermissions: rules.length > 0 ? [permission] : [] };
}

/**
 * Of a file in the project that Claude doesn't take for a delicate one. A yes for the chat covers these, and the app
 * remembers it: with a mode or a rule for edits, Claude would also let commands write unasked, and anywhere in the project.
 */
export function isUsualEdit(request: Fields): boolean {
  const [mode, ...more] = recordsOf(request.permission_suggestions);
  const isPlain = mode?.type === "setMode" && more.length === 0 && !request.decision_reason;
  return isPlain && EDITS.test(textOf(request.tool_name));
}

/** Of a yes for the chat, the rules that Claude itself goes by, as its settings word them. */
export function claudeRules(request: Fields): string[] {
  return keptByClaude(request).map(({ toolName, ruleContent }) => {
    const content = textOf(ruleContent).replaceAll(/[\\()]/g, "\\$&");
    return content ? `${textOf(toolName)}(${content})` : textOf(toolName);
  });
}

/** The app itself keeps to a yes for the others. */
function keptByClaude(request: Fields): Fields[] {
  return standingRules(request).filter(({ toolName }) => !KEPT_BY_APP.includes(toolName));
}

/**
 * Of what Claude proposes for the whole chat, the rules: they allow what their words say, and a mode or a further folder
 * allows more. A job runs whatever it is handed, so a rule for that would let every command run unasked.
 */
function standingRules(request: Fields): Fields[] {
  const rules = recordsOf(request.permission_suggestions)
    .filter(({ type, behavior }) => type === "addRules" && behavior === "allow")
    .flatMap(({ rules }) => recordsOf(rules));
  return jsonOf([rules, fieldsOf(request.input).command]).includes("tamsel-job") ? [] : rules;
}

function ruleWords({ toolName, ruleContent }: Fields, { input }: Fields): string {
  const content = textOf(ruleContent).replace(/^domain:/, "");
  if (toolName === "Read") return `reading ${content.replace(/^\/\//, "/")}`;
  return content === fieldsOf(input).command ? "this command" : content || "this tool";
}

function toolFields(request: Fields, now: FileNow): CardFields {
  const input = fieldsOf(request.input);
  const path = input.file_path;
  const file = { detail: path, sessionHint: EDIT_HINT };
  const replacement = (edit: Fields) => ({ path, old: edit.old_string, new: edit.new_string });
  switch (request.tool_name) {
    case "Bash":
      return {
        kind: "command",
        detail: input.command,
        cwd: request.cwd,
        note: input.description,
        sessionHint: COMMAND_HINT,
      };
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
    case "WebFetch":
      return { kind: "fetch", detail: input.url, note: input.prompt && `To find: ${textOf(input.prompt)}` };
    case "WebSearch":
      return { kind: "search", detail: input.query };
    default:
      return { kind: "other", tool: request.display_name || request.tool_name, detail: jsonOf(input, 2) };
  }
}

/** Each line that changes, with its number. An old text of several lines stands there once, and its places are counted. */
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
