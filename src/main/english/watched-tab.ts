/**
 * The overlay in one tab of the preview. It runs in a world of its own, which the page's scripts can't enter, and alone
 * has the function that reaches the app. It stays for as long as its document, also when that shows another video.
 */
import type { FromOverlay, OverlayConfig, ToOverlay } from "../../common/contract/records/english.ts";
import { fieldsOf, isFields, numberOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import type { WebView, WebViewDevTools } from "../../platform/web-view.ts";

export interface WatchedTabParts {
  view: WebView;
  /** The text of `pages/other-sites/english/video-overlay.ts`, which sets the variable `script`. */
  script: string;
  isVideoPage(address: string): boolean;
  isWanted(): boolean;
  config(): OverlayConfig;
  /** Called with each message of the overlay. Its fields may be anything. */
  heard(message: Partial<FromOverlay>): void;
  /** Called when the page has given way to another one. */
  left(): void;
}

const WORLD = "tamsel-english";
const TELL = "tellTamselEnglish";
const MAX_MESSAGE_CHARS = 4000;

export class WatchedTab {
  readonly #parts: WatchedTabParts;
  #tools: WebViewDevTools | null = null;
  /** The browser's id of the document that has the overlay, and of the world in it. */
  #document = "";
  #world = 0;
  #last: Promise<unknown> = Promise.resolve();

  constructor(parts: WatchedTabParts) {
    this.#parts = parts;
  }

  /** Called whenever the tab may show another page, or the switch has changed. */
  follow(): void {
    // A page may be gone before it answers, and the next one calls again.
    this.#last = this.#last.then(() => this.#follow()).catch(() => {});
  }

  send(news: ToOverlay): void {
    if (this.#document) this.#tell(news).catch(() => {});
  }

  async release(): Promise<void> {
    const tools = this.#tools;
    if (this.#document) await this.#tell({ type: "teardown" }).catch(() => {});
    tools?.close();
    if (this.#tools !== tools) return;
    this.#tools = null;
    this.#document = "";
  }

  async #follow(): Promise<void> {
    const { view, isVideoPage, isWanted, config, left } = this.#parts;
    if (!isWanted()) return this.release();
    if (!this.#tools?.isOpen()) {
      if (!isVideoPage(view.state().url)) return;
      await this.#connect(await view.openDevTools());
    }
    const { frameTree } = fieldsOf(await this.#tools!.send("Page.getFrameTree"));
    const { id, loaderId, url } = fieldsOf(fieldsOf(frameTree).frame);
    if (loaderId === this.#document) return;
    if (this.#document) left();
    this.#document = "";
    if (!isVideoPage(textOf(url))) return this.release();
    const world = await this.#tools!.send("Page.createIsolatedWorld", { frameId: id, worldName: WORLD });
    this.#world = numberOf(fieldsOf(world).executionContextId);
    await this.#tools!.send("Runtime.evaluate", {
      contextId: this.#world,
      expression: `globalThis.install = (() => { ${this.#parts.script}; return script.install; })(); 0`,
    });
    await this.#call(`(config) => { globalThis.overlay = install(config, ${TELL}); }`, config());
    this.#document = textOf(loaderId);
  }

  async #connect(tools: WebViewDevTools): Promise<void> {
    this.#tools = tools;
    this.#document = "";
    tools.keepDrawing(false);
    tools.on("Runtime.bindingCalled", (event) => this.#heard(fieldsOf(event)));
    // Without it, the browser makes no function for a world that is still to come.
    await tools.send("Runtime.enable");
    await tools.send("Runtime.addBinding", { name: TELL, executionContextName: WORLD });
  }

  #heard({ name, payload, executionContextId }: Record<string, unknown>): void {
    const text = textOf(payload);
    if (name !== TELL || executionContextId !== this.#world || text.length > MAX_MESSAGE_CHARS) return;
    const message = parseJson(text);
    if (isFields(message)) this.#parts.heard(message);
  }

  #tell(news: ToOverlay): Promise<void> {
    return this.#call("(news) => globalThis.overlay?.receive(news)", news);
  }

  async #call(functionDeclaration: string, value: object): Promise<void> {
    const ran = await this.#tools!.send("Runtime.callFunctionOn", {
      executionContextId: this.#world,
      functionDeclaration,
      arguments: [{ value }],
    });
    if (fieldsOf(ran).exceptionDetails) throw new Error("The overlay failed.");
  }
}
