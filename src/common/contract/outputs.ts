import type { Answer } from "./answers.ts";
import { request } from "./operations.ts";
import type { ChatAddress } from "./records/chat.ts";
import type {
  ArtifactFolder,
  ArtifactItem,
  ChangedTurn,
  FolderChanges,
  TurnChanges,
} from "./records/outputs.ts";

/** What turns changed, and what chats made. */
export const outputOperations = {
  /** The changed files of a terminal session, by its id, or of a chat's folder. */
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
  /** The address of a picture of the file, as large as it may be, or "" when there is none. */
  artifactThumbnail: request<[payload: { path: string }], string>(),
  artifactsFolder: request<[payload: { path: string }], Answer<{ folder: ArtifactFolder }>>(),
};
