/** How a turn ends. Only `turn-end` ends a window's working line, so every way out sends it, and only once. */
import type { TurnModel } from "../../contract/records/chat-message.ts";
import { looksSignedOut, signedOutNotice } from "../../rules/agents/agent-signed-out.ts";
import { addUsage, whyNotSaved } from "../chats/index.ts";
import type { TurnResult } from "../engine/index.ts";
import { isQuotaError } from "./agent-quota.ts";
import { endLine, signedOutLine } from "./agent-turn-log.ts";
import { settleJoin } from "./participants/agent-live-join.ts";
import { moveChatToNextLogin } from "./participants/next-login.ts";
import type { Turn } from "./turn.ts";
import type { Seen, TurnEvents } from "./turn-events.ts";
import type { TurnServices } from "./turn-services.ts";

const NOT_SAVED = "The latest chat changes could not be saved.";

/** Writes the turn's last rows, and answers its result as the sender is to see it. */
export function closeTurn(
  services: TurnServices,
  turn: Turn,
  events: TurnEvents,
  result: TurnResult,
): TurnResult {
  events.finish(result);
  const { seen } = events;
  const failed = !result.ok && !result.stopped;
  const signedOut = failed && (seen.signedOut || looksSignedOut(result.error));
  const quotaText = seen.quotaText || (isQuotaError(result.error) ? result.error : "");
  // An agent that could not even start has said nothing.
  if (failed && !signedOut && !quotaText && !seen.errorShown && result.error)
    turn.rows.addError(result.error);

  saveClosingRow(services, turn, seen, result);
  if (result.ok) noteWhatWasTold(services, turn);
  if (signedOut) return { ...result, error: saySignedOut(services, turn) };
  if (failed && quotaText) moveChatToNextLogin(services, turn, quotaText);
  return result;
}

/** Waits for the disk first, so that whoever reads the chat on `turn-end` finds every row of the turn. */
export async function endTurn(
  services: TurnServices,
  turn: Turn,
  seen: Seen,
  ended: TurnResult,
): Promise<TurnResult> {
  const { chats, aids, clock, log } = services;
  const { address, rows } = turn;
  const failure = await chats.flushChat(address);
  if (failure) rows.addError(`${NOT_SAVED} ${whyNotSaved(failure)}`);
  const result = failure ? { ok: false, error: NOT_SAVED } : ended;
  rows.tell({ kind: "turn-end", ok: result.ok });

  const ms = clock.now() - turn.startedAt;
  log(
    endLine({
      chatId: address.chatId,
      outcome: result,
      ms,
      usage: seen.usage,
      contextTokens: seen.contextLast,
    }),
  );
  for (const id of turn.join.waiting.keys())
    settleJoin(services, turn, { kind: "join-returned", id, reason: "ended" });
  await rows.heard();
  aids.turnEnded(address, result);
  return result;
}

function saveClosingRow(services: TurnServices, turn: Turn, seen: Seen, result: TurnResult): void {
  const { carried } = turn;
  const now = services.clock.now();
  turn.rows.add({
    role: "assistant",
    kind: "meta",
    text: "",
    usage: seen.usage,
    durationMs: now - turn.startedAt,
    // Beside this run's own figures, so that adding closing rows up counts each run once.
    ...(carried && {
      turn: { durationMs: now - carried.startedAt, usage: addUsage(carried.usage, seen.usage) },
    }),
    model: {
      ...turn.model,
      ...(result.ok && refusedSpeed(turn, seen)),
      ...backupModel(services, turn, seen),
    },
    login: turn.login,
    contextFirst: seen.contextFirst,
    contextTokens: seen.contextLast || turn.chat.contextTokens,
  });
}

/** The chat keeps asking for fast mode: credits or a cooldown can come back. */
function refusedSpeed({ cli, settings, rows }: Turn, { fastServed, fastNotice }: Seen): Partial<TurnModel> {
  if (cli !== "claude" || !settings.fast || fastServed) return {};
  const fastOff = fastNotice.split("·").slice(1).join("·").trim() || "Claude answered at normal speed";
  rows.tell({ kind: "note", text: `Fast mode was off for this answer: ${fastOff}.` });
  return { fast: false, fastOff };
}

function backupModel({ models }: TurnServices, { cli, model, rows }: Turn, seen: Seen): Partial<TurnModel> {
  if (!seen.fallback) return {};
  const fallback = models.findChoice(`${cli}:${seen.fallback}`)?.label ?? seen.fallback;
  rows.tell({
    kind: "note",
    text: `${fallback} answered this one: ${model.label} was overloaded or unavailable.`,
  });
  return { fallback };
}

function noteWhatWasTold({ chats }: TurnServices, { address, threadKey, settings, preamble }: Turn): void {
  const { mode, full } = settings;
  const notesAt = preamble.notes.stamp;
  chats.markContextSent(address, threadKey, { mode, full, notesAt, memory: [], runnerInstructionsStamp: "" });

  const chat = chats.readChat(address);
  // When the user has switched agents meanwhile, the flags are the next agent's.
  if (preamble.handsOver && chat && chats.currentKey(chat) === threadKey)
    chats.updateChat(address, { contextSeedPending: false, handoverPending: false, compactSummary: "" });
}

function saySignedOut({ log }: TurnServices, { address, cli, rows }: Turn): string {
  const text = signedOutNotice(cli);
  log(signedOutLine({ chatId: address.chatId, cli }));
  rows.add({ role: "assistant", kind: "error", text, signedOut: cli || undefined });
  return text;
}
