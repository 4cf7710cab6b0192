import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AgentSettings } from "../agent-options.ts";

/** Of whose chat, folder and CLI the yes was. */
interface Asker {
  settings: Pick<AgentSettings, "warmKey" | "cwd">;
  choice: Pick<ModelChoice, "cli">;
}

/** What a yes for the whole chat covers. `words` name it on the button. */
export interface StandingRule {
  covers: readonly string[];
  words: string;
  /** The same, whatever git would start with it. */
  commands?: readonly string[];
  /** The state of the files that the command names. Once one has changed, the yes was for something else. */
  files?: string;
}

/** What the user has allowed one agent for the whole chat. */
export class AllowedForChat {
  readonly #files = new Map<string, string | undefined>();
  readonly #commands = new Set<string>();

  add({ covers, commands = covers, files }: StandingRule): void {
    for (const each of covers) this.#files.set(each, files);
    for (const each of commands) this.#commands.add(each);
  }

  has({ covers, files }: StandingRule): boolean {
    return covers.every((each) => this.#files.has(each) && this.#files.get(each) === files);
  }

  /** What a card that asks about this says of it. */
  cardFields(rule: StandingRule | null): Partial<ApprovalCard> {
    const isChanged = rule?.covers.every((each) => this.#files.has(each));
    const startsOthers = !isChanged && rule?.commands?.every((each) => this.#commands.has(each));
    return {
      canSession: Boolean(rule),
      sessionRule: rule?.words,
      ...(isChanged && { note: "You allowed this before a file that it names was changed." }),
      ...(startsOthers && {
        note: "Since you allowed this, a hook or another program that Git may start here is new or has changed.",
      }),
    };
  }
}

/** Kept in memory alone, until the chat's tab is closed: what lies on the disk may have come with a clone. */
export class AllowedForChats {
  readonly #chats = new Map<string, Map<string, AllowedForChat>>();

  /** A copied project has chats with the same ids, in another folder. Its name may be given to yet another one. */
  of({ settings: { warmKey, cwd }, choice: { cli } }: Asker): AllowedForChat {
    const chat = this.#chats.get(warmKey) ?? new Map<string, AllowedForChat>();
    const asker = `${cli} ${realPathIfMade(cwd)}`;
    const allowed = chat.get(asker) ?? new AllowedForChat();
    if (warmKey) this.#chats.set(warmKey, chat.set(asker, allowed));
    return allowed;
  }

  forget(chatId: string): void {
    this.#chats.delete(chatId);
  }
}
