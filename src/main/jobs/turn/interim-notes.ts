/**
 * A turn's words are saved as they come. Only when a run is over is it known which of them were notes on the way, and
 * those are then marked, so that the chat folds them and shows the answer alone.
 */

import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { isAgentText, WORK_KINDS } from "../../../common/rules/chats/turn-answer.ts";
import type { Turn } from "../../turns/index.ts";

export type InterimNotes = ReturnType<typeof interimNotes>;

export function interimNotes(turn: Turn, messages: () => readonly ChatMessage[]) {
  let lastRowBeforeRun: string | undefined;

  function rowsOfRun(): ChatMessage[] {
    const all = messages();
    const before = all.findLastIndex(({ id }) => id === lastRowBeforeRun);
    return before < 0 ? [] : all.slice(before + 1);
  }

  function markAsNotes(rows: ChatMessage[]): void {
    for (const row of rows.filter(isAgentText))
      if (row.phase !== "commentary") turn.rows.patch(row.id, { phase: "commentary" });
  }

  return {
    runBegins() {
      lastRowBeforeRun = messages().at(-1)?.id;
    },
    /** Once a turn has one marked text, the chat takes every unmarked one for the answer. */
    markWordsBeforeWork() {
      const rows = rowsOfRun();
      const lastWork = rows.findLastIndex(({ kind }) => WORK_KINDS.has(kind));
      markAsNotes(rows.filter((row, at) => at < lastWork && isAgentText(row) && !row.phase));
    },
    markWholeRun: () => markAsNotes(rowsOfRun()),
  };
}
