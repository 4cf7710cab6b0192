import type { Refusal } from "../answers.ts";
import type { ZoomStep } from "./web-view.ts";

/** A tab whose page lives in the main process. Its id is unique across all places. */
export type NativeTab = {
  id: string;
  reload?: boolean;
  /** Load `url` even though the tab already has a page. */
  navigate?: boolean;
} & (
  | {
      kind: "browser";
      url?: string;
      partition?: string;
      /** The folder in which the chat works that the tab was opened beside. */
      folder?: string;
    }
  | { kind: "pdf"; path: string }
);

export type PageCommand =
  | { action: "back" | "forward" | "reload" | "stop" }
  | { action: "zoom"; step: ZoomStep }
  | { action: "navigate"; url: string };

/** What changed about a native page. A page that died brings little more than `error`. */
export interface NativePageState {
  id: string;
  /** Empty while a load starts: the tab goes on showing the address it had. */
  url?: string;
  title?: string;
  /** The folder whose dev server has the page; empty when none of the app's has it. */
  serverFolder?: string;
  loading?: boolean;
  canGoBack?: boolean;
  canGoForward?: boolean;
  /** The page's files have changed, and it was not loaded again because the user has filled something in. */
  isOld?: boolean;
  error?: string;
}

/**
 * A tab has moved into a window of its own, or has come back with what it takes to open it again. `place` is
 * only set for a dashboard that follows a crashed or closed one: the key of the place that the tab belonged
 * to.
 */
export type TabWindowChange =
  | { id: string; open: true }
  | { id: string; open: false; url: string; title: string; partition: string; place?: string };

/** Who asked for something to be opened. Absent when no chat did. */
export interface Opener {
  chat?: string;
  /** The key of the chat's place; empty when its folder is in no project. */
  place?: string;
}

/** A tab that an agent's browser tool opened. */
export interface AgentTab {
  id: string;
  url: string;
  agent: string;
  chatTitle: string;
  chat: string;
  place: string;
  partition: string;
}

/** Who drives an agent's tab, as the strip above its page tells it. */
export interface AgentTabOwner {
  agent: string;
  chatTitle: string;
  chat: string;
  busy: boolean;
  takenOver: boolean;
}

export interface AgentTabState extends AgentTabOwner {
  id: string;
}

export type PreviewFileKind =
  | "html"
  | "markdown"
  | "csv"
  | "spreadsheet"
  | "document"
  | "pdf"
  | "slides"
  | "image"
  | "code"
  | "text"
  | "unsupported";

/** Tells one version of a file from another. An edit is saved only over the version that it was made on. */
export interface FileStamp {
  size: number;
  mtimeMs: number;
}

export interface PreviewFile {
  path: string;
  name: string;
  kind: PreviewFileKind;
  /** Deleted, but git still knows it: there is a `diff` and nothing else. */
  missing: boolean;
  size: number;
  mtimeMs?: number;
  fileUrl?: string;
  /** Against the last commit; empty without changes. */
  diff: string;
  /** Absent for files that are shown by their address. */
  content?: string;
  /** The text was not UTF-8, so saving it back would replace every foreign letter. */
  notUtf8?: true;
  /** Pictures only: where a page of the app loads it. */
  address?: string;
  /** Word documents only. */
  bytes?: Uint8Array;
  /** Workbooks only. */
  sheets?: WorkbookSheet[];
  /** Slide decks only: the app that will draw them; empty when there is none. */
  slidesConverter?: SlidesConverter | "";
}

export interface WorkbookSheet {
  name: string;
  hidden: boolean;
  rows: string[][];
  /** Each cell's place in `styles`, by row and then by column. */
  cellStyles: Record<number, Record<number, number>>;
  styles: CellStyle[];
  /** The sheet's true width; the rows may be cut. */
  columns: number;
  truncated: boolean;
  merges: CellRange[];
}

/** Counted from 0, both ends included. */
export interface CellRange {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

/** Colours as "#" and six digits. */
export interface CellStyle {
  background: string | null;
  color: string | null;
}

export type PreviewFileAnswer = (
  | ({ ok: true } & PreviewFile)
  | { ok: false; code?: "missing" | "not_file" | "too_large" | "unreadable"; error: string }
) & {
  /** Changes when the file is written, and with each new commit, which may change its diff. */
  version?: string;
};

export interface PreviewEdit {
  path: string;
  text: string;
  base: FileStamp;
  /** Save although the file changed on disk meanwhile. */
  force?: boolean;
}

export type PreviewSaveAnswer =
  ({ ok: true } & FileStamp) | { ok: false; code?: "missing" | "changed"; error: string };

export type SlidesConverter = "libreoffice" | "keynote";

export type SlidesPdfAnswer =
  /** `converter` is empty when the PDF was still there from the last time. */
  | { ok: true; pdfPath: string; converter: SlidesConverter | ""; cached: boolean }
  | {
      ok: false;
      code: "missing" | "not_file" | "not_a_deck" | "no_converter" | "timeout" | "not_allowed" | "failed";
      error: string;
      /** What the converter printed. */
      detail?: string;
      converter?: SlidesConverter;
    };

/** A server that a folder knows how to run. */
export interface DevServer {
  id: string;
  name: string;
  source: DevServerList["source"];
  /** Null until it is known. */
  port: number | null;
  status: "idle" | "starting" | "running";
  url: string;
  /** Somebody else has started it, such as an agent, so it can't be stopped here. */
  isForeign: boolean;
}

export interface DevServerList {
  servers: DevServer[];
  /** Where the list of servers was found: in the launch file, in the package's scripts, or nowhere. */
  source: "launch" | "package" | "";
}

export type DevServerStart = { ok: true; server: DevServerState } | Refusal;

/** A server that was started. */
export interface DevServerState {
  /** The folder it was started for. */
  cwd: string;
  id: string;
  name: string;
  status: "starting" | "running" | "error" | "stopped";
  port: number | null;
  url: string;
  /** A running server has an error too while it is overdue, until it answers. */
  error: string;
  /** The end of its output, with an error. */
  log: string;
}
