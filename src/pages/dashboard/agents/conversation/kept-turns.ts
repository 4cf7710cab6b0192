/** A chat's messages are replaced when they change, never edited, so a turn of the same objects looks the same. */

import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { hasChoices } from "../../../../common/rules/answers/agent-choices.ts";
import { cutOffPart } from "../../../../common/rules/chats/going-on.ts";
import { firstOpenTurn, type Turn } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import { relayedIn } from "../model/chats/helper-notes.ts";
import { TURN_ID_PREFIX } from "../model/frame.ts";
import { streamingFor } from "../model/work/send-state.ts";
import { KeptRows, rowKeyOf, sameItems } from "../turns/kept-rows.ts";
import { renderTurn } from "../turns/render-turn.ts";
import { canRunAgain } from "../turns/review/ended-review.ts";
import { offersWayOn } from "../turns/rows/error-row.ts";
import type { DrawnTurn } from "./pane-view.ts";
import { hasIdleLine } from "./streaming/job-line.ts";

/** A chat of no more turns than this is drawn whole. */
const DRAWN_WHOLE = 30;

/** In a longer chat, so many turns around the one being read are drawn at once, and so many more in each frame. */
const AROUND = 6;
const EACH_FRAME = 2;

/** Turns that were never drawn stay empty room until the reader is this near. A chat of 2,000 is never drawn whole. */
const AHEAD = 60;

/** For a draw that keeps no row. In a long chat, the old ones stand until their turn is drawn again. */
export function outdated(drawn: DrawnTurn[]): DrawnTurn[] {
  return drawn.length > DRAWN_WHOLE
    ? drawn.map((entry) => ({ ...entry, due: true, rows: new KeptRows() }))
    : [];
}

/** Draws the turns that are not in `drawn` as they are now. One that changed still keeps the rows that did not. */
export function drawTurns(
  turns: Turn[],
  chat: OpenedChat,
  drawn: DrawnTurn[],
  { readAt, newestOnly }: { readAt: () => number; newestOnly: boolean },
): DrawnTurn[] {
  const live = streamingFor(chat.id);
  const idle = !live;
  const earlier = new Map(drawn.map((entry) => [keyOf(entry.turn), entry]));

  const later = newestOnly ? new Set(turns.slice(0, -1)) : putOff(turns, earlier, readAt);

  const firstOpen = firstOpenTurn(turns);

  return turns.map((turn, index) => {
    const newest = turn === turns.at(-1);
    const runs = newest && !idle && !turn.meta;
    const waiting = newest && idle && hasIdleLine(chat.id);
    const asks = !runs && index >= firstOpen && turn.items.some((item) => hasChoices(item.text ?? ""));
    const last = turn.items.at(-1);
    // What such a row offers goes as soon as anything follows it.
    const failed =
      turn.items.some((item) => offersWayOn(chat, item)) ||
      (last?.kind === "review" && canRunAgain(last, chat)) ||
      (newest && idle && cutOffPart(turn) !== undefined);
    const relayed = JSON.stringify(relayedIn(turn, chat.id));
    const kept = earlier.get(keyOf(turn));
    earlier.delete(keyOf(turn));
    if (later.has(turn)) return kept ?? roomFor(turn);
    const asBefore =
      !runs &&
      !kept?.due &&
      !kept?.running &&
      kept?.waiting === waiting &&
      kept.asks === asks &&
      kept.failed === failed &&
      kept.relayed === relayed;
    if (asBefore && sameTurn(kept.turn, turn)) return kept;

    const host = kept?.host ?? h("div", { class: "agent-turn" });
    const rows = new KeptRows(kept?.rows);
    const nodes = renderTurn(turn, {
      chat,
      rows,
      running: runs,
      newest: newest && idle,
      waiting,
      asks,
      live: runs ? live : undefined,
    });
    return { turn, running: runs, waiting, asks, failed, relayed, host, nodes, rows };
  });
}

/** The turns that this draw leaves to a later one. The newest is never among them: it may be running. */
function putOff(turns: Turn[], earlier: Map<string | undefined, DrawnTurn>, readAt: () => number): Set<Turn> {
  const due = [...turns.entries()].slice(0, -1).filter(([, turn]) => {
    const kept = earlier.get(keyOf(turn));
    return !kept || kept.due;
  });
  if (turns.length <= DRAWN_WHOLE || !due.length) return new Set();
  const centre = readAt();
  const away = ([index]: [number, Turn]) => Math.abs(index - centre);
  const far = due.filter((entry) => away(entry) > AROUND).sort((one, other) => away(one) - away(other));
  const next = far
    .filter((entry) => away(entry) <= AHEAD || hasOldRows(earlier.get(keyOf(entry[1]))))
    .slice(0, EACH_FRAME);
  return new Set(far.filter((entry) => !next.includes(entry)).map(([, turn]) => turn));
}

/** Whether a next draw would draw a turn that was put off, for a reader at the turn `readAt`. */
export function hasMoreToDraw(drawn: DrawnTurn[], readAt: () => number): boolean {
  if (!drawn.some(({ due }) => due)) return false;
  const centre = readAt();
  return drawn.some((entry, index) => entry.due && (Math.abs(index - centre) <= AHEAD || hasOldRows(entry)));
}

const hasOldRows = (entry: DrawnTurn | undefined) => entry?.due === true && !entry.isEmpty;

/**
 * Empty room for a turn that is drawn later. Its one row has the key of the turn's question, so a reader who
 * jumps here is at the question once that is drawn.
 */
function roomFor(turn: Turn): DrawnTurn {
  const nodes = [
    h("div", {
      class: "agent-turn-later",
      id: TURN_ID_PREFIX + firstId(turn),
      "data-row-key": keyOf(turn),
    }),
  ];
  const host = h("div", { class: "agent-turn" });
  return {
    turn,
    due: true,
    isEmpty: true,
    running: false,
    waiting: false,
    asks: false,
    failed: false,
    host,
    nodes,
    rows: new KeptRows(),
  };
}

/**
 * Lets the browser skip finished turns that are off screen, so that a frame costs no more in a long chat than in a
 * short one. Each is laid out for one frame first: it then stands in at its true height, and nothing shifts later.
 */
export function skipOffScreenTurns(redrawn: DrawnTurn[]): void {
  for (const { host } of redrawn) host.classList.remove("is-at-rest");
  const finished = redrawn.filter(({ running, due }) => !running && !due);
  if (!finished.length) return;
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      // All are checked first. A check between two changes would have the whole column's styles worked out.
      const shown = new Set(finished.filter(({ host }) => host.checkVisibility()));
      for (const entry of finished) entry.host.classList.toggle("is-at-rest", shown.has(entry));
    }),
  );
}

export function firstId(turn: Turn): string | undefined {
  return firstOf(turn)?.id;
}

function keyOf(turn: Turn): string | undefined {
  const first = firstOf(turn);
  return first ? rowKeyOf(first) : undefined;
}

function firstOf({ user, items, meta }: Turn): ChatMessage | null | undefined {
  return user ?? items[0] ?? meta;
}

function sameTurn(one: Turn, other: Turn): boolean {
  return (
    one.user === other.user && sameItems(one.items, other.items) && sameItems(closings(one), closings(other))
  );
}

/**
 * A merged turn's own closing message is a new object after each `turnsOf`. Those of its segments are not.
 */
function closings(turn: Turn) {
  return (turn.segments ?? [turn]).map(({ meta }) => meta);
}
