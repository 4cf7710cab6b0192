/**
 * A message that is sent while the agent works can be added to the running turn. Its row is saved only when the
 * agent has read it, so no row claims that the agent has a message it never got.
 */
import { isDeepStrictEqual } from "node:util";
import type { ChatWords } from "../../../contract/records/chat.ts";
import type { NotJoined } from "../../../contract/zp-agent-chats.ts";
import { listOf, textOf } from "../../../rules/loose-json.ts";
import type { EventOf } from "../../engine/index.ts";
import type { TurnKey, TurnSettings } from "../launch/chat-agent.ts";
import { chatTurnSettings, withMessageSettings } from "../launch/turn-settings.ts";
import { sentMessage } from "../sent-message.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

/**
 * Only the agent gets this lead. The saved row is built from the message's `shown` text, without
 * it.
 */
const JOIN_LEAD = "The user added this while you were working. Take it into account from your next step:\n\n";

/**
 * What `joinTurn` compares, by value, with the running turn's key to tell whether a message can go
 * along with it.
 */
export function turnKey(settings: TurnSettings, connectionIds: unknown): TurnKey {
  // Brought into one form, so that order and repeats don't count as a difference: "b", "a", "b"
  // and "" become "a", "b".
  const connections = [...new Set(listOf(connectionIds).map(textOf))].filter(Boolean).sort();
  return { ...settings, connections };
}

/**
 * An ok means that the message is waiting with the agent, not that it was read. The row comes
 * later, when `settleJoin` gets the "joined" event for the same id.
 */
export async function joinTurn(
  services: TurnServices,
  request: ChatWords & { id: string },
): Promise<{ ok: true } | { ok: false; reason: NotJoined }> {
  const { chats, runtimes, log } = services;
  const { chatId, id } = request;
  const message = sentMessage(request);
  if (!message.text || !id) return { ok: false, reason: "empty" };
  const runtime = runtimes.runtimeOf(chatId);
  const chat = chats.readChat(request);
  if (!runtime || !chat || runtimes.isClosed(chatId)) return { ok: false, reason: "no-turn" };
  const { key, waiting } = runtime.join;
  // Sending a waiting id again is answered ok without handing the agent a second copy.
  if (waiting.has(id)) return { ok: true };

  // Compared as a whole and in any case: "/Context" is refused here, a longer text that begins
  // with it is not.
  if (message.text.toLowerCase() === "/context") return { ok: false, reason: "command" };
  const asked = chatTurnSettings(services, withMessageSettings(services, chat, request.settings));
  // The turn already runs with its own settings and connections, so a message that asks for others
  // can't be added to it.
  if (!isDeepStrictEqual(key, turnKey(asked, request.connectorConnectionIds)))
    return { ok: false, reason: "settings" };

  // First, because an agent may report it read before it has answered here.
  waiting.set(id, message);
  const answer = await runtime.agent.join({ text: JOIN_LEAD + message.text, id });
  if (answer.ok) log(`[agent-join] chat=${chatId} sent`);
  else waiting.delete(id);
  return answer;
}

/**
 * The entry is dropped only after the agent has given the message back. If it can't, the answer is
 * "read" and the entry stays, because a "joined" event still needs its text to write the row.
 */
export async function cancelJoin(
  { runtimes }: TurnServices,
  { chatId, id }: { chatId: string; id: string },
): Promise<{ ok: true } | { ok: false; reason: "gone" | "read" }> {
  const runtime = runtimes.runtimeOf(chatId);
  if (!runtime?.join.waiting.has(id)) return { ok: false, reason: "gone" };
  if (!(await runtime.agent.unjoin(id)).ok) return { ok: false, reason: "read" };
  runtime.join.waiting.delete(id);
  return { ok: true };
}

export function settleJoin(
  { log }: TurnServices,
  turn: Turn,
  event: EventOf<"joined" | "join-returned">,
): void {
  const message = turn.join.waiting.get(event.id);
  // Each id is settled once: an event for an id that was cancelled or already settled finds no
  // entry and adds no row.
  if (!message) return;
  turn.join.waiting.delete(event.id);
  if (event.kind === "join-returned") {
    log(`[agent-join] chat=${turn.address.chatId} returned ${event.reason}`);
    // A returned message was not read, so the window is told and no row is saved.
    turn.rows.tell(event);
    return;
  }
  log(`[agent-join] chat=${turn.address.chatId} read`);
  const { shown, attachments } = message;
  // The id goes into the row as `sendId` and into the window's event as `joinId`, which ties both
  // to the message that was waiting.
  turn.rows.add(
    { role: "user", kind: "text", text: turn.redact(shown), attachments, joined: true, sendId: event.id },
    event.id,
  );
}
