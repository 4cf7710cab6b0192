/**
 * User messages that are sent again on a rule, as turns of the same chat. A run is claimed in the file before it is
 * sent. Nobody watches these runs, so one that doesn't complete turns its repeat off, and the user is told.
 */
import { createHash } from "node:crypto";
import { isAbsolute } from "node:path";
import type { ChatAddress, ChatRecord, TurnOutcome } from "../../common/contract/records/chat.ts";
import type { UserMessage } from "../../common/contract/records/chat-message.ts";
import type { Repeat, RepeatRule } from "../../common/contract/records/chat-work.ts";
import { type Fields, fieldsOf, isFields, listOf, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { nextRun, repeatOptions } from "../../common/rules/schedules/rule-times.ts";
import { keepTrying } from "./keep-trying.ts";
import { MAX_ROWS, type OwnedRow, openRowsFile, type RowHooks } from "./rows-file.ts";

const MAX_IN_FLIGHT = 2;
const MAX_BYTES = 512 * 1024;
const MAX_ACCOUNTS = 128;
const GRACE_MS = 60_000;

const BUSY = "This chat is answering. Try Run now after it finishes.";
const GONE = "This repeat is no longer available.";
const SWITCHED = "Your Tamsel account changed.";
const CUT_SHORT = "Tamsel closed during this run. Check the chat before resuming.";
const INCOMPLETE = "This run did not complete. Check the chat, then resume when ready.";

export interface RepeatRow extends Repeat, OwnedRow {
  /** The hash of the message's text when the repeat was saved. */
  messageHash: string;
}

export interface RepeatHooks extends RowHooks {
  readChat(address: ChatAddress): ChatRecord | null;
  /** The connected apps that the chat may use. */
  selectedAccounts(address: ChatAddress): Promise<{ id: string; status: string }[]>;
  /** `check` rejects once the run is no longer wanted. */
  send(row: Repeat, text: string, check: () => Promise<unknown>): Promise<TurnOutcome>;
  changed(chatId: string): void;
  /** Called when a repeat has turned itself off, perhaps before its message was sent. */
  paused(row: Repeat, why: string, isSent: boolean): void;
  count(kind: "changed" | "run", facts?: Fields): void;
}

export function createAgentRepeats(hooks: RepeatHooks) {
  const { clock, report } = hooks;
  /** The repeats that the last quit has turned off. */
  const cutShort = new Set<string>();
  const file = openRowsFile<RepeatRow>({
    file: hooks.file,
    noun: "repeats",
    maxBytes: MAX_BYTES,
    revive(stored) {
      const row = revivedRow(stored);
      if (row && fieldsOf(stored.lastRun).status === "running") cutShort.add(row.id);
      return row;
    },
    full: "Remove an old repeat before adding another. There is no room for more.",
    report,
    damaged: hooks.damaged,
  });
  /** The chats of the repeats with a run on its way, by the repeat's id. */
  const inFlight = new Map<string, string>();
  let isClosed = false;

  function owner(): string {
    const id = hooks.ownerId();
    if (!id) throw new PlainError("Sign in to Tamsel to manage repeats.");
    return id;
  }

  function rowsOf({ repoPath, chatId }: ChatAddress, rows = file.rows()): RepeatRow[] {
    const ownerId = owner();
    return rows.filter(
      (row) => row.ownerId === ownerId && row.repoPath === repoPath && row.chatId === chatId,
    );
  }

  function list(address: ChatAddress): Repeat[] {
    owner();
    if (!isAbsolute(address.repoPath) || !hooks.readChat(address))
      throw new PlainError("This chat is no longer available.");
    return rowsOf(address).map(publicRow);
  }

  function sourceMessage(address: ChatAddress, messageId: string): UserMessage {
    const message = hooks.readChat(address)?.messages.find(({ id }) => id === messageId);
    if (message?.role !== "user" || !message.text.trim())
      throw new PlainError("The original message is no longer in this chat.");
    if (message.attachments?.length)
      throw new PlainError("Repeat supports text messages. Send the instructions without attachments first.");
    return message;
  }

  async function selectedAccounts(address: ChatAddress) {
    try {
      return await hooks.selectedAccounts(address);
    } catch (error) {
      report("repeat", error);
      throw new PlainError("This chat's connector selection could not be read.");
    }
  }

  async function accountIds(address: ChatAddress): Promise<string[]> {
    const accounts = await selectedAccounts(address);
    if (accounts.some(({ status }) => status !== "connected"))
      throw new PlainError("Reconnect or deselect unavailable accounts before saving Repeat.");
    if (accounts.length > MAX_ACCOUNTS)
      throw new PlainError(`Choose at most ${MAX_ACCOUNTS} connected apps for a chat with a repeat.`);
    return accounts.map(({ id }) => id);
  }

  /** Answers the text to send. Throws when the run can't go ahead. */
  async function validate(row: RepeatRow): Promise<string> {
    if (row.ownerId !== hooks.ownerId()) throw new PlainError(SWITCHED);
    const { text } = sourceMessage(row, row.messageId);
    if (fingerprint(text) !== row.messageHash)
      throw new PlainError("The original message changed. Save a new repeat for it.");
    if (row.connectorConnectionIds.length === 0) return text;
    const usable = (await selectedAccounts(row)).flatMap(({ id, status }) =>
      status === "connected" ? id : [],
    );
    if (!row.connectorConnectionIds.every((id) => usable.includes(id)))
      throw new PlainError(
        "A saved connector account is no longer selected or connected. Edit Repeat to review the accounts.",
      );
    return text;
  }

  async function save(address: ChatAddress, input: Fields): Promise<Repeat[]> {
    const ownerId = owner();
    list(address);
    const rule = repeatOptions(input);
    const messageId = textOf(input.messageId);
    const messageHash = fingerprint(sourceMessage(address, messageId).text);
    const connectorConnectionIds = await accountIds(address);
    if (hooks.ownerId() !== ownerId) throw new PlainError(SWITCHED);
    if (fingerprint(sourceMessage(address, messageId).text) !== messageHash)
      throw new PlainError("The original message changed.");

    const now = clock.now();
    const isFull = file.isFull();
    file.change(
      (rows) => {
        let row = rowsOf(address, rows).find((one) => one.messageId === messageId);
        if (row && inFlight.has(row.id))
          throw new PlainError("Wait for this repeat to finish before editing it.");
        if (!row) {
          if (isFull)
            throw new PlainError(`Remove an old repeat before adding another. The limit is ${MAX_ROWS}.`);
          row = newRow({ ...address, ownerId, messageId, now, ...rule });
          rows.push(row);
        }
        delete row.waitingSince;
        const nextAt = nextRun(rule, now);
        Object.assign(row, rule, {
          messageHash,
          connectorConnectionIds,
          nextAt,
          enabled: true,
          updatedAt: now,
        });
      },
      { grows: true },
    );
    return told(address);
  }

  async function action(address: ChatAddress, id: string, name: string): Promise<Repeat[]> {
    const row = own(address, id);
    if (name === "run") {
      if (inFlight.has(id) || hooks.isBusy(address.chatId)) throw new PlainError(BUSY);
      await validate(row);
      await launch(row, { manual: true });
      return list(address);
    }
    if (!["remove", "pause", "resume"].includes(name)) throw new PlainError("Unknown repeat action.");
    if (name === "resume") await validate(row);
    file.change((rows) => {
      const found = own(address, id, rows);
      if (name === "remove") rows.splice(rows.indexOf(found), 1);
      else found.enabled = name === "resume";
      if (name !== "resume") return;
      delete found.waitingSince;
      found.nextAt = nextRun(found, clock.now());
    });
    return told(address);
  }

  function own(address: ChatAddress, id: string, rows = file.rows()): RepeatRow {
    const row = rowsOf(address, rows).find((one) => one.id === id);
    if (!row) throw new PlainError(GONE);
    return row;
  }

  function told(address: ChatAddress): Repeat[] {
    hooks.count("changed");
    hooks.changed(address.chatId);
    return list(address);
  }

  /** Starts what is due. A row that fails is reported, and the next one has its turn. */
  async function tick(): Promise<void> {
    const ownerId = hooks.ownerId();
    if (isClosed || !ownerId) return;
    for (const row of file.rows())
      if (row.ownerId === ownerId && cutShort.delete(row.id)) hooks.paused(publicRow(row), CUT_SHORT, true);
    for (const row of file.rows()) {
      const atWork = [...inFlight.values()].filter((chatId) => !hooks.isWaiting(chatId));
      if (isClosed || atWork.length >= MAX_IN_FLIGHT) return;
      if (row.ownerId !== ownerId || !isDue(row) || inFlight.has(row.id)) continue;
      if (hooks.isAway(row.repoPath)) continue;
      try {
        await startDue(row);
      } catch (error) {
        report("repeat", error);
      }
    }
  }

  const isDue = ({ enabled, nextAt }: RepeatRow) => enabled && nextAt <= clock.now();

  async function startDue(row: RepeatRow): Promise<void> {
    const now = clock.now();
    const isLate = row.nextAt < now - GRACE_MS;
    if (row.missed === "skip" && !row.waitingSince && isLate)
      changeRow(row.id, (found) => {
        Object.assign(found, { nextAt: nextRun(found, now), lastRun: { status: "skipped", at: now } });
      });
    else if (!hooks.isBusy(row.chatId)) await launch(row, { manual: false });
    // The run waits until the chat is free, however late that is.
    else if (!row.waitingSince)
      changeRow(row.id, (found) => void Object.assign(found, { waitingSince: now }));
  }

  function changeRow(id: string, work: (row: RepeatRow) => void): void {
    const chatId = file.change((rows) => {
      const row = rows.find((one) => one.id === id);
      if (row) work(row);
      return row?.chatId;
    });
    if (chatId) hooks.changed(chatId);
  }

  /** Resolves when the run is claimed, or found to be impossible. */
  async function launch({ id }: RepeatRow, { manual }: { manual: boolean }): Promise<void> {
    const row = file.rows().find((one) => one.id === id);
    if (isClosed || !row || inFlight.has(id)) return;
    inFlight.set(id, row.chatId);
    try {
      const problem = await validate(row).then(() => "", problemOf);
      if (manual && hooks.isBusy(row.chatId)) throw new PlainError(BUSY);
      if (isClosed || hooks.isBusy(row.chatId)) return void inFlight.delete(id);
      const claim = claimRun(id, { manual, problem });
      hooks.changed(row.chatId);
      if (!claim) {
        inFlight.delete(id);
        const isOff = !file.rows().find((one) => one.id === id)?.enabled;
        if (problem && row.enabled && isOff) hooks.paused(publicRow(row), problem, false);
        return;
      }
      void finish(claim).finally(() => {
        inFlight.delete(id);
        hooks.changed(row.chatId);
      });
    } catch (error) {
      inFlight.delete(id);
      throw error;
    }
  }

  function claimRun(id: string, { manual, problem }: { manual: boolean; problem: string }) {
    const now = clock.now();
    return file.change((rows) => {
      const row = rows.find((one) => one.id === id);
      if (!row || (!manual && !isDue(row))) return null;
      if (problem) {
        Object.assign(row, { enabled: false, lastRun: { status: "failed", at: now, error: problem } });
        return null;
      }
      const dueAt = row.nextAt;
      const runId = crypto.randomUUID();
      delete row.waitingSince;
      // A Run now before the due time doesn't use that run up.
      if (dueAt <= now) row.nextAt = nextRun(row, now);
      row.lastRun = { status: "running", runId, at: now };
      return { row: structuredClone(row), dueAt, runId, at: now };
    });
  }

  async function finish({ row, dueAt, runId, at }: NonNullable<ReturnType<typeof claimRun>>): Promise<void> {
    const claimed = (rows: readonly RepeatRow[]) =>
      rows.find(({ id, lastRun }) => id === row.id && lastRun?.runId === runId);
    async function check(): Promise<string> {
      const now = claimed(file.rows());
      if (isClosed || !now) throw new PlainError("This repeat was removed.");
      return validate(now);
    }
    const outcome = await check()
      .then((text) => hooks.send(publicRow(row), text, check))
      .catch((error): TurnOutcome => ({ ok: false, error: problemOf(error) }));

    const finishedAt = clock.now();
    const isOwed = outcome.refused && outcome.busy;
    // A message that was refused for this reason has left no row in the chat, so the repeat tells why.
    const heldBack = outcome.refused && outcome.moved && `${outcome.error} Then press Resume under Manage.`;
    let paused: Repeat | undefined;
    const written = await keepTrying({ clock, report, isOver: () => isClosed }, () =>
      file.change((rows) => {
        const found = claimed(rows);
        if (!found) return false;
        if (isOwed)
          Object.assign(found, {
            nextAt: dueAt,
            waitingSince: finishedAt,
            lastRun: { status: "waiting", at: finishedAt },
          });
        else {
          const ending = outcome.ok
            ? ({ status: "completed", error: "" } as const)
            : ({ status: "failed", error: heldBack || INCOMPLETE } as const);
          found.lastRun = { ...ending, runId, at, finishedAt };
          if (found.enabled && !outcome.ok) paused = publicRow(found);
          found.enabled &&= outcome.ok;
        }
        return true;
      }),
    );
    if (paused) hooks.paused(paused, heldBack || outcome.error || INCOMPLETE, !outcome.refused);
    if (written && !isOwed) hooks.count("run", { ok: outcome.ok, sec: Math.max(0, finishedAt - at) / 1000 });
  }

  function problemOf(error: unknown): string {
    if (error instanceof PlainError) return error.message;
    report("repeat", error);
    return INCOMPLETE;
  }

  return {
    list,
    save,
    action,
    tick,
    rows: (): readonly RepeatRow[] => file.rows(),
    changeEach: file.changeEach,
    forgetOwner: file.forgetOwner,
    /** Ends the repeats for good. The next start finds a run that was under way. */
    stop() {
      isClosed = true;
    },
  };
}

function fingerprint(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

function publicRow({ ownerId: _, messageHash: __, ...row }: RepeatRow): Repeat {
  return structuredClone(row);
}

function newRow(
  given: ChatAddress & RepeatRule & { ownerId: string; messageId: string; now: number },
): RepeatRow {
  const { now, ...fields } = given;
  return {
    id: crypto.randomUUID(),
    ...fields,
    messageHash: "",
    connectorConnectionIds: [],
    enabled: true,
    nextAt: now,
    lastRun: null,
    createdAt: now,
    updatedAt: now,
  };
}

function revivedRow(stored: Fields): RepeatRow | null {
  const { id, ownerId, repoPath, chatId, messageId, messageHash, connectorConnectionIds: accounts } = stored;
  const isWhole = [id, ownerId, chatId, messageId].every((text) => text && typeof text === "string");
  const areAccounts =
    Array.isArray(accounts) &&
    accounts.length <= MAX_ACCOUNTS &&
    listOf(accounts).every((account) => typeof account === "string");
  if (!isWhole || !areAccounts || !isAbsolute(textOf(repoPath)) || !/^[\da-f]{64}$/.test(textOf(messageHash)))
    return null;
  if (typeof stored.enabled !== "boolean" || !Number.isFinite(stored.nextAt)) return null;
  try {
    const row = { ...stored, ...repeatOptions(stored) } as unknown as RepeatRow;
    const { lastRun } = row;
    if (!isFields(lastRun)) return { ...row, lastRun: null };
    if (fieldsOf(lastRun).status !== "running") return row;
    return { ...row, enabled: false, lastRun: { ...lastRun, status: "interrupted", error: CUT_SHORT } };
  } catch {
    return null;
  }
}
