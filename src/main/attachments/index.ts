/** The files that go with a message: picking, saving and capturing them, and handing pictures to the model. */
import { existsSync } from "node:fs";
import { copyFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer, Cancelable } from "../../common/contract/answers.ts";
import type { FileDialog } from "../../common/contract/attachments.ts";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import {
  FILES_FOLDER,
  isImageFile,
  isSavedPaste,
  PASTES_FOLDER,
} from "../../common/rules/composer/attachment-kinds.ts";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import type { Domain } from "../base/domain.ts";
import { mayLookUp } from "../base/files/network-paths.ts";
import type { Host } from "../base/host.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import { type Program, runProgram } from "../base/programs/run-program.ts";
import { type Chats, createKeptFiles } from "../chats/index.ts";
import { type AgentShell, isReadOnly } from "../clis/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import { createDropFolder, plainName } from "./drop-folder.ts";
import { imageBlocks } from "./image-blocks.ts";
import { captureProgram } from "./screenshot.ts";

const MAX_BYTES = 25 * 1024 * 1024;
const CAPTURE_TIMEOUT_MS = 5 * 60_000;
const PASTE_NAME = "Pasted text.txt";
const NOTHING_DROPPED = { ok: false, error: "Nothing was dropped." } as const;
const CANCELED = { ok: false, canceled: true } as const;

export interface Attachments extends Domain {
  readonly participant: TurnParticipant;
  /** The path for a new file that an agent is to be shown. The file is removed after a day. */
  newDrop(name: string): Promise<string>;
}

export function createAttachments(
  host: Host,
  { shell, chats }: { shell: Pick<AgentShell, "resolveExecutable">; chats: Pick<Chats, "readChat"> },
): Attachments {
  const { desktop, mainWindow, env } = host;
  const drops = createDropFolder(join(host.dataDir, "agent-drops"), host.clock);
  const kept = createKeptFiles(host.dataDir, host.clock);
  const pastes = join(host.dataDir, PASTES_FOLDER);
  const quitting = new AbortController();

  async function pickFile({ title, properties = [], filters }: FileDialog = {}) {
    const takesFolders = properties.includes("openDirectory");
    const paths = await desktop.dialog.open(mainWindow.window(), {
      title: title || "Attach a file",
      kind: takesFolders ? (properties.includes("openFile") ? "file-or-folder" : "folder") : "file",
      multiple: properties.includes("multiSelections"),
      filters,
    });
    return paths[0] ? ({ ok: true, path: paths[0], paths } as const) : CANCELED;
  }

  async function saveBytes(name: string, bytes: unknown): Promise<Answer<{ path: string }>> {
    if (!(bytes instanceof Uint8Array) || bytes.length === 0) return NOTHING_DROPPED;
    if (bytes.length > MAX_BYTES)
      return { ok: false, error: "That file is over 25 MB, so it was not added." };
    const path = await kept.newPath(FILES_FOLDER, plainName(name));
    await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
    return { ok: true, path };
  }

  async function savePaste(text: unknown): Promise<Answer<{ path: string; name: string }>> {
    if (typeof text !== "string" || !text) return { ok: false, error: "There is no pasted text to save." };
    if (Buffer.byteLength(text) > MAX_BYTES)
      return { ok: false, error: "That text is over 25 MB. It is still available in the composer." };
    const path = await kept.newPath(PASTES_FOLDER, PASTE_NAME);
    await writeFile(path, text, { mode: 0o600 });
    return { ok: true, path, name: PASTE_NAME };
  }

  async function captureScreenshot(): Promise<Cancelable<{ path: string }>> {
    const path = await kept.newPath(FILES_FOLDER, "screenshot.png");
    const wasVisible = mainWindow.window()?.isVisible();
    const program = captureProgram(host.os, env, shell.resolveExecutable);
    const isTaken = await (program ? captureWith(program, path) : copyPicked(path));
    if (wasVisible)
      void mainWindow.openDashboard(undefined, { userAsked: true, reason: "screenshot-restore" });
    return isTaken && existsSync(path) ? { ok: true, path } : CANCELED;
  }

  async function captureWith(program: Program, path: string): Promise<boolean> {
    const { ok } = await runProgram(
      { ...program, args: [...program.args, path], env },
      { timeoutMs: CAPTURE_TIMEOUT_MS, signal: quitting.signal },
    );
    return ok;
  }

  async function copyPicked(path: string): Promise<boolean> {
    const picked = await desktop.screen.pickPicture().catch(() => {
      throw new Error("Screenshots are not available on this computer yet.");
    });
    if (picked) await copyFile(picked, path);
    return picked !== null;
  }

  /**
   * Lets the page load one picture, and nothing else that a chat's file may name. One that was saved anew has another
   * address, since the page keeps what it has loaded.
   */
  async function pictureAddress(path: string): Promise<Answer<{ url: string }>> {
    const found = isImageFile(path) && mayLookUp(path) ? await stat(path) : null;
    if (!found?.isFile()) return { ok: false, error: "That is not a picture." };
    return { ok: true, url: `${desktop.files.allow(path)}?${found.mtimeMs}` };
  }

  function operations(registry: PageRegistry): void {
    const { members } = zpAgent;
    registry.handle(members.pickFile, (_, options) => pickFile(options).catch(refusalOf));
    registry.handle(members.saveDroppedFile, (_, { name, bytes }) =>
      saveBytes(textOf(name), bytes).catch(refusalOf),
    );
    registry.handle(members.savePastedText, (_, text) => savePaste(text).catch(refusalOf));
    registry.handle(members.keepUnsentFiles, (_, names) => {
      kept.sweep(listOf(names).map(textOf));
      return { ok: true };
    });
    registry.handle(members.captureScreenshot, () => captureScreenshot().catch(refusalOf));
    registry.handle(members.pictureAddress, (_, { path }) => pictureAddress(textOf(path)).catch(refusalOf));
    registry.handle(members.stageDroppedPath, (_, { path }) =>
      path ? drops.stage(path).then((staged) => ({ ok: true, path: staged }), refusalOf) : NOTHING_DROPPED,
    );
  }

  async function imagesFor(cli: string, attachments: Attachment[]) {
    const takesImages = cli === "claude" || cli === "cursor";
    return takesImages && attachments.length > 0 ? imageBlocks(attachments, desktop.pictures) : undefined;
  }

  return {
    operations,
    newDrop: drops.newPath,
    participant: {
      name: "attachments",
      begin(turn) {
        const { address, cli, message } = turn;
        // A saved message keeps its files, also when its turn is stopped before `beforeSend`.
        const keep = () => void (turn.userRowId && kept.sent(address.chatId, message.attachments));
        turn.onDispose(keep);
        return {
          async beforeSend() {
            keep();
            const images = await imagesFor(cli, message.attachments);
            return images && { images };
          },
        };
      },
      chatDeleted: ({ chatId }, chat) => kept.deleted(chatId, chat),
      chatCut({ chatId }, { chat, dropped, isKept }) {
        if (!isKept) kept.cut(chatId, dropped, chat);
      },
      imagesToJoin(cli, { attachments }, { chatId }) {
        kept.sent(chatId, attachments);
        return imagesFor(cli, attachments);
      },
      launch({ address, chat, settings, text }) {
        // In Planner, OpenCode reads only in folders that it is given. So those of attached files are added.
        if (cliOf(settings.choiceId) !== "opencode" || !isReadOnly(settings.mode)) return undefined;
        const { messages = [] } = chats.readChat(address) ?? {};
        const given = messages.flatMap((row) => (row.role === "user" && row.attachments) || []);
        const hasPastes = text.includes(pastes) || given.some(({ path }) => isSavedPaste(path));
        const folders = given.map(({ path, plainPath }) => dirname(plainPath ?? path));
        const further = folders.filter((folder) => !holdsPath(chat.cwd || address.repoPath, folder));
        return { extraDirs: [...(hasPastes && existsSync(pastes) ? [pastes] : []), ...further] };
      },
    },
    quitSteps: { release: { screenshot: () => quitting.abort() } },
  };
}
