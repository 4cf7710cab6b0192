/** What chats leave behind: changed files, artifacts, and the entries of the notification bell. */

import type { RecordedFile, TurnChangesSource } from "./turn-changes.ts";

/** What is new or changed in a folder and its repositories against their last commits. */
export interface FolderChanges {
  files: { status: "added" | "modified"; path: string; fullPath: string }[];
  addedCount: number;
  modifiedCount: number;
  /** Always 0: a deleted file can't be opened. */
  deletedCount: number;
  /** As in "3 files changed (1 new, 2 updated)". */
  title: string;
}

/** A turn that changed files. */
export interface ChangedTurn {
  /** The id of the turn's closing message. */
  metaId: string;
  /** Turn 3 answers the user's third question. */
  number: number;
  /** The first line of that question. */
  prompt: string;
  added: number;
  removed: number;
  /** Files. */
  count: number;
}

export interface TurnChanges {
  source: TurnChangesSource;
  /** Why git refuses to work in the folder, for the user. */
  refusal?: string;
  files: TurnFile[];
}

export interface TurnFile
  extends Pick<RecordedFile, "path" | "status" | "binary" | "added" | "removed" | "lines" | "diff"> {
  cut: boolean;
  partial: boolean;
  /** The unchanged lines around a change can be asked for. */
  canExpand: boolean;
  /** The absolute path. */
  full: string;
}

/** The groups of artifacts with their labels, in the order in which they are shown. */
export const ARTIFACT_GROUPS = {
  answers: "Saved answers",
  documents: "Documents",
  slides: "Slides",
  sheets: "Sheets and tables",
  images: "Charts and images",
  folders: "Folders",
};

export type ArtifactGroup = keyof typeof ARTIFACT_GROUPS;

export type ArtifactIcon =
  | "answer"
  | "pdf"
  | "file"
  | "markdown"
  | "browser"
  | "slides"
  | "spreadsheet"
  | "csv"
  | "image"
  | "folder"
  | "chart"
  | "table";

interface Artifact {
  /** Stays the same while the chat and the file do. */
  id: string;
  group: ArtifactGroup;
  icon: ArtifactIcon;
  name: string;
  /** What it is, in words: "PDF", "3 files", "Table in an answer, 12 rows". */
  type: string;
  at: number;
}

/** Something a chat made for a user to read. */
export type ArtifactItem = Artifact &
  (
    | {
        kind: "file";
        path: string;
        where: string;
        size: number;
        /** The user message that led to it; empty when it was only found on disk. */
        userId: string;
      }
    | { kind: "folder"; path: string; where: string }
    /** `source` is the chart's JSON or the table's Markdown. */
    | { kind: "chart" | "table"; source: string; messageId: string; userId: string }
    | { kind: "answer"; source: string; messageId: string; userId: string; savedAt: number }
  );

export interface ArtifactFolder {
  path: string;
  name: string;
  where: string;
  items: (Pick<Artifact, "id" | "icon" | "name" | "type" | "at"> & {
    kind: "folder" | "file";
    path: string;
    size: number;
  })[];
}

export interface NotificationItem {
  id: string;
  /** What a click opens: a chat, or the schedule of a run that has no chat. The other id is empty. */
  chatId: string;
  scheduleId: string;
  title: string;
  state: "error" | "unread" | "waiting";
  agent: string;
  place: string;
  at: number;
  seen: boolean;
}

/** The bell's list, newest first. */
export interface NotificationList {
  items: NotificationItem[];
  unseen: number;
}
