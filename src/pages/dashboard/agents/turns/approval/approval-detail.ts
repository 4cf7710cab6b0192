/** What exactly an agent asks to do. */
import type { ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";
import { nameOf } from "../../../../../common/rules/approvals/agent-approvals.ts";
import { h } from "../../../../design/elements.ts";
import { asItRuns, foldEmptyLines, wholeText } from "../../../../shared/read-first.ts";
import { lightenText } from "../heavy-text.ts";
import { renderMarkdown } from "../markdown/blocks.ts";

type Diff = NonNullable<ApprovalRow["diffs"]>[number];

const SUBJECT_MAX = 90;

export function approvalDetail(request: ApprovalRow): HTMLElement[] {
  const { kind, note, said, detail, diffs = [], cwd } = request;
  const showsDiffs = (kind === "create" || kind === "edit") && diffs.length > 0;
  return [
    note && h("p", { class: "agent-approval-note" }, note),
    // Named as the agent's words, which could pass for a sentence of the app's.
    said && h("p", { class: "agent-approval-aside" }, `${nameOf(request.cli)} says: `, h("q", {}, said)),
    ...(showsDiffs
      ? [detail && h("p", { class: "agent-approval-path" }, asItRuns(detail)), approvalDiff(diffs)]
      : [
          detail &&
            (request.cursorRequest === "plan" ? plan(request) : codeBox(h("pre", {}, ...wholeText(detail)))),
        ]),
    cwd && h("p", { class: "agent-approval-aside" }, `In ${asItRuns(cwd)}`),
  ].filter((part) => part instanceof HTMLElement);
}

export function approvalTitle({ title }: ApprovalRow): string {
  return title || "Approve an action";
}

export function approvalName(request: ApprovalRow): string {
  return `${nameOf(request.cli)} asks: ${approvalTitle(request)}`;
}

/** The whole request: a screen reader says a group's name on the way to its first button, and nothing else that it holds. */
export function spokenApproval(request: ApprovalRow, detail: readonly HTMLElement[]): string {
  const parts = detail.map((part) => {
    const lines = [...part.querySelectorAll(".t-ln")].map((line) => line.textContent);
    return lines.join("\n") || part.textContent;
  });
  return [approvalName(request), ...parts].join(". ");
}

/** The request in one line. */
export function approvalSubject({ kind, detail, title, cursorRequest }: ApprovalRow): string {
  // A tool's input may be JSON, of which one line says nothing.
  if (cursorRequest === "plan" || (kind === "other" && detail.startsWith("{"))) return title;
  const lines = detail.trim().split(/\s*\n\s*/);
  // Of the browser's steps the last one mostly counts, such as the press that sends what was filled in.
  const hasSteps = kind === "other" && lines.length > 1;
  const line = asItRuns(hasSteps ? lines.join("; ") : lines[0]!);
  if (line.length <= SUBJECT_MAX) return line;
  const end = hasSteps ? line.slice(-SUBJECT_MAX / 2) : "";
  return `${line.slice(0, SUBJECT_MAX - 3 - end.length)}...${end}`;
}

/** A plan is drawn as an answer is. It is written to be read, and nothing in it is run. */
function plan({ detail, cwd }: ApprovalRow): HTMLElement {
  return h("div", { class: "agent-msg-text agent-approval-plan" }, renderMarkdown(detail, cwd ?? ""));
}

function approvalDiff(diffs: Diff[]): HTMLElement {
  const pre = h("pre");
  for (const diff of diffs) {
    if (diffs.length > 1 && diff.path) pre.append(diffRow(diff.path, "is-file"));
    for (const line of foldEmptyLines(diffLines(diff), { isDiff: true }))
      pre.append(
        typeof line === "string" ? diffRow(line, changeOf(line)) : h("span", { class: "t-ln" }, line),
      );
  }
  return codeBox(pre);
}

function diffLines({ text, old, new: fresh }: Diff): string[] {
  // A line feed at the very end begins no further line.
  if (text) return text.replace(/\n$/, "").split("\n");
  // That line feed is only a change if one side lacks it.
  const ends = (fresh ?? "").endsWith("\n") && (!old || old.endsWith("\n"));
  const marked = (mark: string, side?: string) =>
    (ends ? side?.slice(0, -1) : side)?.split("\n").map((line) => `${mark} ${line}`) ?? [];
  return [...marked("-", old || undefined), ...marked("+", fresh)];
}

function changeOf(line: string): string {
  if (line.startsWith("+")) return "is-added";
  return line.startsWith("-") ? "is-removed" : "";
}

function diffRow(line: string, look: string): HTMLElement {
  return h("span", { class: `t-ln ${look}` }, asItRuns(line));
}

function codeBox(pre: HTMLElement): HTMLElement {
  pre.tabIndex = 0;
  return h("div", { class: "t-code agent-approval-detail" }, lightenText(pre));
}
