/** While a turn runs it is a timeline. Once it is finished, its work folds into one line and the answer stands alone. */

import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { hasChoices } from "../../../../common/rules/answers/agent-choices.ts";
import { CUT_OFF, cutOffPart, UNFINISHED } from "../../../../common/rules/chats/going-on.ts";
import { isLeakedBlock } from "../../../../common/rules/chats/response-parts.ts";
import {
  isAgentText,
  type Stretch,
  stretchesOf,
  turnParts,
} from "../../../../common/rules/chats/turn-answer.ts";
import { firstOpenTurn, type Turn } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import { relayedIn } from "../model/chats/helper-notes.ts";
import { ownState } from "../model/own-state.ts";
import { changesCard } from "./changes/changes-card.ts";
import { rowOrNotice } from "./damaged-row.ts";
import { messageRow, sourceOf, type TurnDrawing } from "./message-row.ts";
import { planOfTurn } from "./plans/plan-split.ts";
import { closingLine } from "./rows/closing-line.ts";
import { cutOffCard } from "./rows/holdup-rows.ts";
import { relayLine } from "./rows/relay-line.ts";
import { timelineRows } from "./timeline.ts";
import { appendTurnFooter } from "./turn-footer.ts";
import { workFold } from "./work-fold.ts";

const LAST_NOTE_NOTICE = "This is the agent's last note. It stopped before writing a final answer.";
const NO_ANSWER_NOTICE = "No final answer was returned. Open Activity to read what it did.";

export const unfolded = ownState(() => ({
  /** The closing messages of turns that another message cut short. Their work stays unfolded. */
  closingIds: new Set<string>(),
}));

export function renderTurn(turn: Turn, drawing: TurnDrawing): HTMLElement[] {
  const segments = turn.segments ?? [turn];
  // The agent went on from every segment but the last, so none of those has stopped.
  const continued = { chat: drawing.chat, rows: drawing.rows, waiting: true };
  const firstOpen = firstOpenTurn(segments);
  const cutOff = cutOffPart(turn);
  const rows = segments.flatMap((segment, index) => {
    const given: TurnDrawing = segment === segments.at(-1) ? drawing : continued;
    // A segment without a closing row is not cut off if it still runs, or if it only waited for a job.
    const isCutOff = segment === cutOff && (segment.meta !== null || !(given.running || given.waiting));
    const asks = drawing.asks && index >= firstOpen;
    const drawn = segmentRows(segment, { ...given, waiting: given.waiting || isCutOff, asks });
    if (isCutOff)
      drawn.push(
        cutOffCard(drawing.chat.isForeign ? UNFINISHED : CUT_OFF, drawing.chat, drawing.newest === true),
      );
    // This segment was stopped, and the turn's footer tells only about the last one.
    else if (segment !== segments.at(-1) && segment.meta?.stopped && !segment.meta.byQuit)
      drawn.push(closingLine(segment.meta));
    return drawn;
  });
  if (!turn.meta) return rows;

  const footer = rowOrNotice(() => {
    const host = h("div", { class: "agent-turn-footer" });
    appendTurnFooter(host, turn, drawing.chat);
    return host;
  });
  const cards = segments.flatMap(({ meta }) =>
    meta?.changes?.files?.length
      ? drawing.rows.keep(`changes:${meta.id}`, [meta], () =>
          rowOrNotice(() => changesCard(meta, drawing.chat.id)),
        )
      : [],
  );
  const relayed = relayedIn(turn, drawing.chat.id).map((line) =>
    drawing.rows.keep(`relay:${line.id}`, [JSON.stringify(line)], () => relayLine(line, drawing.chat.id)),
  );
  return [...rows, ...relayed, ...cards, footer];
}

function segmentRows(turn: Turn, given: TurnDrawing): HTMLElement[] {
  const parts = turnParts(turn.items);
  const drawing = { ...given, plan: planOfTurn(parts) };
  if (drawing.running)
    return [...(turn.user ? [messageRow(turn.user, drawing)] : []), ...timelineRows(parts, drawing)];

  return stretchesOf(turn.user, parts).flatMap((stretch, at, all) => [
    ...(stretch.opener ? [messageRow(stretch.opener, drawing)] : []),
    ...stretchRows(stretch, turn, drawing, at === all.length - 1),
  ]);
}

function stretchRows(
  { opener, parts, answer, work, shown }: Stretch,
  turn: Turn,
  drawing: TurnDrawing,
  isLast: boolean,
): HTMLElement[] {
  const notes = isLast ? work.filter(isAgentText) : [];
  // A turn must have an answer if it was closed, or if it has the user's message: a crash leaves no closing
  // row. Rows with neither are only a piece of a turn.
  const unanswered = (turn.meta !== null || turn.user !== null) && !answer.length;
  const lastNote = unanswered ? notes.findLast((note) => !isLeakedBlock(note)) : undefined;
  const isOffer = (note: ChatMessage) => drawing.asks && !isLeakedBlock(note) && hasChoices(note.text);
  const standing = notes.filter((note) => note === lastNote || isOffer(note));
  const card = work.find((item) => item === drawing.plan?.message);
  const folded = work.filter((item) => item !== card && !standing.some((note) => note === item));
  const hasActivity = folded.some((item) => !drawing.plan?.tools.has(item));
  const notice = (words: string) => (drawing.waiting ? [] : [h("p", { class: "agent-turn-notice" }, words)]);
  const shownRow = (message: ChatMessage) => {
    const row = messageRow(message, drawing);
    row.classList.remove("agent-note", "is-newest");
    row.classList.toggle(
      "agent-turn-answer",
      message === lastNote || answer.some((part) => part === message),
    );
    return row;
  };

  return [
    ...(hasActivity ? [activityRow(folded, (opener ?? parts[0])!.id, turn, drawing)] : []),
    ...(card ? [messageRow(card, drawing)] : []),
    ...standing.flatMap((note) => [shownRow(note), ...(note === lastNote ? notice(LAST_NOTE_NOTICE) : [])]),
    ...shown.map(shownRow),
    ...(unanswered && notes.length && !lastNote ? notice(NO_ANSWER_NOTICE) : []),
  ];
}

function activityRow(
  work: ChatMessage[],
  openerId: string,
  { meta }: Turn,
  { chat, rows, plan }: TurnDrawing,
): HTMLElement {
  const key = `${chat.id}:work:${openerId}`;
  const openAtFirst = meta !== null && unfolded.closingIds.has(meta.id);
  return rows.keep(key, [openAtFirst, ...work.map(sourceOf)], () =>
    workFold(work, { chat, plan }, { key, openAtFirst }),
  );
}
