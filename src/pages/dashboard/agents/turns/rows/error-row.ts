import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ChatMessage, ErrorMessage } from "../../../../../common/contract/records/chat-message.ts";
import { visibleTurnItems } from "../../../../../common/rules/chats/turn-order.ts";
import { opensTurn } from "../../../../../common/rules/chats/turns.ts";
import { CLI_FACTS, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { signedOutCli } from "../../../../../common/rules/clis/agent-signed-out.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { alternativesFor } from "../../model/settings/other-agents.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { fold } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";
import { buttonRow, limitCard, signedOutLine, tryAgain } from "./holdup-rows.ts";

/** A longer one is folded, but for its end. */
const LONGEST_ERROR = 1500;
const SHOWN_END = 600;

export function errorRow(message: ErrorMessage, chat: OpenedChat): HTMLElement {
  if (message.limit) return limitCard(message.limit, chat, endsInError(chat, message));
  const cli = signedOutCli(message, cliOf(chat.coderChoiceId));
  if (cli !== null) return signedOutLine(cli, chat, endsInError(chat, message));
  const title = message.crash && `${CLI_FACTS[message.crash.cli].label} stopped unexpectedly`;
  return h(
    "div",
    {
      class: `agent-msg-error${message.agentsCut ? " is-holdup" : ""}`,
      ...(title && { role: "group", "aria-label": title }),
    },
    iconElement(message.agentsCut ? "stop" : "warning"),
    h(
      "div",
      {},
      message.crash && h("p", {}, h("strong", {}, title!), "Send a message to carry on."),
      ...lastWords(message),
      isWhyTurnFailed(chat, message) && buttonRow(tryAgain(chat)),
      message.agentsCut && endsInError(chat, message) && buttonRow(tryAgain(chat, { label: "Go on" })),
    ),
  );
}

/** What the row's look depends on beside its message. */
export function errorRowSources(message: ErrorMessage, chat: OpenedChat): unknown[] {
  const offered = message.limit ? alternativesFor(message.limit, chat) : [];
  return [endsInError(chat, message), isWhyTurnFailed(chat, message), ...offered.map(({ id }) => id)];
}

/** Once anything but its turn's closing row follows an error, it is only a record of what happened. */
export function endsInError({ id, messages }: OpenedChat, message: ChatMessage | undefined): boolean {
  return (
    message?.kind === "error" &&
    message === messages.findLast(({ kind }) => kind !== "meta") &&
    !isAnswering(id)
  );
}

/**
 * Whether the newest turn ended with this error. What is told behind a closing row is about something else, such as a disk
 * that took no more.
 */
function isWhyTurnFailed({ id, messages }: OpenedChat, message: ErrorMessage): boolean {
  if (isAnswering(id)) return false;
  const turn = messages.slice(messages.findLastIndex(opensTurn) + 1);
  if (turn.at(-1)?.kind === "meta") turn.pop();
  return visibleTurnItems(turn).at(-1) === message && turn.every(({ kind }) => kind !== "meta");
}

/** A program that dies may print its whole source before it says why. */
function lastWords({ id, text, crash }: ErrorMessage): HTMLElement[] {
  const words = crash?.lastWords ?? text;
  if (!words) return [];
  const shown = (part: string) => lightenText(h("p", {}, crash ? h("samp", {}, part) : part));
  if (words.length <= LONGEST_ERROR) return [shown(words)];
  const from = words.length - SHOWN_END;
  const start = fold({
    key: `error:${id}`,
    className: "agent-error-start",
    summary: ["What it printed before"],
    body: () => shown(words.slice(0, from)),
  });
  return [start, shown(`…${words.slice(from)}`)];
}
