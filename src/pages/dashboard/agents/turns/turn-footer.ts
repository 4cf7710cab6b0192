import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import { hasChoices } from "../../../../common/rules/answers/agent-choices.ts";
import { answerTextOf } from "../../../../common/rules/chats/turn-answer.ts";
import type { Turn } from "../../../../common/rules/chats/turns.ts";
import { iconButton, onPress } from "../../../design/icon-button.ts";
import { forkChat } from "../model/actions/fork-and-copy.ts";
import { copyButton } from "./copy-button.ts";
import { closingLine } from "./rows/closing-line.ts";
import { saveAnswerControls } from "./save-answer.ts";

/** The closing line of a finished turn and, when it has an answer, what can be done with that. */
export function appendTurnFooter(host: HTMLElement, turn: Turn, chat: OpenedChat): void {
  const { meta, user } = turn;
  if (!meta) return;
  host.append(closingLine(meta));

  const text = (turn.segments ?? [turn])
    .map(({ items }) => answerTextOf(items))
    .filter(Boolean)
    .join("\n\n");
  if (!text) return;
  const answer = { id: meta.id, text, model: meta.model?.label ?? "", userId: user?.id ?? "", at: meta.at };
  host.append(
    // An answer with options is a question, and its buttons are what to do with it.
    ...(hasChoices(text) ? [] : [copyButton("Copy this answer", () => text)]),
    ...saveAnswerControls(chat, answer),
    forkAnswerButton(chat.id),
  );
}

function forkAnswerButton(chatId: string): HTMLElement {
  const button = iconButton("branch", "Fork this chat into a new agent");
  onPress(button, () => forkChat(chatId));
  return button;
}
