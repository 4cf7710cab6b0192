/*
 * Draws the row for a message of kind error. A limit is looked for first, then a crash, then a
 * lost login, and what is left shows its saved text beside a warning icon. Limits and lost logins
 * are first turned into a `Holdup`, so that one function draws both. That function adds a Try
 * again button only while the error is the chat's last message and no answer is running, and
 * pressing it hands the message that opened the turn to `retryTurn`.
 */
import type { OpenedChat } from "../../../../contract/records/chat.ts";
import type { ChatMessage, ErrorMessage, LimitFacts } from "../../../../contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { type AgentCli, CLI_FACTS, cliOf } from "../../../../rules/agents/agent-clis.ts";
import { signedOutCli, signedOutShortText } from "../../../../rules/agents/agent-signed-out.ts";
import { isReport, turnOpener } from "../../../../rules/chats/turns.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { isAnswering } from "../../model/sending/send-state.ts";
import { lightenText } from "../heavy-text.ts";
import { onPress } from "../icon-button.ts";
import { retryTurn } from "../retry-turn.ts";

/**
 * A usage limit or a lost login. Nothing went wrong with the work: the agent can't go on for now, and there is a way to
 * get it going again.
 */
interface Holdup {
  icon: IconName;
  title: string;
  /**
   * Follows the title in the same paragraph. Nodes are allowed among the strings so that a command
   * can be set as code.
   */
  wayOn: (Node | string)[];
  /** Sending the same message again may well go through. */
  retries: boolean;
}

export function errorRow(message: ErrorMessage, chat: OpenedChat): HTMLElement {
  if (message.limit) return holdupRow(limitHoldup(message.limit), message, chat);
  if (message.crash) return crashRow(message.crash);
  // An empty string is a valid result, a lost login with no agent to name, so the test below is
  // against null; a test for truth would send that case to the plain row.
  const cli = signedOutCli(message, cliOf(chat.coderChoiceId));
  if (cli !== null) return holdupRow(signedOutHoldup(cli), message, chat);
  return h(
    "div",
    { class: "agent-msg-error" },
    iconElement("warning"),
    lightenText(h("p", {}, message.text)),
  );
}

/** Once anything follows an error, it is only a record of what happened. */
export function endsInError(chat: OpenedChat, message: ChatMessage | undefined): boolean {
  // The comparison is by identity, so `message` must be the very object held in `chat.messages`; a
  // copy of it would not count as the last.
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

function limitHoldup({ cli, resetText, transient }: LimitFacts): Holdup {
  const { label } = CLI_FACTS[cli];
  // Being busy wins over a reset time: with `transient` set, `resetText` is not shown even when it
  // is filled.
  if (transient)
    return {
      icon: "clock",
      title: `${label} is busy right now`,
      wayOn: ["Try again in a moment."],
      retries: true,
    };
  // With `resetText` "3am" this gives "Claude Code resets 3am. Send a message then to carry on.";
  // an empty one gives the sentence without a time.
  const wayOn = resetText
    ? `${label} resets ${resetText}. Send a message then to carry on.`
    : "Send a message to carry on once its limit has reset.";
  return { icon: "clock", title: `${label} is out of usage`, wayOn: [wayOn], retries: false };
}

function signedOutHoldup(cli: AgentCli | ""): Holdup {
  // Without a known agent the sentence reads "Run it in a terminal and sign in there, then try
  // again."
  const program = cli ? h("code", { class: "t-inline-code" }, CLI_FACTS[cli].command) : "it";
  const wayOn = ["Run ", program, " in a terminal and sign in there, then try again."];
  return { icon: "warning", title: signedOutShortText(cli), wayOn, retries: true };
}

function holdupRow({ icon, title, wayOn, retries }: Holdup, message: ErrorMessage, chat: OpenedChat) {
  return h(
    "div",
    { class: "agent-msg-error is-holdup", role: "group", "aria-label": title },
    iconElement(icon),
    h("p", {}, h("strong", {}, title), ...wayOn),
    retries && endsInError(chat, message) && retryButton(chat),
  );
}

function retryButton({ id, messages }: OpenedChat): HTMLElement | null {
  const user = turnOpener(messages, messages.length);
  // No button when the turn has no opener, or when a report opened it, since neither leaves words
  // of the user's to send again.
  if (!user || isReport(user)) return null;
  const tip = "Send your last message again on the same agent";
  const button = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--primary", "data-tip": tip },
    "Try again",
  );
  onPress(button, () => {
    // The button goes with the turn that is sent again.
    focusComposer();
    return retryTurn({ user }, { id });
  });
  return button;
}
