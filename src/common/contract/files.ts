import type { Answer, Cancelable, Refusal } from "./answers.ts";
import { given, notice, packedNotice, push, request } from "./operations.ts";
import type { ChatAddress, SavedAnswer } from "./records/chat.ts";
import type { Rect } from "./records/geometry.ts";
import type {
  ArtifactFolder,
  ArtifactItem,
  ChangedTurn,
  FolderChanges,
  NotificationList,
  TurnChanges,
} from "./records/outputs.ts";

/** Files for and from chats, the notification bell, links, the window's look and the app's memory use. */
export const agentFiles = {
  /** The local path of a file that was dropped, pasted or picked; "" for anything else. */
  filePath: given<(file: unknown) => string>(),
  saveDroppedFile: request<[payload: { name: string; bytes: Uint8Array }], Answer<{ path: string }>>(),
  savePastedText: request<[text: string], Answer<{ path: string; name: string }>>(),
  stageDroppedPath: request<[payload: { path: string }], Answer<{ path: string }>>(),
  pickFile: request<[options: FileDialog], Cancelable<{ path: string; paths: string[] }>>(),
  captureScreenshot: request<[], Cancelable<{ path: string }>>(),
  /** Where a page can load a picture that lies on disk. */
  pictureAddress: request<[payload: { path: string }], Answer<{ url: string }>>(),
  copyImage: request<[png: Uint8Array], Answer>(),
  /** `data` is the font file in base64. */
  diagramFonts: request<[], { family: string; weight: string; data: string }[]>(),
  setComposerFocus: packedNotice((focused: unknown) => Boolean(focused)),
  startDictation: request<[composer: Rect], { ok: boolean; error?: string }>(),

  /** Of a terminal session, by its id, or of a chat's folder. */
  fileSummary: request<[target: string | { id?: string; cwd: string }], Answer<FolderChanges>>(),
  /** Newest first. */
  turnChangesList: request<[payload: ChatAddress], Answer<{ turns: ChangedTurn[] }>>(),
  turnChangesRead: request<[payload: ChatAddress & { metaId: string }], Answer<TurnChanges>>(),
  /** Lines count from 1, both included. `moved`: the file is no longer what the turn left. */
  turnChangesLines: request<
    [payload: ChatAddress & { metaId: string; path: string; from: number; to: number }],
    { ok: true; from: number; lines: string[] } | { ok: false; moved: true }
  >(),
  /** `complete` is false when the folder was too large to search to its end. */
  chatArtifacts: request<
    [payload: ChatAddress],
    Answer<{ items: ArtifactItem[]; complete: boolean; cwd: string }>
  >(),
  /** A data URL, or "" when there is no picture. */
  artifactThumbnail: request<[payload: { path: string }], string>(),
  artifactsFolder: request<[payload: { path: string }], Answer<{ folder: ArtifactFolder }>>(),
  chatSavedAnswer: request<
    [payload: ChatAddress & SavedAnswerChange],
    Answer<{ savedAnswers: SavedAnswer[] }>
  >(),

  notifications: request<[], NotificationList>(),
  markNotificationsSeen: request<[], { ok: true }>(),
  clearNotifications: request<[], { ok: true }>(),
  onNotifications: push<NotificationList>(),
  /** Several in split view; empty for none. */
  setVisibleChat: notice<[id: string | string[]]>(),
  /** The user clicked a notification. */
  onFocusChat: push<{ chatId: string }>(),

  revealInFinder: request<[path: string], Answer>(),
  /** `revealed`: no app opens it, so it was shown in the file manager. */
  openPath: request<
    [path: string],
    { ok: true; revealed: boolean; error: null } | (Refusal & { revealed?: false })
  >(),
  openUrl: request<[url: string], Answer>(),
  /** `qr` is a data URL. */
  linkQr: request<[url: string], Answer<{ url: string; qr: string }>>(),
  setWindowVibrancy: request<[payload: WindowGlass], WindowGlass & { ok: boolean; vibrancy: boolean }>(),
  memoryUsage: request<[], MemoryUsage & { memoryPressure: "normal" | "warning" | "critical" }>(),
};

export interface FileDialog {
  title?: string;
  properties?: string[];
  filters?: { name: string; extensions: string[] }[];
}

export type SavedAnswerChange =
  | ({ action: "save" } & Pick<SavedAnswer, "id" | "text"> &
      Partial<Pick<SavedAnswer, "model" | "userId" | "at">>)
  | { action: "remove"; id: string }
  | { action: "rename"; id: string; title: string };

export interface WindowGlass {
  mode: "solid" | "clear" | "frosted";
  /** 0 to 100. */
  level: number;
}

export type MemoryUsage =
  | {
      ok: true;
      totalBytes: number;
      appBytes: number;
      /** What the agents the app started take. */
      agentBytes: number;
      measure: "footprint" | "resident";
      processCount: number;
    }
  | { ok: false };
