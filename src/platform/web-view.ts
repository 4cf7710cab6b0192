/**
 * Pages of other sites. They run apart from the app's own pages and have no bridge, no permission and no downloads.
 *
 * A page comes onto the screen in one of two ways, and nobody outside this layer knows in which. Where the desktop allows
 * it, the browser's own window lies at the viewer's place, and the user scrolls and types in that. Elsewhere the viewer is
 * given pictures, and sends back what the user does.
 */
import type { Size } from "../common/contract/records/geometry.ts";
import type { ViewInput, ViewOutput, ViewPlace, ZoomStep } from "../common/contract/records/web-view.ts";
import type { KeyPattern } from "./keys.ts";

/** The proxy through which a company's network reaches the internet. */
export interface WebProxy {
  /** Its address without the name and the password. */
  server: string;
  /** The addresses that are reached without the proxy. */
  exceptions: string[];
  username: string;
  password: string;
}

/** A store keeps cookies and all else that sites save, over restarts and apart from every other store. */
export interface WebViews {
  /** Keys that go to the app's page around a web view, though the user types into that. */
  setKeysOfApp(keys: readonly KeyPattern[]): void;
  /** Starts the store's browser before its first page is opened. It ends by itself if none is. */
  prepare(store: string): void;
  /** `store` must be fit for a folder's name. */
  open(store: string, owner: WebViewOwner): WebView;
  copyCookies(from: string, to: string): Promise<void>;
  /** Closes the store's pages, and deletes all that it holds. */
  clear(store: string): Promise<void>;
}

export interface WebView {
  state(): WebViewState;
  /**
   * Loads an address. Like `reload` and `go`, this also brings back a page that hangs or has died. Resolves
   * with the browser's reason if the page can't load. `begun` is called when the browser, which may have to
   * start first, begins to load.
   */
  load(url: string, begun?: () => void): Promise<string>;
  /**
   * Loads the page again. This sends a form again without a question, so look at `isFormsAnswer` first unless
   * the user has asked for it.
   */
  reload(): void;
  /**
   * Shows a newer version of a PDF, which may have another address, at the place where the old one is read.
   * The old one stays in sight until the new one is drawn.
   */
  renew(url: string): void;
  /**
   * Loads a page of this computer again if the files that it was made from have changed. A page that its
   * server keeps up to date stays. So does a page in which somebody has filled something in: the answer is
   * then true, but only the first time.
   */
  followFiles(): Promise<boolean>;
  /** Whether somebody has filled something in that would go with the page. */
  hasEdits(): Promise<boolean>;
  go(step: -1 | 1): void;
  stop(): void;
  close(): void;

  /**
   * Without a viewer, the page counts as hidden and draws nothing. A viewer that directly replaces another is
   * taken for the same one at a new size. Any other is given the last picture, and a question that is still
   * open.
   */
  watch(viewer: Viewer | null): void;
  /** Zooms as a browser does: the page is laid out anew. */
  zoom(step: ZoomStep): void;
  input(input: ViewInput): void;
  /** The selected text if it has changed since the last call and is in no text field; else empty. */
  takeSelection(): Promise<string>;
  /** Opens a session beside the host's own, with the page as the commands so far have left it. */
  openDevTools(): Promise<WebViewDevTools>;
}

export interface WebViewState {
  /** Empty before the first page; after a failed load, the address that failed. */
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** The page is a server's answer to a form, or the error in its place. A reload sends the form again. */
  isFormsAnswer: boolean;
}

export interface ViewFrame {
  /** An image file. */
  picture: Uint8Array;
  /** The width at which the page was laid out for the picture. */
  width: number;
  /** The viewer answers with `drawn` once it is on the screen. */
  isAwaited?: true;
}

export interface Viewer {
  size: Size;
  /** The viewer's place, and the app's page that it is in. Without it, the viewer only gets pictures. */
  place?: ViewPlace & { page: number };
  /** The page looks different now. */
  draw(frame: ViewFrame): void;
  receive(output: ViewOutput): void;
}

export interface WebViewOwner {
  /** Asked before the page goes anywhere by itself or is redirected. Its frames are not asked about. */
  mayNavigate(url: string, currentUrl: string): boolean;
  /**
   * The page asks for a window. None is made unless `accept` is called at once. `accept` is null for what
   * belongs in a new tab.
   */
  windowRequested(request: WindowRequest, accept: ((owner: WebViewOwner) => WebView) | null): void;
  /**
   * The user follows an address that is no page's, such as a mail address. The host opens nothing for it.
   * `isEmpty`: a new page was opened for it, which has nothing else to show.
   */
  programRequested(url: string, isEmpty: boolean): void;
  /** Returns none when the user changed their mind. */
  chooseFiles(options: { kind: "file" | "folder"; multiple: boolean }): Promise<string[]>;

  loadStarted(): void;
  /** The address, the title or the history has changed, or loading has ended. */
  changed(): void;
  /** A load has failed, and was neither stopped nor replaced. The description may be empty. */
  loadFailed(description: string): void;
  gone(reason: string): void;
  /** The page closed itself, or its store was cleared. */
  closed(): void;
  downloadRefused(): void;
  /** The user copied something in the page, and it is on the system's clipboard. */
  copied(): void;
  /** The user has done this in the page itself, and not by way of a viewer. */
  used(input: ViewInput): void;
}

export interface WindowRequest {
  url: string;
  /** Null when the page asked for none. */
  size: Size | null;
  /** The window was to show the answer to a form, which has not been sent and isn't in the address. */
  isForms?: boolean;
}

export interface PageLayout extends Size {
  /** As a phone lays pages out. */
  mobile: boolean;
}

export interface FrameFollower {
  came(frame: string, session: string): void;
  gone(session: string): void;
}

export interface WebViewDevTools {
  /** `session` names the session of a frame of another site; without it the page itself is meant. */
  send(method: string, parameters?: object, session?: string): Promise<unknown>;
  on(method: string, listener: (parameters: unknown) => void, session?: string): () => void;
  /** Opens a session with each frame of another site, but not with those in it. Resolves once all present ones have theirs. */
  followFrames(follower: FrameFollower): Promise<void>;
  /** False once the page has gone, and the session with it. */
  isOpen(): boolean;
  /** While on, as it is at first, the page draws and takes input unwatched. */
  keepDrawing(on: boolean): void;
  /** Lays the page out at a size of its own, shrunk to fit the view; with null, at the view's size again. */
  layOut(layout: PageLayout | null): Promise<void>;
  /** The size of the page in the view to that in its own pixels: 1 unless it is shrunk or zoomed. */
  scale(): number;
  /** What the page shows, in its own pixels, as a JPEG in base 64. */
  capture(): Promise<string>;
  close(): void;
}
