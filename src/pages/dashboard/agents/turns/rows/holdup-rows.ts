/**
 * A usage limit and a lost login. Nothing went wrong with the work: the agent can't go on for now, and the row offers
 * the ways to get it going again. Once anything follows it, it is only a record and has no buttons.
 */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { LimitFacts } from "../../../../../common/contract/records/chat-message.ts";
import { GO_ON, GO_ON_WORDS, isWorkBegun } from "../../../../../common/rules/chats/going-on.ts";
import { isReport, turnOpener } from "../../../../../common/rules/chats/turns.ts";
import { type AgentCli, CLI_FACTS, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { type Alternative, liftedText } from "../../../../../common/rules/clis/agent-limit-nudge.ts";
import { signedOutShortText } from "../../../../../common/rules/clis/agent-signed-out.ts";
import { busy, isBusy } from "../../../../design/busy.ts";
import { h } from "../../../../design/elements.ts";
import { inlineResult } from "../../../../design/hud.ts";
import { iconElement } from "../../../../design/icons.ts";
import { focusComposer } from "../../model/chats/message-box.ts";
import { chatRecordOf } from "../../model/chats/selection.ts";
import { sendQuickReply } from "../../model/sending/quick-reply.ts";
import { openAgentSettings, signInAgain } from "../../model/settings/agent-settings.ts";
import { composerSettings } from "../../model/settings/composer-settings.ts";
import { listedChoices } from "../../model/settings/model-choices.ts";
import { alternativesFor, limitWords } from "../../model/settings/other-agents.ts";
import { pickModel } from "../../model/settings/settings-changes.ts";
import { state } from "../../model/state.ts";
import { redirectQueue } from "../../model/work/chat-work.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { retryTurn } from "../retry-turn.ts";

type Report = (text: string, how?: { error: boolean }) => void;

interface Way {
  label: string;
  tip?: string;
  filled?: boolean;
  take(report: Report): unknown;
}

export function limitCard(limit: LimitFacts, chat: OpenedChat, isNewest: boolean): HTMLElement {
  const alternatives = alternativesFor(limit, chat);
  const isLifted = isNewest && (limit.resetsAt ?? Infinity) <= Date.now();
  const { title, body } = isLifted ? liftedText(limit) : limitWords(limit, chat);
  const canGoOn = limit.transient || isLifted;
  const ways: Way[] = alternatives.map((alternative, index) => ({
    label: `Continue with ${CLI_FACTS[alternative.cli].label}`,
    tip: `Switch this chat to ${alternative.label} and ${isWorkBegun(chat.messages) ? "go on where this stopped" : "send your last message again"}`,
    filled: index === 0 && !canGoOn,
    take: (report) => continueWithAgent(chat, limit.cli, alternative, report),
  }));
  if (canGoOn) ways.unshift(...tryAgain(chat, { filled: true }));
  else if (ways.length === 0) ways.push({ label: "Open agent settings", take: openAgentSettings });
  // OpenCode has models of several makers. Only one's limit is reached, and the user may now use another.
  if (limit.cli === "opencode" && !canGoOn) ways.push(...tryAgain(chat));

  const words = h("p", {}, h("strong", {}, title), body);
  return h(
    "div",
    { class: "agent-msg-error is-holdup", role: "group", "aria-label": title },
    iconElement("clock"),
    h("div", {}, words, isNewest && buttonRow(ways)),
  );
}

export function signedOutLine(
  cli: AgentCli | "",
  refusedBy: string | undefined,
  chat: OpenedChat,
  isNewest: boolean,
): HTMLElement {
  const signIn = () => {
    // The chat may have moved to another agent since, and then its login is that one's.
    const { coderChoiceId, accountId } = chatRecordOf(chat.id) ?? chat;
    return signInAgain(cli, cliOf(coderChoiceId) === cli ? accountId : "");
  };
  const ways = [
    { label: "Sign in", tip: "Open Settings, Agents", filled: true, take: signIn },
    ...tryAgain(chat),
  ];
  return h(
    "div",
    { class: "agent-signed-out" },
    iconElement("warning"),
    h("p", { role: "status" }, signedOutShortText(cli, refusedBy)),
    isNewest && buttonRow(ways),
  );
}

/** For an agent that was stopped because the app ended, or whose helpers were. */
export function cutOffCard(text: string, chat: OpenedChat, isNewest: boolean): HTMLElement {
  return h(
    "div",
    { class: "agent-msg-error is-holdup" },
    iconElement("stop"),
    h("div", {}, h("p", {}, text), isNewest && buttonRow(tryAgain(chat, { label: "Go on" }))),
  );
}

async function continueWithAgent(
  chat: OpenedChat,
  heldUp: AgentCli,
  { id, cli, label }: Alternative,
  report: Report,
): Promise<void> {
  if (chat.id !== state.activeChatId) return;
  if (isAnswering(chat.id)) return report("That agent is still answering. Stop it first.", { error: true });
  const choice = listedChoices().find((offered) => offered.id === id);
  if (!choice)
    return report(`${CLI_FACTS[cli].label} is not available right now. Check Settings, Agents.`, {
      error: true,
    });

  pickModel("agent", choice);
  // What waits behind the failed message would otherwise take the chat back to the agent that can't go on.
  redirectQueue(chat.id, heldUp, composerSettings());
  const wayOn = takeUp(chat);
  if (wayOn) await wayOn.take();
  else report(`This chat now uses ${label}. Send your message to carry on.`);
}

export function tryAgain(chat: OpenedChat, { label = "Try again", filled = false } = {}): Way[] {
  const wayOn = takeUp(chat);
  return wayOn ? [{ label, filled, ...wayOn }] : [];
}

/**
 * The way to go on after a failure. A message that failed at once is sent again. If steps were done, the chat
 * keeps them, and the agent is asked to go on from there. If that request fails at once, it is sent again
 * itself: when the same words fail twice, the chat gets a new thread, which may help.
 */
function takeUp(chat: OpenedChat): (Pick<Way, "tip"> & { take(): Promise<unknown> }) | undefined {
  const { id, isForeign, messages } = chat;
  const user = turnOpener(messages, messages.length);
  const isBegun = isWorkBegun(user?.text === GO_ON ? messages.slice(messages.indexOf(user)) : messages);
  // What the app opened a turn with, as a job's report, must not go out as the user's words.
  if (isForeign || !user || (!isBegun && isReport(user))) return undefined;
  return {
    tip: isBegun ? "Have the agent go on where it stopped" : "Send your last message again",
    take() {
      // The pressed button disappears when the next turn begins, so the focus must be elsewhere.
      focusComposer();
      return isBegun ? sendQuickReply(id, GO_ON, GO_ON_WORDS) : retryTurn(user, { id });
    },
  };
}

/** While one way is being taken the others wait, so that two presses can't start two turns. */
export function buttonRow(ways: Way[]): HTMLElement | null {
  if (ways.length === 0) return null;
  const result = h("span", { class: "agent-holdup-result" });
  const report: Report = (text, how) => inlineResult(result, text, how);
  const buttons = ways.map(({ label, tip, filled, take }) => {
    const look = `t-btn t-btn--sm${filled ? " t-btn--primary" : ""}`;
    const button = h("button", { type: "button", class: look, "data-tip": tip }, label);
    button.addEventListener("click", async () => {
      if (isBusy(button)) return;
      for (const other of buttons) other.disabled = other !== button;
      try {
        await busy(button, async () => take(report));
      } finally {
        for (const other of buttons) other.disabled = false;
      }
    });
    return button;
  });
  return h("div", { class: "agent-holdup-ways" }, ...buttons, result);
}
