/*
 * Shows each helper agent as a folded line with its name, its state and a time. Incoming deltas
 * store the latest phrase in a shared map by message id and ask for the chat's working line to be
 * redrawn; `stateText` reads that map when a row is built or repainted. The state element's id is
 * made from the helper's id, which is how a repaint finds it without holding a reference.
 */
import type { HelperMessage } from "../../../../contract/records/chat-message.ts";
import { h, setText } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { sanitizeText } from "../../../../rules/answers/agent-output.ts";
import { formatDuration } from "../../../../rules/chats/format-duration.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import type { ViewPart } from "../../model/view-part.ts";
import { fold } from "../folds.ts";
import { renderMarkdown } from "../markdown/blocks.ts";
import { agentToolPhrase } from "./tool-phrases.ts";

const AGENT_STARTING = "Starting";
const HELPER_LINE_CHARS = 48;

const helpers = ownState(() => ({
  /** What each running helper last said it was doing, by its message. */
  doing: new Map<string, string>(),
}));

export const helperSteps: ViewPart = {
  hears: {
    "agent-delta"({ chatId, messageId, text, tool }) {
      const phrase = tool ? agentToolPhrase(tool) : lastLine(text);
      // A delta that yields no words leaves the earlier phrase standing.
      if (!phrase) return;
      helpers.doing.set(messageId, phrase);
      redraw.workingLine(chatId);
    },
    "message-update"({ message }) {
      // The phrase can go now, because the state of a helper that is done is told by its ending
      // and no longer read from the map.
      if (message.kind === "agent" && message.done) helpers.doing.delete(message.id);
    },
  },
};

/** A helper agent in one line, which opens on its answer, or on its task while it has none. */
export function helperRow(helper: HelperMessage, chatId: string): HTMLElement {
  const row = fold({
    key: `${chatId}:helper:${helper.id}`,
    className: "agent-msg-helper",
    summary: [
      h("span", { class: "agent-tool-icon" }, iconElement("people", 14)),
      h("span", { class: "agent-tool-label" }, helper.name || "Helper agent"),
      h("span", { class: "agent-helper-state", id: `agentState-${helper.id}` }, stateText(helper)),
    ],
    body: () =>
      h(
        "div",
        { class: "agent-fold-body agent-msg-text" },
        renderMarkdown(helper.text || helper.askedTo || ""),
      ),
  });
  row.id = `agentRow-${helper.id}`;
  return row;
}

/** Moves its clock on, and says what it is doing now. */
export function paintHelperRow(helper: HelperMessage): void {
  setText(document.getElementById(`agentState-${helper.id}`), stateText(helper));
}

export function isHelperRunning({ done, stranded }: HelperMessage): boolean {
  return !done && !stranded;
}

function stateText(helper: HelperMessage): string {
  if (isHelperRunning(helper)) {
    const doing = helpers.doing.get(helper.id) ?? AGENT_STARTING;
    // A missing or zero start is passed on as it is, so the clock never counts from 1970.
    return `${doing} · ${formatDuration(helper.at && Date.now() - helper.at)}`;
  }
  // `stranded` wins over `failed`, and `failed` itself holds the words to show. A duration that is
  // missing or zero is left out.
  const ending = helper.stranded ? "no answer" : helper.failed || "done";
  return helper.durationMs ? `${ending} · ${formatDuration(helper.durationMs)}` : ending;
}

function lastLine(text: string): string {
  // Trimming comes before the split, so a closing line feed does not leave an empty last line:
  // "Reading\nTesting\n" gives "Testing". The cut keeps at most 48 characters.
  return sanitizeText(text).trim().split("\n").at(-1)!.slice(0, HELPER_LINE_CHARS);
}
