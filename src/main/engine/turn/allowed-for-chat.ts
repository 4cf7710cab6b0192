import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AgentSettings } from "../agent-options.ts";

/** The agent that asked, by its chat, folder and CLI. */
interface Asker {
  settings: Pick<AgentSettings, "keptFor" | "cwd">;
  choice: Pick<ModelChoice, "cli">;
}

/** What a yes for the whole chat covers. `words` name it on the button. */
export interface StandingRule {
  covers: readonly string[];
  /** What the yeses to each command of a line cover. All of these together allow the line. */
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

/**
 * What the user has allowed in each chat, until the chat's tab is closed. It is kept in memory only, because
 * a file on the disk may have come with a cloned repository.
 */
export class AllowedForChats {
  readonly #chats = new Map<string, Map<string, AllowedForChat>>();

  /**
   * The folder counts too, because a copied project has chats with the same ids. It counts by its real path,
   * because a link of that name may later lead elsewhere.
   */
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
