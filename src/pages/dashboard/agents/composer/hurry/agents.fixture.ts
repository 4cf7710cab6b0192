/** The agents of the play, and what the main process answers about files and running turns. */
import { rowOf, type ScriptedBridge } from "../../../../../../test/pages/agents/bridge.ts";
import type { ChatWords, TurnOutcome } from "../../../../../common/contract/records/chat.ts";
import type { ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";
import { approval } from "../../turns/approval/approval.fixture.ts";
import { NAMES } from "./ledger.fixture.ts";

/**
 * Answers the page's calls for saving files, joining, stopping, rewinding and approvals out of the
 * bridge's chats and turns. Words joined to a running turn are held here until `goOn` puts them
 * into the chat, a cancel removes them or `end` hands them back.
 */
export class Agents {
  /** What the user gave as the reason for a no. */
  readonly reasons: string[] = [];
  readonly #bridge: ScriptedBridge;
  /** Messages that were added to a running turn, and not read yet. */
  readonly #added = new Map<string, ChatWords>();

  constructor(bridge: ScriptedBridge) {
    this.#bridge = bridge;
    const { chats, turns } = bridge;
    Object.assign(window.zpAgent, { filePath: () => "" });
    // A real read takes real time, and would end at another moment in each run.
    Object.assign(File.prototype, { arrayBuffer: () => Promise.resolve(new ArrayBuffer(1)) });
    bridge.answer("saveDroppedFile", ({ name }) => ({ ok: true, path: `/drops/${name}` }));
    // The path carries every name found in the text, as the ledger looks for names in a paste's
    // path too: "word3 log4" becomes `/agent-pastes/word3-log4.txt`.
    bridge.answer("savePastedText", (text) => ({
      ok: true,
      path: `/agent-pastes/${text.match(NAMES)?.join("-")}.txt`,
      name: "",
    }));
    bridge.answer("chatJoin", (words) => {
      if (!turns.has(words.chatId)) return { ok: false, reason: "no-turn" };
      this.#added.set(words.id, words);
      return { ok: true };
    });
    // `delete` is true only while the words are still unread, so a cancel that comes after `goOn`
    // has taken them gets "read".
    bridge.answer("chatJoinCancel", ({ id }) =>
      this.#added.delete(id) ? { ok: true } : { ok: false, reason: "read" },
    );
    bridge.answer("chatStop", ({ chatId }) => {
      // Noted before `end` is called. Without a running turn the answer is still ok, with
      // `stopped` false.
      const stopped = turns.has(chatId);
      this.end(chatId, "", { ok: false, stopped: true });
      return { ok: true, stopped };
    });
    bridge.answer("chatRewind", ({ chatId, messageId }) => {
      const chat = chats.get(chatId);
      const at = chat?.messages.findIndex(({ id }) => id === messageId) ?? -1;
      if (!chat || at < 0 || turns.has(chatId)) return { ok: false, error: "That message is gone." };
      // The named message goes too: with three messages, rewinding to the second gives `at` 1 and
      // leaves only the first.
      chat.messages.length = at;
      return { ok: true, chat } as never;
    });
    bridge.answer("chatApproval", ({ chatId, requestId, decision, message }) => {
      const row = chats.get(chatId)?.messages.find((row) => requestOf(row)?.requestId === requestId);
      const request = requestOf(row);
      // A request can be decided once, and only during a turn. A second decision finds the state
      // changed and is refused.
      if (!row || request?.state !== "waiting" || !turns.has(chatId))
        return { ok: false, error: "That request is over." };
      // `request` is the object inside `row`, so the update sent below carries the new state.
      request.state = decision;
      // The ledger counts these words as told, so they needn't stand in a message, queue or box.
      if (message && request.reasonReaches) this.reasons.push(message);
      bridge.tell(chatId, { kind: "message-update", message: row });
      if (decision === "deny" && request.denyEnds) this.end(chatId, "", { ok: false, stopped: true });
      return { ok: true };
    });
  }

  get atWork(): string[] {
    // Turns of deleted chats are left out, as the play can't settle until this list is empty.
    return [...this.#bridge.turns.keys()].filter((chatId) => this.#bridge.chats.has(chatId));
  }

  ask(chatId: string, more: Partial<ApprovalRow>): void {
    this.#bridge.turns.get(chatId)?.save(approval({ kind: "other", ...more }));
  }

  /** Takes its next step, and reads what was added to its turn. */
  goOn(chatId: string): void {
    this.#bridge.turns.get(chatId)?.stream("One moment. ");
    for (const [id, words] of this.#takeAdded(chatId)) {
      const message = { ...rowOf(words), joined: true as const };
      this.#bridge.chats.get(chatId)!.messages.push(message);
      this.#bridge.tell(chatId, { kind: "message", message, joinId: id });
    }
  }

  end(chatId: string, answer?: string, outcome?: TurnOutcome): void {
    // Unread words are given back before the turn itself ends.
    for (const [id] of this.#takeAdded(chatId))
      this.#bridge.tell(chatId, {
        kind: "join-returned",
        id,
        reason: outcome?.stopped ? "stopped" : "ended",
      });
    this.#bridge.turns.get(chatId)?.end(answer, outcome);
  }

  #takeAdded(chatId: string): [string, ChatWords][] {
    // Copied into an array first, so deleting doesn't disturb the walk. Words for other chats
    // stay.
    const added = [...this.#added].filter(([, words]) => words.chatId === chatId);
    for (const [id] of added) this.#added.delete(id);
    return added;
  }
}

function requestOf(row: { kind: string } | undefined): ApprovalRow | undefined {
  return row?.kind === "approval" ? (row as { approval?: ApprovalRow }).approval : undefined;
}
