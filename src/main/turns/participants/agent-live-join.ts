/**
 * A message that is sent while the agent works can be added to the running turn. Its row is saved only when the
 * agent has read it, so no row claims that the agent has a message it never got.
 */
import { isDeepStrictEqual } from "node:util";
import type { ChatWords } from "../../../common/contract/records/chat.ts";
import type { NotJoined } from "../../../common/contract/turns.ts";
import { isContextCommand } from "../../../common/rules/chats/context-command.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { addressOf } from "../../chats/index.ts";
import { type EventOf, isClaudeCommand } from "../../engine/index.ts";
import type { ChatAgent, TurnSettings } from "../launch/chat-agent.ts";
import { chatTurnSettings, withMessageSettings } from "../launch/turn-settings.ts";
import type { TurnHooks, TurnParticipant } from "../participant.ts";
import { type ReceivedMessage, receivedMessage } from "../received-message.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

const JOIN_LEAD = "The user added this while you were working. Take it into account from your next step:\n\n";

interface LiveJoin {
  agent: ChatAgent;
  /** The id of the message that the turn answers. */
  opener: string | undefined;
  /** The running turn's settings. A message with others would silently run with these, so it waits. */
  key: ReturnType<typeof turnKey>;
  /** The messages that the agent has neither read nor given back yet, by the id that the window gave them. */
  waiting: Map<string, ReceivedMessage>;
}

export type LiveJoins = ReturnType<typeof createLiveJoins>;

export function createLiveJoins(services: TurnServices) {
  const { chats, runtimes, participants, log } = services;
  /** The chats whose agent runs, by id. */
  const running = new Map<string, LiveJoin>();

  async function join(
    request: ChatWords & { id: string },
  ): Promise<{ ok: true } | { ok: false; reason: NotJoined }> {
    const address = addressOf(request);
    const { chatId } = address;
    const { id } = request;
    const message = receivedMessage(request);
    if (!message.text || !id) return { ok: false, reason: "empty" };
    const chat = chats.readChat(address);
    // Read before the turn is looked at, which may end during this wait.
    const [images] = message.attachments.length
      ? await participants.together("imagesToJoin", cliOf(chat?.coderChoiceId ?? ""), message, address)
      : [];
    const live = running.get(chatId);
    if (!live || !chat || runtimes.isClosed(chatId)) return { ok: false, reason: "no-turn" };
    // The window gives up on a join that outlasts its turn, and the message then has a turn of its own.
    if (live.waiting.has(id) || live.opener === id) return { ok: true };

    // Added to a turn, a command such as "/compact" would be mere words.
    if (isContextCommand(message.text) || isClaudeCommand(message.text))
      return { ok: false, reason: "command" };
    const [refusal] = participants.call("refusesJoin", address, message);
    if (refusal) return { ok: false, reason: refusal };
    const asked = chatTurnSettings(
      services,
      address.repoPath,
      withMessageSettings(services, chat, request.settings),
    );
    if (!isDeepStrictEqual(live.key, turnKey(asked, request))) return { ok: false, reason: "settings" };

    // Noted first, because an agent may report the message as read before it has answered here.
    live.waiting.set(id, message);
    const attached = message.attachments.map(({ path }) => path);
    const answer = await live.agent.join({
      text: JOIN_LEAD + message.text,
      id,
      attached,
      ...(images && { images }),
    });
    if (answer.ok) log(`[agent-join] chat=${chatId} sent`);
    else live.waiting.delete(id);
    return answer;
  }

  async function cancel(
    chatId: string,
    id: string,
  ): Promise<{ ok: true } | { ok: false; reason: "gone" | "read" }> {
    const live = running.get(chatId);
    if (!live?.waiting.has(id)) return { ok: false, reason: "gone" };
    if (!(await live.agent.unjoin(id)).ok) return { ok: false, reason: "read" };
    live.waiting.delete(id);
    return { ok: true };
  }

  function begin(turn: Turn): TurnHooks {
    const { chatId } = turn.address;
    const waiting: LiveJoin["waiting"] = new Map();

    function settle(event: EventOf<"joined" | "join-returned">): void {
      const message = waiting.get(event.id);
      if (!message) return;
      waiting.delete(event.id);
      if (event.kind === "join-returned") {
        log(`[agent-join] chat=${chatId} returned ${event.reason}`);
        turn.rows.tell(event);
        return;
      }
      log(`[agent-join] chat=${chatId} read`);
      const { shown, attachments } = message;
      turn.rows.add(
        { role: "user", kind: "text", text: turn.redact(shown), attachments, joined: true, sendId: event.id },
        event.id,
      );
    }

    turn.onDispose(() => {
      running.delete(chatId);
      for (const id of waiting.keys()) settle({ kind: "join-returned", id, reason: "ended" });
    });
    return {
      beforeSend(agent) {
        const { request, settings } = turn;
        running.set(chatId, { agent, opener: request.id, key: turnKey(settings, request), waiting });
      },
      onEvent(event) {
        if (event.kind === "joined" || event.kind === "join-returned") settle(event);
      },
    };
  }

  return { join, cancel, participant: { name: "live-join", begin } satisfies TurnParticipant };
}

function turnKey(settings: TurnSettings, { connectorConnectionIds }: ChatWords) {
  const connections = [...new Set(listOf(connectorConnectionIds).map(textOf))].filter(Boolean).sort();
  return { ...settings, connections };
}
