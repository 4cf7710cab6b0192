import { readPlainData, writePlainData } from "../../common/rules/plain-data.ts";
import type {
  BridgeReceiver,
  ConsoleMessage,
  KeyPattern,
  KeyPress,
  Os,
  Page,
  PageDebugger,
  PageGoneReason,
  PageOptions,
} from "../desktop.ts";
import { Signal } from "../signal.ts";
import type { Session } from "./devtools.ts";
import { BINDING, type FromPage, frameName, MORE_FOLLOWS, ORIGIN, type ToPage } from "./messages.ts";
import { runScript } from "./own-page.ts";
import type { Context, Surface } from "./surface.ts";

/** What pages need of the host that holds them. */
export interface PageHost {
  os: Os;
  /** The page's end of the bridge, as text. */
  transportScript: string;
  receiver(): BridgeReceiver;
  /** Draws the window again that holds the page. */
  redraw(page: AppPage): void;
  focus(page: AppPage): void;
  close(page: AppPage): void;
  /** The keys of the application menu, and of shortcuts. */
  takenKeys(): readonly KeyPattern[];
  pressKey(press: KeyPress): void;
}

/** A page that doesn't answer for this long has stopped responding. */
const UNRESPONSIVE_MS = 10_000;

/**
 * A long message travels in pieces. The browser copies an argument some ten times, and each copy of a long one gets fresh
 * memory from the system: 230,000 characters take half as long again in one piece.
 */
const PIECE_CHARS = 12_000;

const base64 = {
  encode: (bytes: Uint8Array) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
  decode: (text: string) => new Uint8Array(Buffer.from(text, "base64")),
};

export class AppPage implements Page {
  readonly id: number;
  readonly kind: string;
  readonly isAppPage = true;
  /** Where the page's own frame is now; a frame that navigated away belongs to no page. */
  url: string;
  /** Grows with each load asked for; 0 while the page has not been in any window. */
  load = 0;

  readonly #host: PageHost;
  readonly #address: string;
  readonly #options: PageOptions;
  readonly #signals = {
    zoom: new Signal<[number]>(),
    loadStart: new Signal(),
    loaded: new Signal(),
    destroyed: new Signal(),
    gone: new Signal<[{ reason: PageGoneReason; exitCode: number }]>(),
    unresponsive: new Signal(),
    responsive: new Signal(),
    bridgeError: new Signal<[string, Error]>(),
    console: new Signal<[ConsoleMessage]>(),
    focus: new Signal(),
    blur: new Signal(),
  };
  readonly onZoomChange = this.#signals.zoom.listen;
  readonly onLoadStart = this.#signals.loadStart.listen;
  readonly onLoaded = this.#signals.loaded.listen;
  readonly onDestroyed = this.#signals.destroyed.listen;
  readonly onGone = this.#signals.gone.listen;
  readonly onUnresponsive = this.#signals.unresponsive.listen;
  readonly onResponsive = this.#signals.responsive.listen;
  readonly onBridgeError = this.#signals.bridgeError.listen;
  readonly onConsole = this.#signals.console.listen;
  readonly onFocus = this.#signals.focus.listen;
  readonly onBlur = this.#signals.blur.listen;

  #surface: Surface | null = null;
  #script: Promise<string> | null = null;
  #frame = "";
  #context: Context | null = null;
  /** The remote object through which the host sends to the page, while the page is there. */
  #endpoint = "";
  /** The beginning of a long message whose end is still on its way. */
  #pieces: string[] = [];
  #state: "waiting" | "loading" | "loaded" | "crashed" | "destroyed" = "waiting";
  #queue: ToPage[] = [];
  #zoom = 0;
  #focused = false;
  #ignoresMenu = false;
  #watchers = new Set<{ takes: readonly KeyPattern[]; listener(press: KeyPress): void }>();
  #hangs = false;
  #unacknowledged = 0;
  #acknowledgedAny = false;
  #responseTimer: NodeJS.Timeout | null = null;

  constructor(id: number, options: PageOptions, host: PageHost) {
    this.id = id;
    this.kind = options.kind;
    this.#address = `${ORIGIN}/${options.file}`;
    this.url = this.#address;
    this.#options = options;
    this.#host = host;
  }

  // ------------------------------------------------------------------------------------------- for the window

  /**
   * The window that holds the page can draw it from now on. The page's script is sent first, so it is there
   * when the page loads.
   */
  enter(surface: Surface): void {
    if (this.#surface === surface) return;
    this.leave();
    this.#surface = surface;
    this.#script = surface.addScript(this.#source());
    // This fails when the window closes, or loses its browser.
    this.#script.catch(() => {});
    if (this.#state === "waiting") {
      this.#state = "loading";
      this.load++;
    }
  }

  /** Whether the window may draw the page: not before it has the page's script. */
  isReady = () => this.#surface !== null && this.load > 0;

  leave(): void {
    const [surface, script] = [this.#surface, this.#script];
    // The window may be gone before it has the script.
    script?.then((identifier) => surface?.removeScript(identifier)).catch(() => {});
    this.#surface = null;
    this.#script = null;
    this.#forgetDocument();
    if (this.#state !== "destroyed" && this.#state !== "crashed") this.#state = "waiting";
  }

  /** A frame of the window has loaded something; the one with this page's name is this page's for good. */
  frameNavigated(frame: string, name: string, url: string): void {
    if (name === frameName(this.id)) this.#frame = frame;
    if (this.#frame === frame) this.url = url;
  }

  owns(frame: string): boolean {
    return this.#frame === frame && this.url.replace(/[?#].*$/, "") === this.#address;
  }

  connect(context: Context, endpoint: string): void {
    this.#pieces = [];
    this.#context = context;
    this.#endpoint = endpoint;
    this.#state = "loading";
    this.#signals.loadStart.emit();
    this.#sendKeys();
  }

  /** Called when the window loads all its pages again. */
  startAgain(): void {
    if (this.#state !== "loaded") return;
    this.#forgetDocument();
    this.#state = "loading";
  }

  crash(reason: PageGoneReason, exitCode: number): void {
    this.#hangs = false;
    if (this.#state === "destroyed" || this.#state === "waiting") return;
    this.#forgetDocument();
    this.#state = "crashed";
    this.load = 0;
    this.#signals.gone.emit({ reason, exitCode });
  }

  destroy(): void {
    if (this.#state === "destroyed") return;
    this.leave();
    this.#state = "destroyed";
    this.#signals.destroyed.emit();
  }

  reportConsole(message: ConsoleMessage): void {
    this.#signals.console.emit(message);
  }

  receive(piece: string): void {
    this.#pieces.push(piece.slice(1));
    if (piece.startsWith(MORE_FOLLOWS)) return;
    const messages = readPlainData(this.#pieces.splice(0).join(""), base64) as FromPage[];
    for (const message of messages) this.#hear(message);
  }

  #hear(message: FromPage): void {
    const sender = { page: this, kind: this.kind, isTopFrame: true, url: this.url };
    switch (message.kind) {
      case "request":
        void this.#answer(message.call, () =>
          this.#host.receiver().request(sender, message.name, message.values),
        );
        break;
      case "notice":
        this.#host.receiver().notice(sender, message.name, message.values);
        break;
      case "loaded":
        this.#becomeLoaded();
        break;
      case "focus":
        this.#focused = message.on;
        this.#signals[message.on ? "focus" : "blur"].emit();
        break;
      case "key":
        this.#handleKey(message.press);
        break;
      case "edit":
        this.#surface?.edit(message.command);
        break;
      case "files":
        void this.#findPaths(message.batch, message.count);
        break;
      case "bridge-error":
        this.#signals.bridgeError.emit(
          this.#options.file,
          Object.assign(new Error(message.message), { stack: message.stack }),
        );
        break;
    }
  }

  // ---------------------------------------------------------------------------------------------- for the app

  reload(): void {
    if (this.#state === "destroyed" || this.#state === "waiting") return;
    // A page that hangs would never get to the reload. So its process is ended, and the page comes back as
    // after any crash.
    if (this.#hangs) return void this.#surface?.session.send("Page.crash").catch(() => {});
    this.#forgetDocument();
    this.#state = "loading";
    this.load++;
    this.#host.redraw(this);
  }

  close(): void {
    this.#host.close(this);
    this.destroy();
  }

  focus(): void {
    this.#host.focus(this);
  }

  isFocused = () => this.#focused;
  isLoading = () => this.#state === "loading" || this.#state === "waiting";
  isDestroyed = () => this.#state === "destroyed";
  isCrashed = () => this.#state === "crashed";

  zoomLevel = () => this.#zoom;
  setZoomLevel(level: number): void {
    this.#zoom = Math.min(9, Math.max(-8, level));
    this.#host.redraw(this);
    this.#signals.zoom.emit(this.#zoom);
  }

  async run(expression: string): Promise<unknown> {
    if (!this.#surface || !this.#context) throw new Error("The page is not loaded.");
    return runScript(this.#surface.session, expression, { contextId: this.#context.id });
  }

  setIgnoreMenuShortcuts(on: boolean): void {
    this.#ignoresMenu = on;
    this.#sendKeys();
  }

  watchKeys(takes: readonly KeyPattern[], listener: (press: KeyPress) => void): () => void {
    const watcher = { takes, listener };
    this.#watchers.add(watcher);
    this.#sendKeys();
    return () => {
      this.#watchers.delete(watcher);
      this.#sendKeys();
    };
  }

  send(channel: string, payload: unknown): void {
    if (this.#state === "destroyed") return;
    const push: ToPage = { kind: "push", channel, payload };
    if (this.#state === "loaded") this.#post(push);
    else this.#queue.push(push);
  }

  /** The menu's keys changed, or which keys are watched. */
  readonly refreshKeys = () => this.#sendKeys();

  readonly debugger: PageDebugger = pageDebugger(() => this.#surface?.session ?? null);

  // ---------------------------------------------------------------------------------------------------- inside

  #source(): string {
    const { startArguments = [], bridgeScript } = this.#options;
    const facts = JSON.stringify({ kind: this.kind, startArguments, os: this.#host.os });
    return `if (self.name === ${JSON.stringify(frameName(this.id))} && self.${BINDING} && location.origin === ${JSON.stringify(ORIGIN)}) (() => {
${this.#host.transportScript}
${bridgeScript ?? "const bridge = {}"}
script.start(${facts}, bridge.install);
})()`;
  }

  #forgetDocument(): void {
    this.#pieces = [];
    this.#context = null;
    this.#endpoint = "";
    this.#focused = false;
  }

  #becomeLoaded(): void {
    this.#state = "loaded";
    this.#signals.loaded.emit();
    for (const message of this.#queue.splice(0)) this.#post(message);
  }

  async #answer(call: number, ask: () => Promise<unknown>): Promise<void> {
    const endpoint = this.#endpoint;
    let answer: string;
    try {
      const value = await ask();
      answer = writePlainData({ kind: "answer", call, value } satisfies ToPage, base64);
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      answer = writePlainData({ kind: "failure", call, message } satisfies ToPage, base64);
    }
    // A page that loaded again meanwhile has never asked.
    if (endpoint === this.#endpoint) this.#postText(answer);
  }

  #post(message: ToPage): void {
    if (this.#endpoint) this.#postText(writePlainData(message, base64));
  }

  #postText(text: string): void {
    const surface = this.#surface;
    if (!surface || !this.#endpoint) return;
    this.#unacknowledged++;
    this.#watchResponse();
    const acknowledge = () => {
      this.#unacknowledged--;
      this.#acknowledgedAny = true;
      if (!this.#hangs) return;
      this.#hangs = false;
      this.#signals.responsive.emit();
    };
    const call = (functionDeclaration: string, value: string) =>
      surface.session.send("Runtime.callFunctionOn", {
        objectId: this.#endpoint,
        functionDeclaration,
        arguments: [{ value }],
      });
    let from = 0;
    for (; text.length - from > PIECE_CHARS; from += PIECE_CHARS)
      call("function(t){this.gather(t)}", text.slice(from, from + PIECE_CHARS)).catch(() => {});
    call("function(t){this.receive(t)}", text.slice(from)).then(acknowledge, acknowledge);
  }

  /** One timer for all messages: a page that has heard none of them for so long has stopped responding. */
  #watchResponse(): void {
    if (this.#responseTimer) return;
    this.#acknowledgedAny = false;
    this.#responseTimer = setTimeout(() => {
      this.#responseTimer = null;
      this.#hangs = this.#unacknowledged > 0 && !this.#acknowledgedAny;
      if (this.#hangs) this.#signals.unresponsive.emit();
    }, UNRESPONSIVE_MS).unref();
  }

  #sendKeys(): void {
    const watched = [...this.#watchers].flatMap((watcher) => watcher.takes);
    const takes = [...watched, ...(this.#ignoresMenu ? [] : this.#host.takenKeys())];
    this.#post({ kind: "keys", takes, reportAll: this.#watchers.size > 0 });
  }

  #handleKey(press: KeyPress): void {
    for (const watcher of [...this.#watchers]) watcher.listener(press);
    if (!this.#ignoresMenu) this.#host.pressKey(press);
  }

  async #findPaths(batch: number, count: number): Promise<void> {
    const session = this.#surface!.session;
    const find = async (index: number): Promise<string> => {
      const { result } = await session.send("Runtime.callFunctionOn", {
        objectId: this.#endpoint,
        functionDeclaration: "function (batch, index) { return this.file(batch, index) }",
        arguments: [{ value: batch }, { value: index }],
      });
      const { path } = await session.send("DOM.getFileInfo", { objectId: result.objectId });
      void session.send("Runtime.releaseObject", { objectId: result.objectId }).catch(() => {});
      return path;
    };
    const paths = await Promise.all(Array.from({ length: count }, (_, index) => find(index).catch(() => "")));
    this.#post({ kind: "paths", batch, paths });
  }
}

function pageDebugger(session: () => Session | null): PageDebugger {
  let attached = false;
  return {
    isAttached: () => attached,
    async attach() {
      if (attached) throw new Error("in use");
      attached = true;
    },
    async send(command, parameters) {
      const page = session();
      if (!attached || !page) throw new Error("The page has no debugger attached.");
      return page.send(command, parameters as Record<string, unknown>);
    },
    detach() {
      attached = false;
    },
  };
}
