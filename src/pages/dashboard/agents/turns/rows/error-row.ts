import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ChatMessage, ErrorMessage } from "../../../../../common/contract/records/chat-message.ts";
import { CLI_FACTS, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { signedOutCli } from "../../../../../common/rules/clis/agent-signed-out.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { alternativesFor } from "../../model/settings/other-agents.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { lightenText } from "../heavy-text.ts";
import { limitCard, signedOutLine } from "./holdup-rows.ts";

export function errorRow(message: ErrorMessage, chat: OpenedChat): HTMLElement {
  if (message.limit) return limitCard(message.limit, chat, endsInError(chat, message));
  if (message.crash) return crashRow(message.crash);
  const cli = signedOutCli(message, cliOf(chat.coderChoiceId));
  if (cli !== null) return signedOutLine(cli, chat, endsInError(chat, message));
  return h(
    "div",
    { class: "agent-msg-error" },
    iconElement("warning"),
    lightenText(h("p", {}, message.text)),
  );
}

/** What the row's look depends on beside its message. */
export function errorRowSources(message: ErrorMessage, chat: OpenedChat): unknown[] {
  const offered = message.limit ? alternativesFor(message.limit, chat) : [];
  return [endsInError(chat, message), ...offered.map(({ id }) => id)];
}

/** Once anything follows an error, it is only a record of what happened. */
export function endsInError(chat: OpenedChat, message: ChatMessage | undefined): boolean {
  return message?.kind === "error" && message === chat.messages.at(-1) && !isAnswering(chat.id);
}

function crashRow({ cli, lastWords }: NonNullable<ErrorMessage["crash"]>): HTMLElement {
  const title = `${CLI_FACTS[cli].label} stopped unexpectedly`;
  return h(
    "div",
    { class: "agent-msg-error", role: "group", "aria-label": title },
    iconElement("warning"),
    h("p", {}, h("strong", {}, title), "Send a message to carry on.", lightenText(h("samp", {}, lastWords))),
  );
}
