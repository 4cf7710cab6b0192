import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ChatMessage, ErrorMessage } from "../../../../../common/contract/records/chat-message.ts";
import { isWorkBegun } from "../../../../../common/rules/chats/going-on.ts";
import { isAgentText } from "../../../../../common/rules/chats/turn-answer.ts";
import { turnInOrder, visibleTurnItems } from "../../../../../common/rules/chats/turn-order.ts";
import { isOwnWords, opensTurn, turnsOf } from "../../../../../common/rules/chats/turns.ts";
import { CLI_FACTS, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { signedOutCli } from "../../../../../common/rules/clis/agent-signed-out.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { alternativesFor } from "../../model/settings/other-agents.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { fold } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";
import { buttonRow, cutOffCard, limitCard, signedOutLine, tryAgain } from "./holdup-rows.ts";

/** A longer error is folded, except for its end. */
const LONGEST_ERROR = 1500;
const SHOWN_END = 600;
/** The advice with which a CLI's error may end. */
const SEND_AGAIN = " Send your message again.";

export function errorRow(message: ErrorMessage, chat: OpenedChat): HTMLElement {
  if (message.limit) return limitCard(message.limit, chat, endsInError(chat, message));
  const cli = signedOutCli(message, cliOf(chat.coderChoiceId));
  if (cli !== null) return signedOutLine(cli, message.refusedBy, chat, endsInError(chat, message));
  if (message.agentsCut) return cutOffCard(message.text, chat, endsInError(chat, message));
  const title = message.crash && `${CLI_FACTS[message.crash.cli].label} stopped unexpectedly`;
  return h(
    "div",
    {
      class: "agent-msg-error",
      ...(title && { role: "group", "aria-label": title }),
    },
    iconElement("warning"),
    h(
      "div",
      {},
      message.crash && h("p", {}, h("strong", {}, title!), "Send a message to carry on."),
      ...lastWords(message, chat),
      isWhyTurnFailed(chat, message) && buttonRow(tryAgain(chat)),
    ),
  );
}

/** What the row's look depends on beside its message. */
export function errorRowSources(message: ErrorMessage, chat: OpenedChat): unknown[] {
  const offered = message.limit ? alternativesFor(message.limit, chat) : [];
  const words = wordsOf(message, chat);
  return [endsInError(chat, message), isWhyTurnFailed(chat, message), words, ...offered.map(({ id }) => id)];
}

/** Whether the row offers a way on, which goes as soon as the chat has gone on. */
export function offersWayOn(chat: OpenedChat, message: ChatMessage): boolean {
  return message.kind === "error" && (endsInError(chat, message) || isWhyTurnFailed(chat, message));
}

/** Once anything but its turn's closing row follows an error, it is only a record of what happened. */
function endsInError({ id, isForeign, messages }: OpenedChat, message: ErrorMessage): boolean {
  if (isForeign || isAnswering(id)) return false;
  // Words that the agent was in the middle of are saved after the error, and drawn before it.
  const newest = turnInOrder(messages.slice(messages.findLastIndex(opensTurn) + 1));
  // What its process took along is told after the error that ended it, and takes no button from that one.
  const counts = (row: ChatMessage) =>
    row.kind !== "meta" && (message.agentsCut || row.kind !== "error" || !row.agentsCut);
  return message === newest.findLast(counts);
}

/**
 * Whether the newest turn failed with this error, and nobody has gone on since. An error after the closing
 * row is about something else, such as a full disk. So is one in a job's report.
 */
function isWhyTurnFailed({ id, messages }: OpenedChat, message: ErrorMessage): boolean {
  const newest = turnsOf(messages).at(-1);
  if (isAnswering(id) || !newest) return false;
  const parts = newest.segments ?? [newest];
  const at = parts.findIndex(({ items }) => items.includes(message));
  const since = parts.slice(at + 1).flatMap(({ items }) => items);
  if (!parts[at]?.user || since.some((row) => row.kind === "error" || isOwnWords(row))) return false;
  // A message that joined the turn and failed with it may follow the error, or a note on a running job.
  const isBeside = (row: ChatMessage) =>
    row.role === "user" || (isAgentText(row) && row.phase === "commentary");
  return message === visibleTurnItems(turnInOrder(parts[at].items)).findLast((row) => !isBeside(row));
}

/** The error's words, without the advice to send the message again if that would repeat finished steps. */
function wordsOf(message: ErrorMessage, { messages }: OpenedChat): string {
  const words = message.crash?.lastWords ?? message.text;
  if (!words.endsWith(SEND_AGAIN)) return words;
  const at = messages.indexOf(message);
  const next = messages.findIndex((row, index) => index > at && opensTurn(row));
  const isBegun = isWorkBegun(next < 0 ? messages : messages.slice(0, next));
  return isBegun ? words.slice(0, -SEND_AGAIN.length) : words;
}

/**
 * Of a long text, only the end is shown: a program that dies may print its whole source before it says why.
 */
function lastWords(message: ErrorMessage, chat: OpenedChat): HTMLElement[] {
  const { id, crash } = message;
  const words = wordsOf(message, chat);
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
