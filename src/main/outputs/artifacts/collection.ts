/** A chat's artifacts. At every request the chat and the disk are read afresh, and other chats when they changed. */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../../common/contract/records/chat.ts";
import { ARTIFACT_GROUPS, type ArtifactItem } from "../../../common/contract/records/outputs.ts";
import { mayLookUp } from "../../base/files/network-paths.ts";
import { CHAT_GONE, type Chats, sanitizeId } from "../../chats/index.ts";
import { isInside, stateFolder } from "../../projects/index.ts";
import type { Surroundings } from "../changes/collect.ts";
import { homePath } from "../changes/repositories.ts";
import { changedDocuments, ownDocuments, proofOf, STATE_DIRS } from "./changed-documents.ts";
import { chatSources, inWindows, type NamedFile, type TurnWindow, turnWindows } from "./chat-sources.ts";
import { isCreatedOnly, kindOf } from "./kinds.ts";
import type { OtherChat, OtherChats } from "./other-chats.ts";

const MAX_ITEMS = 300;
const MAX_OTHER_CHATS = 20;
/** From so many files on, a folder that the chat made is listed as one thing. */
const FOLDER_COLLAPSE = 5;

interface Needs extends Surroundings {
  chats: Chats;
  readOthers: OtherChats;
}

type FileItem = Extract<ArtifactItem, { kind: "file" }>;

export async function chatArtifacts(
  needs: Needs,
  address: ChatAddress,
): Promise<Answer<{ items: ArtifactItem[]; complete: boolean; cwd: string }>> {
  const { chats, clock, home } = needs;
  const chat = await chatWithFolder(chats, address);
  if (!chat) return CHAT_GONE;
  const { cwd } = chat;
  const windows = turnWindows(chat.messages, clock.now());
  const { written, linked, inChat } = await chatSources(chat, home);

  const candidates = new Map<string, NamedFile>();
  // A file elsewhere that an answer only names, such as a download, was not made here.
  const linkedHere = linked.filter(({ path }) => isInside(path, address.repoPath) || isInside(path, cwd));
  for (const file of [...written, ...linkedHere]) {
    const first = candidates.get(file.path) ?? file;
    candidates.set(file.path, { ...first, created: first.created || file.created });
  }
  const proofFolder = join(stateFolder(address.repoPath, "proof"), sanitizeId(chat.id));
  const walk = await changedDocuments(needs, [proofFolder, cwd], windows);
  const unnamed = walk.files.filter((path) => !candidates.has(path));
  for (const path of await ownDocuments(needs, unnamed, () => chatsMeanwhile(needs, address, windows)))
    candidates.set(path, { path, userId: "", created: false });

  const where = (path: string) =>
    isInside(dirname(path), cwd) ? relative(cwd, dirname(path)) : homePath(dirname(path), home);

  async function fileItem({ path, userId, created }: NamedFile): Promise<FileItem[]> {
    const kind = kindOf(path);
    const proof = proofOf(path);
    const isOthers = proof ? proof.chatId !== chat!.id : isBookkeeping(path, cwd);
    const facts = kind && !isOthers ? await stat(path).catch(() => null) : null;
    if (!kind || !facts?.isFile()) return [];
    if (!proof && isCreatedOnly(path) && !created && !inWindows(facts.birthtimeMs, windows)) return [];
    const own = { id: `file:${path}`, name: basename(path), where: where(path), path, userId };
    return [{ kind: "file", ...kind, ...own, size: facts.size, at: Math.round(facts.mtimeMs) }];
  }

  const folderItem = (path: string, name: string, count: number, at: number): ArtifactItem => ({
    ...({ kind: "folder", group: "folders", icon: "folder" } as const),
    id: `folder:${path}`,
    name,
    where: where(path),
    path,
    at: Math.round(at),
    type: count === 1 ? "1 file" : `${count} files`,
  });

  async function withFolderRow([folder, files]: [string, FileItem[]]): Promise<ArtifactItem[]> {
    if (proofOf(files[0]!.path))
      return [folderItem(folder, "Proof", files.length, Math.max(...files.map(({ at }) => at)))];
    const facts = files.length > 1 && folder !== cwd ? await stat(folder).catch(() => null) : null;
    if (!facts || !inWindows(facts.birthtimeMs, windows)) return files;
    const names = await readdir(folder).catch(() => null);
    const count = names?.filter((name) => !name.startsWith(".")).length ?? files.length;
    return [
      folderItem(folder, basename(folder), count, facts.mtimeMs),
      ...(files.length < FOLDER_COLLAPSE ? files : []),
    ];
  }

  const files = (await Promise.all([...candidates.values()].map(fileItem))).flat();
  const byFolder = Map.groupBy(files, ({ path }) => proofOf(path)?.folder ?? dirname(path));
  const onDisk = (await Promise.all([...byFolder].map(withFolderRow))).flat();
  const items = [...onDisk, ...inChat].sort(inScreenOrder).slice(0, MAX_ITEMS);
  return { ok: true, items, complete: walk.complete, cwd };
}

function inScreenOrder(one: ArtifactItem, other: ArtifactItem): number {
  const place = ({ group }: ArtifactItem) => Object.keys(ARTIFACT_GROUPS).indexOf(group);
  return place(one) - place(other) || other.at - one.at || one.name.localeCompare(other.name);
}

/** Chats, jobs and memory are the app's own files. */
function isBookkeeping(path: string, cwd: string): boolean {
  const [first = "", second] = relative(cwd, path).split(sep);
  return STATE_DIRS.includes(first) && second !== "proof";
}

async function chatsMeanwhile(
  { chats, readOthers }: Needs,
  { repoPath, chatId }: ChatAddress,
  windows: TurnWindow[],
): Promise<OtherChat[]> {
  const [from, to] = [windows[0]!.from, windows.at(-1)!.to];
  const rows = (await chats.listChats(repoPath))
    .filter(({ id, createdAt, updatedAt }) => id !== chatId && updatedAt >= from && createdAt <= to)
    .slice(0, MAX_OTHER_CHATS);
  return readOthers(repoPath, rows);
}

/** A chat without a folder of its own works in its project's. */
async function chatWithFolder(chats: Needs["chats"], address: ChatAddress): Promise<ChatRecord | null> {
  const chat = await chats.loadChat(address);
  return chat && { ...chat, cwd: (mayLookUp(chat.cwd) && chat.cwd) || address.repoPath };
}
