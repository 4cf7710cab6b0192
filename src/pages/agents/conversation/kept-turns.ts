/** A chat's messages are replaced when they change, never edited, so a turn of the same objects looks the same. */
import type { OpenedChat } from "../../../contract/records/chat.ts";
import { h } from "../../../design/elements.ts";
import type { Turn } from "../../../rules/chats/turns.ts";
import { running } from "../model/live/running.ts";
import { KeptRows, sameItems } from "../turns/kept-rows.ts";
import { renderTurn } from "../turns/render-turn.ts";
import { endsInError } from "../turns/rows/error-row.ts";
import type { DrawnTurn } from "./pane-view.ts";

/** Draws the turns that are not in `drawn` as they are now. One that changed still keeps the rows that did not. */
export function drawTurns(turns: Turn[], chat: OpenedChat, drawn: DrawnTurn[]): DrawnTurn[] {
  const live = running.streamingByChat.get(chat.id);
  const idle = !live && !running.answering.has(chat.id);
  const earlier = new Map(drawn.map((entry) => [firstId(entry.turn), entry]));

  return turns.map((turn) => {
    const newest = turn === turns.at(-1);
    const runs = newest && !idle && !turn.meta;
    const waiting = newest && idle && running.backgroundWaitByChat.has(chat.id);
    const failed = endsInError(chat, turn.items.at(-1));
    const kept = earlier.get(firstId(turn));
    earlier.delete(firstId(turn));
    const asBefore = !runs && !kept?.running && kept?.waiting === waiting && kept.failed === failed;
    if (asBefore && sameTurn(kept.turn, turn)) return kept;

    const host = kept?.host ?? h("div", { class: "agent-turn" });
    const rows = new KeptRows(kept?.rows);
    const nodes = renderTurn(turn, { chat, rows, running: runs, waiting, live: runs ? live : undefined });
    return { turn, running: runs, waiting, failed, host, nodes, rows };
  });
}

/**
 * Lets the browser skip finished turns that are off screen, so that a frame costs no more in a long chat than in a
 * short one. Each is laid out for one frame first: it then stands in at its true height, and nothing shifts later.
 */
export function skipOffScreenTurns(redrawn: DrawnTurn[]): void {
  for (const { host } of redrawn) host.classList.remove("is-at-rest");
  const finished = redrawn.filter(({ running }) => !running);
  if (!finished.length) return;
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      for (const { host } of finished) host.classList.toggle("is-at-rest", host.checkVisibility());
    }),
  );
}

function firstId({ user, items, meta }: Turn): string | undefined {
  return (user ?? items[0] ?? meta)?.id;
}

function sameTurn(one: Turn, other: Turn): boolean {
  return (
    one.user === other.user && sameItems(one.items, other.items) && sameItems(closings(one), closings(other))
  );
}

/** The closing message of a merged turn is a new copy at every cut; those of its stretches are not. */
function closings(turn: Turn) {
  return (turn.segments ?? [turn]).map(({ meta }) => meta);
}
