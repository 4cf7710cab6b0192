import type { OpenedChat } from "../../../contract/records/chat.ts";
import type { Turn } from "../../../rules/turns.ts";
import { closingLine } from "./closing-line.ts";

export function appendTurnFooter(host: HTMLElement, turn: Turn, _chat: OpenedChat): void {
  if (turn.meta) host.append(closingLine(turn.meta));
}
