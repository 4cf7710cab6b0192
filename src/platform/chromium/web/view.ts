/** A web view outlives its page in the browser: one that has died or hangs is replaced at the next load. */
import type { ViewInput, ZoomStep } from "../../../common/contract/records/web-view.ts";
import type { Viewer, WebView, WebViewDevTools, WebViewOwner, WebViewState } from "../../web-view.ts";
import { NOWHERE } from "./navigation.ts";
import type { StoreBrowser, Target } from "./store-browser.ts";
import { type PageHost, WebPage } from "./web-page.ts";
import { zoomAfter } from "./zoom.ts";

/** The store that a view belongs to. */
export interface ViewHost extends PageHost {
  /** Answers the store's browser, and starts it when it doesn't run. */
  browser(): Promise<StoreBrowser>;
  join(view: ChromiumWebView): void;
  leave(view: ChromiumWebView): void;
}

export class ChromiumWebView implements WebView {
  readonly #host: ViewHost;
  readonly #owner: WebViewOwner;
  #page: WebPage | null = null;
  #viewer: Viewer | null = null;
  #focus: ViewInput = { type: "focus", on: false };
  #zoom = 1;
  /** Where a new page has to go. */
  #url = "";
  #renewals = 0;
  /** New pages that have ended while they loaded behind the one on show. */
  readonly #lostBehind = new WeakSet<WebPage>();
  #lastCommand: Promise<unknown> = Promise.resolve();
  #isClosed = false;

  constructor(host: ViewHost, owner: WebViewOwner) {
    this.#host = host;
    this.#owner = owner;
    host.join(this);
  }

  state(): WebViewState {
    const state = this.#page?.navigation.state;
    return state?.url ? { ...state } : { ...NOWHERE, url: this.#url, loading: state?.loading ?? false };
  }

  load(url: string, begun?: () => void): Promise<string> {
    const loaded = Promise.withResolvers<string>();
    this.#command((page) => {
      begun?.();
      loaded.resolve(page ? page.navigation.load(url) : "the page has gone");
    });
    if (!this.#page?.navigation.state.url) this.#url = url;
    return loaded.promise;
  }

  reload(): void {
    this.#command((page) => {
      if (page?.navigation.state.url) page.navigation.reload();
      else void page?.navigation.load(this.#url);
    });
  }

  renew(url: string): void {
    const own = ++this.#renewals;
    this.#command(async (page) => {
      // A newer version has come meanwhile.
      if (own < this.#renewals) return;
      if (page?.navigation.state.url) await this.#loadBehind(page, url).catch(() => {});
      else void page?.navigation.load(url);
    });
  }

  async followFiles(): Promise<boolean> {
    return (await this.#page?.followFiles()) ?? false;
  }

  async hasEdits(): Promise<boolean> {
    return (await this.#page?.hasEdits()) ?? false;
  }

  go(step: -1 | 1): void {
    this.#command((page) => {
      if (page?.navigation.state.url) return page.navigation.go(step).catch(() => {});
      return void page?.navigation.load(this.#url);
    });
  }

  stop(): void {
    this.#page?.navigation.stop();
  }

  watch(viewer: Viewer | null): void {
    this.#viewer = viewer;
    void this.#page?.watch(viewer);
  }

  zoom(step: ZoomStep): void {
    this.#zoom = zoomAfter(this.#zoom, step);
    this.#page?.setZoom(this.#zoom);
  }

  input(input: ViewInput): void {
    if (input.type === "focus") this.#focus = input;
    this.#page?.input(input);
  }

  async takeSelection(): Promise<string> {
    return this.#page?.takeSelection() ?? "";
  }

  async openDevTools(): Promise<WebViewDevTools> {
    await this.#lastCommand;
    if (!this.#page) throw new Error("The view has no page.");
    return this.#page.openDevTools();
  }

  close(): void {
    this.#isClosed = true;
    this.#dropPage();
    this.#host.leave(this);
  }

  /** Closes the view without its owner having asked. */
  end(): void {
    if (this.#isClosed) return;
    this.close();
    this.#owner.closed();
  }

  /** Runs a command on the page, or on null when none can be made. The next command waits for it. */
  #command(run: (page: WebPage | null) => Promise<void> | void): void {
    this.#lastCommand = this.#lastCommand
      .then(async () => {
        if (this.#page && !(await this.#page.responds())) this.#dropPage();
        if (!this.#page && !this.#isClosed) await this.#makePage();
      })
      .catch(() => this.#lose("launch-failed"))
      .then(() => run(this.#page));
  }

  async #makePage(): Promise<void> {
    this.#owner.loadStarted();
    const browser = await this.#host.browser();
    await this.#adopt(browser, await browser.newPage(this.#viewer?.size));
  }

  async #adopt(browser: StoreBrowser, target: Target): Promise<void> {
    if (this.#isClosed) return browser.closePage(target);
    const page = this.#createPage(browser, target);
    this.#page = page;
    await page.ready;
    page.setZoom(this.#zoom);
    void page.watch(this.#viewer);
    page.input(this.#focus);
  }

  /** Loads a new page behind the present one, and then lets it take that one's place. */
  async #loadBehind(former: WebPage, url: string): Promise<void> {
    const browser = await this.#host.browser();
    const page = this.#createPage(browser, await browser.newPage(this.#viewer?.size));
    await page.ready;
    page.setZoom(this.#zoom);
    if (!(await page.navigation.load(url))) await page.readLike(former);
    if (this.#page !== former || this.#lostBehind.has(page)) return page.close();
    this.#page = page;
    await page.watch(this.#viewer);
    former.close();
    page.input(this.#focus);
  }

  #createPage(browser: StoreBrowser, target: Target): WebPage {
    const page: WebPage = new WebPage({
      host: this.#host,
      browser,
      target,
      owner: this.#owner,
      size: this.#viewer?.size,
      opened: (request, popup) =>
        this.#owner.windowRequested(request, (owner) => {
          const view = new ChromiumWebView(this.#host, owner);
          view.#adopt(browser, popup).catch(() => view.end());
          return view;
        }),
      zoomed: (step) => this.zoom(step),
      lost: (how) => {
        if (this.#page !== page) return void this.#lostBehind.add(page);
        if (how === "closed") this.end();
        else if (how === "window-lost") this.#reopen();
        else this.#lose(how === "crashed" ? "crashed" : "killed");
      },
    });
    return page;
  }

  /** Makes a new page after the app's window has ended, with the page's own window in it. */
  #reopen(): void {
    const { isFormsAnswer } = this.state();
    this.#dropPage();
    // The page is the answer to a form, and would only come back if the form were sent again.
    if (isFormsAnswer) this.#owner.gone("killed");
    else this.reload();
  }

  #lose(reason: string): void {
    this.#dropPage();
    if (!this.#isClosed) this.#owner.gone(reason);
  }

  #dropPage(): void {
    this.#url = this.state().url;
    this.#page?.close();
    this.#page = null;
  }
}
