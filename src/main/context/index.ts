/** Chats that outlast their model's window: the context note, the keeper that writes it, and the report of what fills it. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress, ChatRecord, TurnOutcome } from "../../common/contract/records/chat.ts";
import type { ContextReport } from "../../common/contract/records/chat-message.ts";
import { isContextCommand } from "../../common/rules/chats/context-command.ts";
import { BY_USER, noteOf } from "../../common/rules/chats/handover-note.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { looksSignedOut, signedOutNotice } from "../../common/rules/clis/agent-signed-out.ts";
import { numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { messageOf, type PageRegistry } from "../base/page-registry.ts";
import { addressOf, CHAT_GONE } from "../chats/index.ts";
import type { FolderUser } from "../projects/index.ts";
import type { Turn, TurnParticipant } from "../turns/index.ts";
import { parseClaudeContextMarkdown } from "./claude-figures.ts";
import { removeContextFile, writeContextFile } from "./context-page.ts";
import { canCompact, compactAtTokens, contextWindowOf, createKeeper, type KeeperNeeds } from "./keeper.ts";
import { editedNoteText } from "./note.ts";
import { buildContextReport, contextReportText, startsFromNote } from "./report.ts";

type ClaudeFigures = Pick<ContextReport, "native" | "nativeError">;

export interface Context extends Domain {
  /** `note` belongs behind the handover. `keeper` comes after all work that still needs the turn's thread. */
  readonly participants: { note: TurnParticipant; keeper: TurnParticipant };
  readonly folderUser: FolderUser;
}

export function createContext(host: Host, needs: KeeperNeeds): Context {
  const { chats, clis, turns } = needs;
  const keeper = createKeeper(host, needs);
  const cancel = ({ chatId }: ChatAddress) => keeper.cancelCompaction(chatId);

  const note: TurnParticipant = {
    name: "context-note",
    beforeHandover: keeper.noteForHandover,
    begin(turn) {
      const { chat, knows } = turn;
      if (isContextCommand(turn.message.text)) return { intercept: () => runContextCommand(turn) };
      const note = noteOf(chat);
      const version = `${chat.contextNoteAt}`;
      const isNews = chat.contextNoteBy === BY_USER && knows.told["context-note"]?.[0] !== version;
      return {
        // A thread that gets a handover finds the note in it.
        brief: () => (note && isNews && knows.heardThrough ? editedNoteText(note.text) : undefined),
        told: () => [version],
      };
    },
  };

  const keeping: TurnParticipant = {
    name: "context-keeper",
    begin: ({ address }) => ({
      inBackground: async () => void keeper.swapThreadIfReady(address),
      async afterTurn({ result }) {
        if (!result.ok || turns.isClosed(address.chatId)) return;
        if (!keeper.swapThreadIfReady(address)) keeper.scheduleCompaction(address);
      },
    }),
    tabClosed: cancel,
    chatCut: cancel,
    chatDeleted(address) {
      cancel(address);
      removeContextFile(address);
    },
  };

  /** Answers /context in the app itself, alike for every CLI. The agent has no turn for it. */
  async function runContextCommand(turn: Turn): Promise<TurnOutcome> {
    const { address, chat, cli, rows, stopped } = turn;
    const figures = cli === "claude" && chat.sessionId ? await claudeFigures(turn) : { native: null };
    if (stopped.aborted) return { ok: false, stopped: true, error: "" };
    const report = turn.redact.deep(reportOf(chats.readChat(address) ?? chat, figures));
    const card = await rows.addFlushed({
      role: "assistant",
      kind: "context",
      text: contextReportText(report),
      report,
    });
    if (!card.ok) return { ...card, refused: true };
    rows.tell({ kind: "turn-end", ok: true });
    return { ok: true, command: "context" };
  }

  async function claudeFigures({ address, chat, stopped }: Turn): Promise<ClaudeFigures> {
    const read = await turns.readClaudeContext(address.repoPath, chat, stopped);
    const native = read.ok ? parseClaudeContextMarkdown(read.markdown) : null;
    if (native) return { native };
    if (read.ok) return { native, nativeError: "Claude answered in a shape Tamsel could not read." };
    // When signed out, Claude's own words name a command of its terminal, so the user reads the app's.
    return { native, nativeError: looksSignedOut(read.error) ? signedOutNotice("claude") : read.error };
  }

  function reportOf(chat: ChatRecord, figures: ClaudeFigures): ContextReport {
    const { coderChoiceId } = chat;
    const model = clis.models.findChoice(coderChoiceId)?.label ?? coderChoiceId;
    return buildContextReport(chat, { at: host.clock.now(), cli: cliOf(coderChoiceId), model, ...figures });
  }

  /** The path of the page for the chat, or empty when the page could not be written. */
  function pageOf(address: ChatAddress): string {
    const chat = chats.readChat(address);
    try {
      return chat ? writeContextFile(address.repoPath, chat, keeper, turns.redactorFor(address)) : "";
    } catch (error) {
      host.log(`[tamsel] context page could not be written: ${messageOf(error)}`);
      return "";
    }
  }

  function operations(registry: PageRegistry): void {
    const { members } = zpAgent;
    registry.handle(members.chatContextFile, async (_, payload) => {
      const chat = await chats.loadChat(addressOf(payload));
      if (!chat) return CHAT_GONE;
      const path = pageOf(addressOf(payload));
      if (!path) return { ok: false, error: "The context page could not be written." };
      const held = noteOf(chat);
      return { ok: true, path, note: held?.text ?? "", noteThrough: held?.through ?? 0 };
    });
    registry.handle(members.chatContextNoteSave, async (_, payload) => {
      const address = addressOf(payload);
      const saved = keeper.saveUserNote(address, textOf(payload.text), numberOf(payload.basedOnThrough));
      if (!saved.ok) return saved;
      await chats.flushWords(address);
      return { ...saved, path: pageOf(address) };
    });
    registry.handle(members.chatContextSummary, async (_, payload) => {
      const chat = await chats.loadChat(addressOf(payload));
      if (!chat) return CHAT_GONE;
      const { used, rows, measuredTurns } = reportOf(chat, { native: null });
      return {
        ok: true,
        window: contextWindowOf(chat),
        used,
        rows: rows.map(({ key, tokens, exact }) => ({ key, tokens, exact })),
        measuredTurns,
        compactAt: compactAtTokens(chat),
        writing: keeper.isWriting(chat.id),
        fresh: startsFromNote(chat),
        canCompact: canCompact(chat),
        answering: turns.isAnswering(chat.id),
      };
    });
    registry.handle(members.chatCompactNow, async (_, payload) => {
      const address = addressOf(payload);
      if (!(await chats.loadChat(address))) return CHAT_GONE;
      try {
        return { ok: true, status: await keeper.compactNow(address) };
      } catch (error) {
        host.log(`[tamsel] compact now failed: ${messageOf(error)}`);
        return { ok: false, error: "The summary could not be written." };
      }
    });
  }

  return {
    participants: { note, keeper: keeping },
    folderUser: { moved: ({ source }) => keeper.folderMoved(source) },
    operations,
  };
}
