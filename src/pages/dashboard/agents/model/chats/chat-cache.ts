import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";

/** The chats the view has read, the least recently used first. Those that `keep` names are never dropped. */
export class ChatBodyCache extends Map<string, OpenedChat> {
  /** How many bodies may stay beside the kept ones. */
  inactiveLimit: number;
  readonly #keep: (chatId: string) => boolean;

  constructor({ inactiveLimit = 8, keep = (_chatId: string): boolean => false } = {}) {
    super();
    this.inactiveLimit = inactiveLimit;
    this.#keep = keep;
  }

  /** Counts as a use, which `has` does not. */
  override get(chatId: string): OpenedChat | undefined {
    const body = super.get(chatId);
    if (body) this.#putLast(chatId, body);
    return body;
  }

  override set(chatId: string, body: OpenedChat): this {
    this.#putLast(chatId, body);
    this.trim();
    return this;
  }

  trim(): void {
    const idle = [...this.keys()].filter((chatId) => !this.#keep(chatId));
    for (const chatId of idle.slice(0, Math.max(0, idle.length - this.inactiveLimit))) this.delete(chatId);
  }

  #putLast(chatId: string, body: OpenedChat): void {
    this.delete(chatId);
    super.set(chatId, body);
  }
}
