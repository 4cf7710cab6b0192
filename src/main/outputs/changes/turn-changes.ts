/**
 * Records what each turn changed, and reads it back. The diffs lie in a file of their own, so that a chat stays small.
 */
import { readFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Answer } from "../../../common/contract/answers.ts";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import type { ChangedTurn, TurnChanges, TurnFile } from "../../../common/contract/records/outputs.ts";
import type { RecordedFile, TurnChangesRecord } from "../../../common/contract/records/turn-changes.ts";
import { scopeChatChanges } from "../../../common/rules/chats/own-changes.ts";
import { opensTurn } from "../../../common/rules/chats/turns.ts";
import {
  fieldsOf,
  listOf,
  numberOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { within } from "../../base/clock.ts";
import { behindLinks, isLink } from "../../base/files/links.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { CHAT_GONE, type Chats, changesDir, sanitizeId } from "../../chats/index.ts";
import { isInside, type RepoRoot, rewriteRootPath } from "../../projects/index.ts";
import type { Turn, Turns } from "../../turns/index.ts";
import {
  collect,
  readSmallFile,
  SNAPSHOT_LIMIT_MS,
  type Surroundings,
  snapshotWithin,
  type TurnSnapshot,
} from "./collect.ts";
import { createLeftFiles } from "./left-files.ts";
import { writtenElsewhere } from "./other-chats.ts";
import { toolRowsForAnswer } from "./own-edits.ts";
import { rememberOutside } from "./repositories.ts";
import { sha1 } from "./snapshot.ts";

const MAX_PROMPT_CHARS = 120;
/** How long git waits after a message was sent. An agent's first edit takes longer. */
const HEAD_START_MS = 30;
const MOVED = { ok: false, moved: true } as const;

interface Needs extends Surroundings {
  chats: Chats;
  turns: Pick<Turns, "lineMasker" | "folderOf" | "work">;
  log(line: string): void;
}

export function createTurnChanges(needs: Needs) {
  const { chats, turns, clock, git, log } = needs;
  /** The repositories beside a chat's folder that its turns worked in, by chat. */
  const outside = new Map<string, RepoRoot[]>();
  const recording = new Map<string, Promise<void>>();
  const leftFiles = createLeftFiles(turns);
  const folderOf = ({ chat, address }: Turn) => turns.folderOf(address.repoPath, chat);
  const snapshotFor = (turn: Turn, at?: number) =>
    snapshotWithin(needs, folderOf(turn), { at, outside: outside.get(turn.address.chatId) ?? [] });

  async function snapshot(turn: Turn): Promise<TurnSnapshot | null> {
    // Only a turn that its CLI began by itself may have changed files already. Every other turn begins now.
    const left = turn.request.adopt ? await leftFiles.of(turn.errands) : null;
    if (left) return left;
    // Git waits, so that it holds up neither the message nor the first words of a quick answer.
    await setTimeout(HEAD_START_MS);
    return snapshotFor(turn, turn.startedAt);
  }

  /** Resolves when the changes of the chat's last turn were read, or take too long. */
  async function recorded(chatId: string): Promise<undefined> {
    const running = recording.get(chatId);
    if (running) await within(clock, SNAPSHOT_LIMIT_MS, running, undefined);
  }

  /** A failure costs the card and nothing else. */
  function record(turn: Turn, closingId: string, before: Promise<TurnSnapshot | null>): Promise<void> {
    const { chatId } = turn.address;
    const left = leftFiles.leave(turn, before, () => snapshotFor(turn, clock.now()));
    const done = save(turn, closingId, before)
      .then(() => left)
      .catch(() => log(`[agent] turn changes not recorded for ${chatId}`))
      .finally(() => recording.get(chatId) === done && recording.delete(chatId));
    recording.set(chatId, done);
    return done;
  }

  async function save(turn: Turn, closingId: string, taken: Promise<TurnSnapshot | null>): Promise<void> {
    const before = await taken;
    const { address } = turn;
    const toolRows = toolRowsForAnswer(chats.readChat(address)?.messages ?? [], turn.userRowId, closingId);
    const mask = (text: string) => turns.lineMasker(address)(turn.redact(text));
    const elsewhere = () => writtenElsewhere(needs, address, before?.at ?? turn.startedAt);
    const found = await collect(needs, { folder: folderOf(turn), before, toolRows, elsewhere, mask });
    if (!found) return;
    outside.set(address.chatId, rememberOutside(outside.get(address.chatId) ?? [], found.outside));
    if (!chats.readChat(address)) return;
    const projectAt = placesOf(address.repoPath);
    writeWhole(recordFile(address, closingId), JSON.stringify({ ...found.record, projectAt }), {
      within: address.repoPath,
    });
    turn.rows.patch(closingId, { changes: found.summary });
    void chats.renewCopy(address);
  }

  function list(address: ChatAddress): Answer<{ turns: ChangedTurn[] }> {
    const chat = chats.readChat(address);
    return chat ? { ok: true, turns: listTurns(scopeChatChanges(chat.messages)) } : CHAT_GONE;
  }

  async function read(address: ChatAddress, metaId: string): Promise<Answer<TurnChanges>> {
    const chat = chats.readChat(address);
    if (!chat) return CHAT_GONE;
    const saved = await readRecord(address, metaId);
    if (!saved) return { ok: false, error: "The changes for this turn were not saved." };
    const folder = saved.folder || address.repoPath;
    const row = scopeChatChanges(chat.messages).find(({ id }) => id === metaId);
    const summary = row?.kind === "meta" ? row.changes : undefined;
    const own = saved.files.filter(
      ({ path }) => summary?.ownership || summary?.files?.some((file) => file.path === path),
    );
    const { source } = saved;
    const refusal = source === "edits" ? await git.whyRefused(turns.folderOf(address.repoPath, chat)) : "";
    return { ok: true, source, refusal, files: own.map((file) => shownFile(file, folder)) };
  }

  /** Only while the file is byte for byte what the turn left: after that its numbers no longer fit the diff. */
  async function lines(
    address: ChatAddress,
    metaId: string,
    asked: { path: string; from: number; to: number },
  ) {
    const saved = chats.readChat(address) && (await readRecord(address, metaId));
    const file = saved?.files.find(({ path }) => path === asked.path);
    if (!file?.hash || !isInside(resolve(file.root, file.rel), file.root)) return MOVED;
    const bytes = await readSmallFile(resolve(file.root, file.rel));
    if (!bytes || sha1(bytes) !== file.hash) return MOVED;
    const from = Math.max(1, Math.trunc(numberOf(asked.from)));
    const shown = bytes
      .toString()
      .split("\n")
      .slice(from - 1, Math.max(0, numberOf(asked.to) || from));
    return { ok: true as const, from, lines: shown.map(turns.lineMasker(address)) };
  }

  return {
    snapshot,
    recorded,
    allRecorded: () => Promise.all(recording.values()),
    record,
    list,
    read,
    lines,
    forget: (chatId: string) => void outside.delete(chatId),
  };
}

/** Newest first. Turn 3 answers the third thing that the user asked. */
function listTurns(messages: ChatMessage[]): ChangedTurn[] {
  const turns: ChangedTurn[] = [];
  let number = 0;
  let prompt = "";
  for (const message of messages) {
    if (opensTurn(message) && message.text.trim()) {
      number++;
      prompt = message.text.trim().split("\n", 1)[0]!.trim().slice(0, MAX_PROMPT_CHARS);
    }
    if (message.kind !== "meta") continue;
    const { files, added, removed, count } = fieldsOf(message.changes);
    const listed = listOf(files).length;
    const sums = { added: numberOf(added), removed: numberOf(removed), count: numberOf(count) || listed };
    if (listed > 0) turns.push({ metaId: message.id, number, prompt, ...sums });
  }
  return turns.reverse();
}

/** Throws when a link is on the way: one that came with a clone could lead anywhere. */
function recordFile(address: ChatAddress, metaId: string): string {
  const folder = changesDir(address);
  const file = join(folder, `${sanitizeId(metaId)}.json`);
  if ([file, folder, dirname(folder), dirname(dirname(folder))].some(isLink))
    throw new Error("The chat's folder is a link.");
  return file;
}

function placesOf(repoPath: string): [string, string] {
  return [repoPath, behindLinks(repoPath)];
}

async function readRecord(address: ChatAddress, metaId: string): Promise<TurnChangesRecord | null> {
  const read = async () => readFile(recordFile(address, metaId), "utf8");
  const text = await read().catch(() => "");
  const { source, folder, files, projectAt } = fieldsOf(parseJson(text));
  if (!Array.isArray(files)) return null;
  const now = placesOf(address.repoPath);
  const present = (path: string) => {
    const at = listOf(projectAt).findIndex((place) => isInside(path, textOf(place)));
    return at < 0 ? path : rewriteRootPath(path, textOf(listOf(projectAt)[at]), now[at] ?? now[0]);
  };
  const checked = recordsOf(files).map(
    (file): RecordedFile => ({
      path: textOf(file.path),
      root: present(textOf(file.root)),
      rel: textOf(file.rel),
      added: numberOf(file.added),
      removed: numberOf(file.removed),
      lines: numberOf(file.lines),
      binary: file.binary === true,
      hash: textOf(file.hash),
      diff: textOf(file.diff),
      status: file.status === "added" || file.status === "deleted" ? file.status : "modified",
      ...(file.cut === true && { cut: true }),
      ...(file.partial === true && { partial: true }),
    }),
  );
  return {
    v: 1,
    source: source === "edits" ? source : "git",
    folder: present(textOf(folder)),
    files: checked,
  };
}

function shownFile({ root, rel, hash, cut, partial, ...file }: RecordedFile, folder: string): TurnFile {
  const full = root ? join(root, rel) : resolve(folder, file.path);
  return { ...file, cut: cut === true, partial: partial === true, canExpand: hash !== "", full };
}
