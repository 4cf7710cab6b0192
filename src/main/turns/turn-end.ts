/** How a turn ends. Only `turn-end` ends a window's working line, so every way out sends it, and only once. */
import type { TurnOutcome } from "../../common/contract/records/chat.ts";
import type { ChatMessage, TurnModel } from "../../common/contract/records/chat-message.ts";
import { refusingMaker, signedOutNotice } from "../../common/rules/clis/agent-signed-out.ts";
import { addUsage, whyNotSaved } from "../chats/index.ts";
import { type TurnResult, turnFailure } from "../engine/index.ts";
import { quotaFriendlyText } from "./agent-quota.ts";
import { endLine, signedOutLine } from "./agent-turn-log.ts";
import { turnModel } from "./launch/turn-settings.ts";
import type { TurnEnd } from "./participant.ts";
import type { TurnRunner } from "./participant-runner.ts";
import type { OwnTurn, Turn } from "./turn.ts";
import type { TurnEvents, TurnFacts } from "./turn-events.ts";
import type { TurnServices } from "./turn-services.ts";

const NOT_SAVED = "The latest chat changes could not be saved.";

/** A turn with all that runs it. */
export interface TurnRun {
  turn: OwnTurn;
  hooks: TurnRunner;
  events: TurnEvents;
}

/** Writes the turn's last rows. The result it answers is the one that the sender is to see. */
export function closeTurn(services: TurnServices, run: TurnRun, result: TurnResult): TurnEnd {
  const { turn, hooks, events } = run;
  const { seen } = events;
  const { signedOut, quotaText } = events.finish(result);
  const closingRow = saveClosingRow(services, turn, seen, result);
  // From now on, the limit cards of other agents offer this one again.
  if (result.ok) services.profiles.noteAnswered(turn.cli, turn.settings.loginId);
  const why =
    (signedOut && saySignedOut(services, turn, result)) || (quotaText && quotaFriendlyText(quotaText));
  const end = {
    result: why ? turnFailure(why) : result,
    closingRow,
    usage: seen.usage,
    quotaText,
  };
  hooks.call("afterClosingRow", end);
  return end;
}

/** Ends a turn whose agent never came back, because one of the app's own steps failed. */
export function closeUnrunTurn({ turn, events }: TurnRun, reason: string): TurnResult {
  const error = `Tamsel could not run this message (${reason.replace(/\.$/, "")}). Send it again to retry.`;
  // The reason is left out: it is the app's own, and must not be mistaken for a CLI's limit or lost login.
  events.finish(turnFailure(""));
  turn.rows.addError(error);
  return turnFailure(error);
}

/** Waits for the disk first, so that whoever reads the chat on `turn-end` finds every row of the turn. */
export async function endTurn(
  { chats, clock, log }: TurnServices,
  { turn, hooks, events }: TurnRun,
  closed: TurnEnd,
): Promise<{ end: TurnEnd; outcome: TurnOutcome }> {
  const { address, rows } = turn;
  const failure = await chats.flushChat(address);
  // Told without a row, which would be saved with the first save that works, and stay.
  if (failure) rows.tell({ kind: "unsaved", text: whyNotSaved(failure) });
  const end = failure ? { ...closed, result: turnFailure(NOT_SAVED) } : closed;
  const { result, usage } = end;
  const outcome = outcomeFor(result);
  const { stopped, waitingForUser } = outcome;
  rows.tell({
    kind: "turn-end",
    ok: outcome.ok,
    ...(stopped && { stopped }),
    ...(waitingForUser && { waitingForUser }),
  });

  const ms = clock.now() - turn.startedAt;
  log(
    endLine({ chatId: address.chatId, outcome: result, ms, usage, contextTokens: events.seen.contextLast }),
  );
  await rows.heard();
  return { end, outcome: Object.assign(outcome, ...hooks.call("ended", end)) };
}

function outcomeFor(result: TurnResult): TurnOutcome {
  if (result.outcome === "stopped") return { ok: false, stopped: true, error: "" };
  if (!result.ok) return { ok: false, stopped: false, error: result.error };
  const done = { ok: true, stopped: false, error: "" } as const;
  return result.outcome === "needs-user" ? { ...done, waitingForUser: true } : done;
}

function saveClosingRow(
  services: TurnServices,
  turn: Turn,
  seen: TurnFacts,
  result: TurnResult,
): ChatMessage | null {
  const { carried } = turn;
  const now = services.clock.now();
  return turn.rows.add({
    role: "assistant",
    kind: "meta",
    text: "",
    stopped: result.outcome === "stopped" || undefined,
    byQuit: (result.outcome === "stopped" && services.runtimes.isQuitting) || undefined,
    usage: seen.usage,
    durationMs: now - turn.startedAt,
    // The whole turn's figures, beside this run's own. So adding closing rows up counts each run once.
    ...(carried && {
      turn: { durationMs: now - carried.startedAt, usage: addUsage(carried.usage, seen.usage) },
    }),
    model: {
      ...turnModel(services, turn.settings),
      ...(result.ok && refusedSpeed(turn, seen)),
      ...backupModel(services, turn, seen),
    },
    login: turn.login,
    contextFirst: seen.contextFirst,
    contextTokens: seen.contextLast || turn.chat.contextTokens,
  });
}

/**
 * What the closing row says when fast mode was refused. The chat keeps asking for it, since credits or a
 * cooldown can come back.
 */
function refusedSpeed(
  { cli, settings, rows }: Turn,
  { fastServed, fastNotice }: TurnFacts,
): Partial<TurnModel> {
  if (cli !== "claude" || !settings.fast || fastServed) return {};
  const fastOff = fastNotice.split("·").slice(1).join("·").trim() || "Claude answered at normal speed";
  rows.tell({ kind: "note", text: `Fast mode was off for this answer: ${fastOff}.` });
  return { fast: false, fastOff };
}

function backupModel(
  services: TurnServices,
  { cli, settings, rows }: Turn,
  seen: TurnFacts,
): Partial<TurnModel> {
  if (!seen.fallback) return {};
  const fallback = services.models.labelFor(`${cli}:${seen.fallback}`);
  rows.tell({
    kind: "note",
    text: `${fallback} answered this one: ${turnModel(services, settings).label} was overloaded or unavailable.`,
  });
  return { fallback };
}

function saySignedOut(
  { log, profiles }: TurnServices,
  { address, cli, rows, settings }: Turn,
  { error = "" }: TurnResult,
): string {
  const refusedBy = refusingMaker(error, settings.choiceId);
  const text = signedOutNotice(cli, refusedBy);
  profiles.noteSignedIn(cli, settings.loginId, false);
  log(signedOutLine({ chatId: address.chatId, cli }));
  rows.add({ role: "assistant", kind: "error", text, signedOut: cli || undefined, refusedBy });
  return text;
}
