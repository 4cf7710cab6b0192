import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AgentSettings } from "../agent-options.ts";

/** Of whose chat, folder and CLI the yes was. */
interface Asker {
  settings: Pick<AgentSettings, "keptFor" | "cwd">;
  choice: Pick<ModelChoice, "cli">;
}

/** What a yes for the whole chat covers. `words` name it on the button. */
export interface StandingRule {
  covers: readonly string[];
  /** What yeses to each part of it by itself cover. Together they are one to the whole. */
  parts?: readonly string[];
  words: string;
}

/** What the user has allowed one agent for the whole chat. */
export class AllowedForChat {
  readonly #covered = new Set<string>();

  add({ covers }: StandingRule): void {
    for (const each of covers) this.#covered.add(each);
  }

  has({ covers, parts = covers }: StandingRule): boolean {
    return [covers, parts].some((all) => all.every((each) => this.#covered.has(each)));
  }
}

/** Kept in memory alone, until the chat's tab is closed: what lies on the disk may have come with a clone. */
export class AllowedForChats {
  readonly #chats = new Map<string, Map<string, AllowedForChat>>();

  /** A copied project has chats with the same ids, in another folder. Its name may be given to yet another one. */
  of({ settings: { keptFor, cwd }, choice: { cli } }: Asker): AllowedForChat {
    const chat = this.#chats.get(keptFor) ?? new Map<string, AllowedForChat>();
    const asker = `${cli} ${realPathIfMade(cwd)}`;
    const allowed = chat.get(asker) ?? new AllowedForChat();
    if (keptFor) this.#chats.set(keptFor, chat.set(asker, allowed));
    return allowed;
  }

  forget(chatId: string): void {
    this.#chats.delete(chatId);
  }
}
