import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { SaveOptions } from "../../platform/desktop.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import type { ChatStore } from "./agent-chats.ts";
import { addressOf, CHAT_GONE } from "./chat-address.ts";
import { exportChat } from "./chat-transcripts.ts";

export interface ExportParts {
  chats: ChatStore;
  home: string;
  summaryOf(address: ChatAddress, chat: ChatRecord): Promise<Answer<{ text: string; cached?: true }>>;
  /** Asks over the main window where to save; null when the user changed their mind. */
  chooseTarget(options: SaveOptions): Promise<string | null>;
  reveal(path: string): Promise<void>;
}

export function registerExportOperations(registry: PageRegistry, parts: ExportParts): void {
  registry.handle(zpAgent.members.chatExport, async (_, payload) => {
    const address = addressOf(payload);
    const chat = await parts.chats.loadChat(address);
    if (!chat) return CHAT_GONE;
    return payload.mode === "summary" ? parts.summaryOf(address, chat) : { ok: true, text: exportChat(chat) };
  });

  registry.handle(zpAgent.members.chatSaveExport, async (_, { filename, title, text }) => {
    const name = (textOf(filename) || "chat.md").replaceAll(/[^\p{L}\p{M}\d._ -]/gu, "-");
    const path = await parts.chooseTarget({
      title: textOf(title).slice(0, 60) || "Export chat",
      defaultPath: join(parts.home, "Downloads", name),
      filters: [{ name: "Markdown", extensions: ["md"] }],
    });
    if (!path) return { ok: false, canceled: true };
    try {
      await writeFile(path, textOf(text));
    } catch (error) {
      return refusalOf(error);
    }
    // The file is saved whether or not a file manager opens.
    parts.reveal(path).catch(() => {});
    return { ok: true, path };
  });
}
