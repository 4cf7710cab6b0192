/** The `session/request_permission` request of the Agent Client Protocol: Grok, Kimi, OpenCode and Cursor. */

import type { ApprovalCard } from "../../contract/records/chat-message.ts";
import { capitalised } from "../capitalised.ts";
import { type Fields, fieldsOf, isFields, jsonOf, recordsOf, textOf } from "../loose-json.ts";
import { card, type Decision } from "./approval-card.ts";

export interface AcpReply {
  outcome: { outcome: "selected"; optionId: string } | { outcome: "cancelled" };
}

/**
 * Options that allow something for the rest of one chat. Where the CLI offers one, the card offers a yes for
 * the chat too. The option itself is never picked, since it may cover more than a button can name. Every
 * other standing option writes a lasting rule to disk.
 */
const SESSION_OPTIONS: readonly unknown[] = ["allow-edits-session", "approve_always", "always"];

/** Titles for edits that the user would approve unawares under "Edit a file". */
const DRASTIC_TITLES = new Map([
  ["delete", "Delete a file"],
  ["move", "Move a file"],
]);

/** What a patch does to each of its files, where that is an edit like any other. */
const PATCH_EDITS = new Map([
  ["add", "create"],
  ["update", "edit"],
]);

/** The head of a patch. It names the file, in lines that would pass for changed ones. */
const PATCH_HEAD = /^Index: .*\n=+\n--- .*\n\+\+\+ .*\n/;

/** `params.told` is what the call was given, where the CLI's own request doesn't say it. */
export function fromAcp(params: Fields, cli: string): ApprovalCard {
  const call = fieldsOf(params.toolCall);
  const answers = { canSession: offersSession(params), denyEnds: denyEndsTurn(cli) };
  if (isFields(params.told)) {
    const path = call.kind === "read" && pathIn(params.told);
    const what = path ? { title: "Read a file", detail: path } : { detail: jsonOf(params.told, 2) };
    return card({ tool: call.title, ...what, ...answers });
  }
  const input = fieldsOf(call.rawInput);
  const kind = acpKind(call);
  const said = saidIn(call).replace(/^Requesting approval to\s*/i, "");
  const drastic = drasticPatch(input.files);
  // OpenCode asks for the way there first, and then for what it would write.
  const outside = textOf(input.parentDir) && textOf(input.filepath);
  const detail =
    drastic?.detail ||
    outside ||
    input.command ||
    input.url ||
    input.query ||
    pathIn(input) ||
    said ||
    call.title;
  return card({
    kind,
    title:
      drastic?.title ??
      (kind === "edit"
        ? DRASTIC_TITLES.get(textOf(call.kind).toLowerCase())
        : outside && "Use a file outside the project"),
    detail,
    cwd: input.workdir,
    said: kind === "other" && !outside && detail !== call.title ? call.title : "",
    diffs: diffsIn(call),
    ...answers,
  });
}

/** Whether the CLI gives up its whole turn when one request is denied. */
export function denyEndsTurn(cli: string): boolean {
  return cli === "grok" || cli === "opencode";
}

export function acpReply(params: Fields, decision: Decision): AcpReply {
  const option = optionFor(params, decision);
  if (!option) return { outcome: { outcome: "cancelled" } };
  return { outcome: { outcome: "selected", optionId: textOf(option.optionId) } };
}

/** What `acpReply` really tells the CLI, which need not offer what the user chose. */
export function acpDecisionSent(params: Fields, decision: Decision): Decision {
  if (decision === "cancel") return decision;
  if (!optionFor(params, decision)) return "deny";
  return decision === "session" && !offersSession(params) ? "allow" : decision;
}

function acpKind(call: Fields): ApprovalCard["kind"] {
  const kind = textOf(call.kind).toLowerCase();
  const title = textOf(call.title).toLowerCase();
  const input = fieldsOf(call.rawInput);
  if (kind === "execute" || /^(bash|shell|run|execute)\b/.test(title) || input.command) return "command";
  if (kind === "fetch" || input.url) return "fetch";
  if (kind === "search" && title.includes("web")) return "search";
  if (DRASTIC_TITLES.has(kind)) return "edit";
  if (kind !== "edit" && !pathIn(input)) return "other";
  return /^(write|create)\b/.test(title) && !input.old_string ? "create" : "edit";
}

/** Words for a patch that also deletes or moves files. To OpenCode and Codex it is an edit like any other. */
export function drasticPatch(files: unknown): { title: string; detail: string } | undefined {
  const changes = recordsOf(files).map(({ type, filePath, movePath }) => ({
    does: PATCH_EDITS.get(textOf(type)) ?? textOf(type),
    isEdit: PATCH_EDITS.has(textOf(type)),
    path: [filePath, movePath].map(textOf).filter(Boolean).join(" to "),
  }));
  const drastic = changes.filter(({ isEdit }) => !isEdit);
  if (drastic.length === 0) return undefined;
  const verbs = [...new Set([...drastic, ...changes].map(({ does }) => does))].join(" and ");
  return {
    title: `${capitalised(verbs)} ${changes.length > 1 ? "files" : "a file"}`,
    detail: drastic.map(({ does, path }) => `${capitalised(does)} ${path}`).join("\n"),
  };
}

function pathIn(input: Fields): unknown {
  return input.file_path || input.filePath || input.path;
}

function saidIn(call: Fields): string {
  return recordsOf(call.content)
    .filter((entry) => entry.type === "content")
    .map((entry) => fieldsOf(entry.content))
    .filter((content) => content.type === "text")
    .map((content) => textOf(content.text))
    .join("\n");
}

function diffsIn(call: Fields): Fields[] {
  const input = fieldsOf(call.rawInput);
  // OpenCode's `content` holds each file whole, before and after, and leaves out those with a change in indented code.
  if (input.filepath && textOf(input.diff).includes("\n@@")) {
    const files = recordsOf(input.files);
    const patches = files.length > 0 ? files : [{ filePath: input.filepath, patch: input.diff }];
    return patches.map(({ filePath, patch }) => ({
      path: filePath,
      text: textOf(patch).replace(PATCH_HEAD, ""),
    }));
  }
  const given = recordsOf(call.content).filter((entry) => entry.type === "diff");
  if (given.length > 0)
    return given.map((diff) => ({ path: diff.path, old: diff.oldText, new: diff.newText }));
  const text = input.new_string ?? input.content;
  return text === undefined ? [] : [{ path: pathIn(input), old: input.old_string, new: text }];
}

function optionFor(params: Fields, decision: Decision): Fields | undefined {
  const ofKind = (kind: string) => recordsOf(params.options).find((option) => option.kind === kind);
  switch (decision) {
    case "allow":
    case "session":
      return ofKind("allow_once");
    case "deny":
      return ofKind("reject_once");
    case "cancel":
      return undefined;
  }
}

function offersSession(params: Fields): boolean {
  return recordsOf(params.options).some((option) => SESSION_OPTIONS.includes(option.optionId));
}
