/**
 * How two versions of a chat become one. It has every word of either version, except for those that the user
 * has taken out.
 *
 * For that, a chat counts in `cuts` how often each of its messages was taken out and brought back: an odd
 * number means that it is out. A version that merely lacks a message is an older one, or somebody else's, and
 * takes nothing from the other.
 */
import type { ChatEntries, ChatRecord } from "../../../common/contract/records/chat.ts";
import { opensTurn } from "../../../common/rules/chats/turns.ts";
import { fieldsOf, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { ChatMutation } from "./agent-chat-mutation.ts";

type Cuts = Readonly<Record<string, number>>;
type Entry = Readonly<{ id: string; text?: string }>;

const LISTS = ["messages", "sideAnswers", "savedAnswers"] as const;
/**
 * Higher counts in a file are ignored. No user gets there, and anybody may have written the file: from a huge
 * number, counting on would no longer work.
 */
const MAX_CUTS = 1_000_000;

/**
 * Whether a change may take something out of the chat. New messages don't, and a busy turn adds many, so they
 * are spared the comparison.
 */
export function mayTakeOut({ cut, fields = {} }: ChatMutation): boolean {
  return cut !== undefined || LISTS.some((list) => list in fields);
}

/**
 * The chat's `cuts` when `next` takes the place of `before`. The very same object if nothing was taken out or
 * brought back.
 */
export function cutsAfter(before: ChatRecord, next: ChatRecord): Cuts | undefined {
  const [had, has] = [keysOf(before), keysOf(next)];
  const left = [...had].filter((key) => !has.has(key) && !isOut(before.cuts, key));
  const back = [...has].filter((key) => isOut(before.cuts, key));
  if (left.length + back.length === 0) return before.cuts;
  return {
    ...before.cuts,
    ...Object.fromEntries([...left, ...back].map((key) => [key, (before.cuts?.[key] ?? 0) + 1])),
  };
}

/**
 * The `cuts` of two versions as one. The higher count of a message is the later one. Returns `one` itself if
 * `other` adds nothing.
 */
export function unitedCuts(one: Cuts | undefined, other: Cuts = {}): Cuts | undefined {
  const further = Object.entries(other).filter(([key, count]) => count > (one?.[key] ?? 0));
  return further.length > 0 ? { ...one, ...Object.fromEntries(further) } : one;
}

/** The `cuts` in a chat's file, without numbers that make no sense. */
export function revivedCuts(stored: unknown): Cuts {
  const counts = Object.entries(fieldsOf(stored)).filter(
    ([, count]) => Number.isInteger(count) && numberOf(count) > 0 && numberOf(count) < MAX_CUTS,
  );
  return Object.fromEntries(counts) as Cuts;
}

/**
 * `own` with what only `others` has. Turns that `own` lacks come last, so that every thread is told of them.
 * Other messages go to the end of their turn.
 */
export function unitedEntries(own: ChatEntries, others: ChatEntries, cuts?: Cuts): ChatEntries {
  const isNewer = numberOf(others.notesAt) > numberOf(own.notesAt);
  const { notes, notesAt } = isNewer ? others : own;
  const lists = LISTS.filter((list) => own[list] ?? others[list]).map((list) => {
    const entries = unitedList<Entry>(own[list] ?? [], others[list] ?? []);
    return [list, entries.filter(({ id }) => !isOut(cuts, keyOf(list, id)))];
  });
  return { ...Object.fromEntries(lists), ...(notes !== undefined && { notes, notesAt }) };
}

function unitedList<Row extends Entry>(own: readonly Row[], others: readonly Row[]): Row[] {
  const known = new Map(own.map((row) => [row.id, row]));
  const further = new Map<string, Row[]>();
  let turn = "";
  for (const row of others.filter(({ id }) => id)) {
    if (isOpening(row)) turn = row.id;
    const twin = known.get(row.id);
    if (twin) known.set(row.id, fuller(twin, row));
    else if (!further.get(turn)?.push(row)) further.set(turn, [row]);
  }

  const rows: Row[] = [];
  function endTurn(): void {
    rows.push(...(further.get(turn) ?? []));
    further.delete(turn);
  }
  turn = "";
  for (const row of own) {
    if (isOpening(row)) {
      endTurn();
      turn = row.id;
    }
    rows.push(row.id ? known.get(row.id)! : row);
  }
  endTurn();
  return [...rows, ...[...further.values()].flat()];
}

const isOpening = (row: Entry) => opensTurn(row as Parameters<typeof opensTurn>[0]);

/**
 * The longer of two versions of a row, since a row grows while its tool or its answer goes on. All computers
 * must choose the same one, or they would replace each other's for ever.
 */
function fuller<Row extends Entry>(one: Row, other: Row): Row {
  const more = weightOf(other) - weightOf(one);
  return more > 0 || (more === 0 && textOf(other.text) > textOf(one.text)) ? other : one;
}

const weightOf = (row: Entry) => textOf(row.text).length + Object.keys(row).length;

/** Whether `own` says anything that `other` doesn't. Both are as their files hold them. */
export function saysMore(own: unknown, other: unknown): boolean {
  const [ours, theirs] = [fieldsOf(own), fieldsOf(other)];
  const isMore = (list: (typeof LISTS)[number]) => {
    const twins = new Map(recordsOf(theirs[list]).map((row) => [row.id, row]));
    return recordsOf(ours[list]).some((row) => {
      const twin = twins.get(row.id);
      return !twin || (isSaid(row) && !holds(twin.text, row.text));
    });
  };
  return !holds(theirs.notes, ours.notes) || LISTS.some(isMore);
}

/**
 * Whether a row's text counts as words. That of a tool changes when the tool has ended, and nobody misses the
 * former text.
 */
function isSaid({ role, kind }: { role?: unknown; kind?: unknown }): boolean {
  return role === "user" || kind === "text";
}

function holds(text: unknown, part: unknown): boolean {
  return text === part || textOf(text).includes(textOf(part).trim());
}

/** Whether a version has all that another one had, and nothing that has been taken out since: it went on from there. */
export function goesOnFrom(chat: ChatRecord, earlier: ChatRecord, cuts?: Cuts): boolean {
  const has = keysOf(chat);
  return (
    ![...has].some((key) => isOut(cuts, key)) &&
    [...keysOf(earlier)].every((key) => has.has(key) || isOut(cuts, key))
  );
}

function keysOf(chat: ChatEntries): Set<string> {
  return new Set(LISTS.flatMap((list) => (chat[list] ?? []).map(({ id }) => keyOf(list, id))));
}

/** The name of an entry in `cuts`. It has the list in it, because a saved answer has its message's id. */
const keyOf = (list: (typeof LISTS)[number], id: string) => (list === "messages" ? id : `${list} ${id}`);

const isOut = (cuts: Cuts | undefined, key: string) => (cuts?.[key] ?? 0) % 2 === 1;
