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

/** The way out of a company's network. */
export interface WebProxy {
  /** Its address without the name and the password. */
  server: string;
  /** What is reached without it. */
  exceptions: string[];
  username: string;
  password: string;
}

/** A store keeps cookies and all else that sites save, over restarts and apart from every other store. */
export interface WebViews {
  /** Keys that go to the app's page around a web view, though the user types into that. */
  setKeysOfApp(keys: readonly KeyPattern[]): void;
  /** Starts what the store's first page needs, ahead of it. It ends by itself if none comes. */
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
   * These also bring back a page that hangs or has died. Resolves with the browser's word for why it can't load. `begun`
   * is called once the browser, which may have to start first, goes for the address.
   */
  load(url: string, begun?: () => void): Promise<string>;
  /** Sends a form again without a question, so whoever isn't told to by the user looks at `isFormsAnswer` first. */
  reload(): void;
  /**
   * Shows a PDF's newer version, which may have another address, where the last one is read. That stays in sight until
   * the new one is drawn.
   */
  renew(url: string): void;
  /**
   * Loads a page of this computer again if the files that it was made from have changed. One that its server keeps up to
   * date stays, and so does one that somebody has begun to fill in: the first time, the answer is true then.
   */
  followFiles(): Promise<boolean>;
  /** Whether somebody has filled something in that would go with the page. */
  hasEdits(): Promise<boolean>;
  go(step: -1 | 1): void;
  stop(): void;
  close(): void;

  /**
   * Without a viewer the page counts as hidden, and draws nothing. One that follows another at once is taken for the
   * same at a new size; one that follows none is told the last picture, and a question that is still open.
   */
  watch(viewer: Viewer | null): void;
  /** As a browser does. The page is laid out anew for it. */
  zoom(step: ZoomStep): void;
  input(input: ViewInput): void;
  /** The selected text if it has changed since the last call and is in no text field; else empty. */
  takeSelection(): Promise<string>;
  /** A session beside the host's own, with the page that the commands before it have made. */
  openDevTools(): Promise<WebViewDevTools>;
}

export interface WebViewState {
  /** Empty before the first page; after a failed load, the address that failed. */
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** The page is what a server said to a form, or failed to say. To load it again is to send the form again. */
  isFormsAnswer: boolean;
}

export interface ViewFrame {
  /** An image file. */
  picture: Uint8Array;
  /** The width at which the page was laid out for it. */
  width: number;
  /** The viewer answers with `drawn` once it is on the screen. */
  isAwaited?: true;
}

export interface Viewer {
  size: Size;
  /** Where in which of the app's pages it is, by that page's id. Without it, the viewer only gets pictures. */
  place?: ViewPlace & { page: number };
  /** The page looks different now. */
  draw(frame: ViewFrame): void;
  receive(output: ViewOutput): void;
}

export interface WebViewOwner {
  /** Asked before the page goes anywhere by itself or is redirected. Its frames are not asked about. */
  mayNavigate(url: string, currentUrl: string): boolean;
  /** No window is made unless `accept` is called at once. It is null for what belongs in a new tab. */
  windowRequested(request: WindowRequest, accept: ((owner: WebViewOwner) => WebView) | null): void;
  /**
   * The user follows an address that is no page's, such as a mail address. Nothing is opened for it here. `isEmpty`: it is
   * all that a new page has led to.
   */
  programRequested(url: string, isEmpty: boolean): void;
  /** Returns none when the user changed their mind. */
  chooseFiles(options: { kind: "file" | "folder"; multiple: boolean }): Promise<string[]>;

  loadStarted(): void;
  /** The address, the title or the history has changed, or loading has ended. */
  changed(): void;
  /** Not for a load that was stopped or replaced. The description may be empty. */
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
  /** It would show what a server says to a form, which has not been sent. The address alone doesn't bring that. */
  isForms?: boolean;
}

export interface PageLayout extends Size {
  /** As a phone lays pages out. */
  mobile: boolean;
}

export interface WebViewDevTools {
  /** `session` names the session of a frame of another site; without it the page itself is meant. */
  send(method: string, parameters?: object, session?: string): Promise<unknown>;
  on(method: string, listener: (parameters: unknown) => void, session?: string): () => void;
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
