import { randomUUID } from "node:crypto";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { ReturnReason } from "../agent-events.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import type { JoinRequest, Turn } from "../turn/turn.ts";
import { claudeMessage, control } from "./claude-protocol.ts";

/** The messages added to a running turn that Claude has not read yet. Each leaves this list once, with one outcome. */
export class UnreadJoins {
  /** Claude may still answer one, later, in a turn that nobody shows. So its process must not be kept. */
  unsafe = false;

  readonly #turn: Turn;
  readonly #entry: KeptProcess;
  /** The chat's id of each, by the uuid that Claude knows it by. */
  readonly #unread = new Map<unknown, string>();

  constructor(turn: Turn, entry: KeptProcess) {
    this.#turn = turn;
    this.#entry = entry;
  }

  get any(): boolean {
    return this.#unread.size > 0;
  }

  add({ id, text, images }: JoinRequest): boolean {
    const uuid = randomUUID();
    const written = this.#entry.send({ ...claudeMessage(text, images), uuid });
    if (written) this.#unread.set(uuid, id);
    return written;
  }

  /** Claude echoes a message when it reads it. */
  isEcho(record: Fields): boolean {
    return record.type === "user" && record.isReplay === true && this.#unread.has(record.uuid);
  }

  markRead(echo: Fields): void {
    const id = this.#take(echo.uuid);
    if (id) this.#turn.emit({ kind: "joined", id });
  }

  /** True when Claude has given the message up. No event follows then. */
  async takeBack(id: string): Promise<boolean> {
    const [uuid] = [...this.#unread].find(([, unread]) => unread === id) ?? [];
    return uuid !== undefined && (await this.#cancel(uuid)) && this.#unread.delete(uuid);
  }

  /** Asks Claude to give all of them up, and returns them to the chat whatever it answers. */
  async withdraw(reason: ReturnReason): Promise<void> {
    const withdrawals = [...this.#unread.keys()].map(async (uuid) => {
      if (!(await this.#cancel(uuid))) this.unsafe = true;
      this.#return(uuid, reason);
    });
    await Promise.all(withdrawals);
  }

  /** The turn is over, and there is no time to ask. */
  returnAll(reason: ReturnReason): void {
    for (const uuid of this.#unread.keys()) this.#return(uuid, reason);
  }

  async #cancel(uuid: unknown): Promise<boolean> {
    const answer = await control(this.#entry, { subtype: "cancel_async_message", message_uuid: uuid });
    return answer.ok && answer.result.cancelled === true;
  }

  #return(uuid: unknown, reason: ReturnReason): void {
    const id = this.#take(uuid);
    if (id) this.#turn.emit({ kind: "join-returned", id, reason });
  }

  #take(uuid: unknown): string | undefined {
    const id = this.#unread.get(uuid);
    this.#unread.delete(uuid);
    return id;
  }
}
