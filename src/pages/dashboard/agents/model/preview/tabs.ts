/** A tab of the preview column, and what a feature offers in order to draw a kind of them. */
import type { Answer } from "../../../../../common/contract/answers.ts";
import type { PreviewFileKind } from "../../../../../common/contract/records/preview.ts";
import type { AgentOwner } from "../../../../../common/rules/preview/agent-strip.ts";
import type { IconName } from "../../../../design/icons.ts";

export interface PreviewTab {
  /** Unique across all places: the main process knows a tab's page by it. */
  id: string;
  /** Its row in `shell/tab-kinds.ts`. */
  type: string;
  label: string;
  title?: string;
  /** Its own icon, in place of its kind's. */
  icon?: IconName;
  /** Shows in the strip of every place. */
  global?: boolean;
  pinned?: boolean;
  /** Shown in place of the content. */
  error?: string;
  /** An editor sets these. A tab with changes asks before it closes, and one that is being saved stays. */
  hasChanges?: boolean;
  saving?: boolean;
  onClose?(): void;
  /** It joined its strip behind what was shown, and the user has not looked at it. */
  unseen?: boolean;

  path?: string;
  /** How the file has changed, in the word of the feature that opened it, such as "added" or "deleted". */
  status?: string;
  missing?: boolean;
  /** The version of the file that was read. */
  version?: string;
  /** The view of the file that is shown, where it has several. */
  view?: string;
  editor?: TabEditor | null;
  /** The PDF that was made from the tab's file, and is shown instead of it. */
  pdfPath?: string;
  /** Its file has not been looked at yet. */
  isOpening?: boolean;
  /** The file is looked at when the tab is next shown. */
  pendingOpen?: OpenSettings;

  /** The main process holds a page for it. */
  hasPage?: boolean;
  /** The tab takes the focus when it is next drawn: its web page, if it has one. */
  wantsKeys?: boolean;
  url?: string;
  /** The folder whose dev server has the page. */
  serverFolder?: string;
  loading?: boolean;
  canGoBack?: boolean;
  canGoForward?: boolean;
  /** The page has changed on disk, but is not loaded again, since the user has filled something in. */
  isOld?: boolean;
  /** The cookie store. It never changes once the tab has one, so that its sign-ins stay. */
  partition?: string;
  /** The next showing loads `url`. */
  navigate?: boolean;
  /** The next showing loads the page again. */
  retry?: boolean;
  /** Its page is in a window of its own. */
  detached?: boolean;
  /** The key of the dev server whose page it waits for. */
  pendingServer?: string;
  agent?: AgentOwner & { chat: string };

  render?(): Node;
  hideToolbar?: boolean;
}

export interface OpenSettings {
  label?: string;
  status?: string;
  line?: number;
  preferDiff?: boolean;
  /** The view to show, if the file has it. */
  view?: string;
  editor?: TabEditor | null;
  /** An edit of the file that an earlier page left behind, to go on with. */
  unsaved?: UnsavedEdit;
}

/** The text as it would be saved, and the version of the file that it was made from. */
export interface UnsavedEdit {
  text: string;
  size: number;
  mtimeMs: number;
  /** The text is too long for the page's store, so the main process keeps it. */
  isLong?: boolean;
}

/** For a Markdown page that is made from another text. Its edit button edits that text, and not the file. */
export interface TabEditor {
  /** The button's name. It is read whenever the page has changed. */
  label: string;
  title: string;
  hint: string;
  placeholder: string;
  /**
   * Returns the text as it is saved, what the user had typed but not saved when the page or the app ended,
   * and a function that saves a change.
   */
  load(): Promise<Answer<{ text: string; typed: string | null; save(text: string): Promise<Answer> }>>;
  /** Called with what is typed, so that it outlasts the page, and with null once it is saved or discarded. */
  keep(typed: string | null): void;
}

export interface TabKindRow {
  icon: IconName;
  /** The files that open as this kind. One that no row names opens as the kind "file". */
  files?: PreviewFileKind[];
  /** Runs once, for the first tab of the kind. */
  load(): Promise<TabKind>;
}

export interface TabKind {
  /** The tab's file was opened, for the first time or again. */
  open?(tab: PreviewTab, settings: OpenSettings): void;
  /** The tab's file was written, or a turn has ended for a tab without one. What the user edits in it stays. */
  refresh?(tab: PreviewTab): void;
  /** Runs at every drawing of the tab in front. Code that changes a tab must call `redrawPreview`. */
  view(tab: PreviewTab): TabView;
}

/**
 * What a tab shows. A node that was there before stays in the page, with its scroll position and its caret.
 */
export interface TabView {
  /** "page" is the web page or the PDF that the main process holds for the tab. */
  body: Node | TabStatus | "page";
  /** Stands in place of the path with its buttons. */
  toolbar?: Node;
  /** Beside the path. */
  tools?: Node;
  /** The line under the body. */
  meta?: string;
  /** Called when the tab comes in front: because the user chose it, or together with its place. */
  entered?(byUser: boolean): void;
}

export interface TabStatus {
  kind: "loading" | "error";
  title: string;
  text: string;
  action?: { label: string; run(): void };
}
