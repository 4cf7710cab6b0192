/** The helpers that a turn started together: a fold of rows, one for each, with what it does or has answered. */
import "./helper-row.css";
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { HelperMessage } from "../../../../../common/contract/records/chat-message.ts";
import { sanitizeText } from "../../../../../common/rules/answers/agent-output.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { formatTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import { h, setText } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { helperNotes } from "../../model/chats/helper-notes.ts";
import { isHelperRunning } from "../../model/live/running-helpers.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { announce } from "../../model/view-events.ts";
import type { ViewPart } from "../../model/view-part.ts";
import { fold } from "../folds.ts";
import { type KeptRows, placeRows } from "../kept-rows.ts";
import { renderMarkdown } from "../markdown/blocks.ts";
import { agentToolPhrase } from "./tool-phrases.ts";

const AGENT_STARTING = "Starting";
const HELPER_LINE_CHARS = 48;
const GAP = "  ·  ";

const helpers = ownState(() => ({
  /** What each running helper last said it was doing, by its message. */
  doing: new Map<string, string>(),
}));

export const helperSteps: ViewPart = {
  hears: {
    "agent-delta"({ chatId, messageId, text, tool }) {
      const phrase = tool ? agentToolPhrase(tool) : lastLine(text);
      if (!phrase) return;
      helpers.doing.set(messageId, phrase);
      redraw.workingLine(chatId);
    },
    "message-update"({ message }) {
      if (message.kind === "agent" && message.done) helpers.doing.delete(message.id);
    },
  },
};

/**
 * The group is open while one of its helpers works. Then it closes, so that the user reads the answer next.
 */
export function helperGroup(
  run: HelperMessage[],
  drawn: HTMLElement[],
  { chatId, rows }: { chatId: string; rows: KeptRows },
): HTMLElement {
  const first = run[0]!.id;
  const list = rows.keep(`helper-rows:${first}`, [], () => h("div", { class: "agent-helper-rows" }));
  placeRows(list, drawn);
  const openAtFirst = run.some(isHelperRunning);
  const { title, meta } = helperGroupWords(run);
  return rows.keep(`helpers:${first}`, [title, meta, openAtFirst], () =>
    fold({
      key: `${chatId}:agents:${first}`,
      className: "agent-helper-group",
      summary: [
        h("span", { class: "agent-tool-icon" }, iconElement("people", 14)),
        h("span", { class: "agent-helper-title" }, title),
        ...(meta ? [h("span", { class: "agent-helper-figures" }, meta)] : []),
      ],
      body: () => list,
      openAtFirst,
    }),
  );
}

export function helperGroupWords(run: HelperMessage[]): { title: string; meta: string } {
  const count = run.length === 1 ? "1 agent" : `${run.length} agents`;
  const working = run.filter(isHelperRunning).length;
  const done = run.length - working;
  if (working > 0) return { title: `${count} working`, meta: done > 0 ? `· ${done} done` : "" };

  const timed = run.filter(({ at, durationMs }) => at && durationMs);
  const start = Math.min(...run.flatMap(({ at }) => at || []));
  const span = Math.max(...timed.map(({ at, durationMs = 0 }) => at + durationMs)) - start;
  const stopped = run.filter(({ stranded }) => stranded).length;
  const tokens = run.reduce((sum, helper) => sum + (helper.tokens ?? 0), 0);
  const parts = [
    stopped > 0 && `${stopped} stopped`,
    Number.isFinite(span) && span > 0 && formatDuration(span),
    tokens > 0 && `${formatTokens(tokens)} tokens`,
  ];
  return {
    title: `Worked with ${count}`,
    meta: parts.flatMap((part) => (part ? `· ${part}` : [])).join(" "),
  };
}

/** One line, which opens on the helper's report once it has one. */
export function helperRow(helper: HelperMessage, { id: chatId, cwd }: OpenedChat): HTMLElement {
  const { id, text } = helper;
  const name = helper.name || "agent";
  const runs = isHelperRunning(helper);
  const summary = [
    h("span", { class: "agent-helper-mark" }, helperMark(helper)),
    h("span", { class: "agent-tool-label" }, name),
    h("span", { class: "agent-helper-state", id: `agentState-${id}` }, helperStateText(helper)),
    ...(runs ? [h("span", { class: "agent-helper-clock", id: `agentTime-${id}` }, clockOf(helper))] : []),
  ];
  const line = text
    ? fold({
        key: `${chatId}:agent:${id}`,
        className: "agent-msg-helper",
        summary,
        openAtFirst: runs,
        body: () => h("div", { class: "agent-fold-body agent-msg-text" }, renderMarkdown(text, cwd)),
      })
    : h("div", { class: "agent-msg-helper is-empty" }, ...summary);
  const watch = iconButton("sidebar", `Watch ${name}`);
  watch.dataset.tip = "Watch this agent";
  watch.classList.add("agent-helper-watch");
  onPress(watch, () => announce({ kind: "helper-asked", chatId, messageId: id }));
  const row = h(
    "div",
    { class: "agent-helper-row", id: `agentRow-${id}`, "data-state": stateOf(helper) },
    line,
    watch,
  );
  row.classList.toggle("is-watched", helperNotes.watchedId === id);
  return row;
}

/** Moves its clock on, and says what it is doing now. */
export function paintHelperRow(helper: HelperMessage): void {
  setText(document.getElementById(`agentState-${helper.id}`), helperStateText(helper));
  setText(document.getElementById(`agentTime-${helper.id}`), clockOf(helper));
}

export function helperMark(helper: HelperMessage): Element {
  const icons = { working: null, stopped: "stop", failed: "warning", done: "check" } as const;
  const icon = icons[stateOf(helper)];
  return icon ? iconElement(icon, 14) : spinnerElement("sm");
}

export function helperStateText(helper: HelperMessage): string {
  const { id, stranded, failed, durationMs = 0, tools = 0, tokens = 0 } = helper;
  if (isHelperRunning(helper)) return helpers.doing.get(id) ?? AGENT_STARTING;
  if (stranded) return "stopped before it answered";
  return [
    failed,
    durationMs > 0 && formatDuration(durationMs),
    tools > 0 && `${tools} ${tools === 1 ? "tool" : "tools"}`,
    tokens > 0 && `${formatTokens(tokens)} tokens`,
  ]
    .filter(Boolean)
    .join(GAP);
}

function stateOf(helper: HelperMessage): "working" | "stopped" | "failed" | "done" {
  if (isHelperRunning(helper)) return "working";
  if (helper.stranded) return "stopped";
  return helper.failed ? "failed" : "done";
}

function clockOf({ at }: HelperMessage): string {
  return `· ${formatDuration(at && Date.now() - at)}`;
}

function lastLine(text: string): string {
  return sanitizeText(text).trim().split("\n").at(-1)!.slice(0, HELPER_LINE_CHARS);
}
