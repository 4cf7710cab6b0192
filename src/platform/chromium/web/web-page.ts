/** One page of a store's browser, from its making to its end: its picture, its input and what it asks of the user. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Point, Rect, Size } from "../../../common/contract/records/geometry.ts";
import type { ViewDialog, ViewInput, ZoomStep } from "../../../common/contract/records/web-view.ts";
import type { Clipboard, Display, Look, Os } from "../../desktop.ts";
import type { Viewer, WebProxy, WebViewDevTools, WebViewOwner, WindowRequest } from "../../web-view.ts";
import type { Parameters } from "../devtools.ts";
import { densityOf } from "../displays.ts";
import { forgetLogged } from "./console.ts";
import { type Frame, type Frames, followFrames } from "./frames.ts";
import { followFramesApart } from "./frames-apart.ts";
import { createPageInput, type PageInput } from "./input.ts";
import { type FromFrame, PAGE_SCHEMES } from "./messages.ts";
import { followNavigation, type Navigation } from "./navigation.ts";
import { type AppWindows, showOwnWindow } from "./own-window.ts";
import { followPageFiles, type PageFiles } from "./page-files.ts";
import { followReader } from "./pdf-viewer.ts";
import { type Showing, showPictures } from "./showing.ts";
import { FIRST_SIZE, type StoreBrowser, type Target, type TargetHolder } from "./store-browser.ts";
import { ViewLayout } from "./view-layout.ts";

export interface PageHost extends AppWindows {
  os: Os;
  /** The host's script for the frames of other sites, as text. */
  frameScript: string;
  clipboard: Clipboard;
  displays(): Display[];
  look(): Look;
  proxy?(): WebProxy | undefined;
}

export interface PageParts {
  host: PageHost;
  browser: StoreBrowser;
  target: Target;
  owner: WebViewOwner;
  /** The size of its viewer, if it has one already. */
  size: Size | undefined;
  opened(request: WindowRequest, popup: Target): void;
  /** The user has zoomed with the wheel. */
  zoomed(step: ZoomStep): void;
  lost(how: "closed" | "crashed" | "browser-ended" | "window-lost"): void;
}

const POPUP_SIZE: Size = { width: 500, height: 600 };
/** For so long after a click or a key, what the page does counts as the user's wish. */
const GESTURE_MS = 5000;
/** A new window and its opener's request are reported apart, on a busy computer by seconds. */
const OPENER_MS = 15_000;
const HANG_MS = 2000;
/** How long to wait for an answer on what was filled in. If a page hangs, it counts as filled in. */
const LONGEST_LOOK_MS = 500;
/**
 * The pause before each look at the page's files. An agent's steps may follow one another quickly, and each
 * look asks the page's server.
 */
const LOOK_MS = 300;
/** Requests that may save something. Pages also report how they are used, by requests of another type. */
const SENDING = /^(?:Fetch|XHR)$/;
const SAVING = /^(?:POST|PUT|PATCH|DELETE)$/;
const ORIGIN: Point = { x: 0, y: 0 };
const NO_KEYS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
/** A press of the mouse whose place in its frame isn't known yet. The frame's script tells it a moment later. */
const PRESS: ViewInput = { type: "mousedown", x: -1, y: -1, button: 0, buttons: 1, detail: 1, ...NO_KEYS };

export class WebPage {
  readonly navigation: Navigation;
  /** Resolves once the page may load. */
  readonly ready: Promise<unknown>;

  readonly #parts: PageParts;
  readonly #frames: Frames;
  readonly #files: PageFiles;
  readonly #showing: Showing;
  readonly #input: PageInput;
  #viewer: Viewer | null = null;
  readonly #layout: ViewLayout;
  #isDrawing = true;
  /** The DevTools sessions that keep the page drawing. */
  readonly #drawingFor = new Set<string>();
  /** Input keeps its order, although a paste has to wait for the clipboard. */
  #lastInput = Promise.resolve();
  #touchedAt = Number.NEGATIVE_INFINITY;
  #pointer: Point = { x: 0, y: 0 };
  #dialog: ViewDialog | null = null;
  #windowRequest: { request: WindowRequest; at: number } | null = null;
  #hasKeyboard = false;
  /** Nobody but the user has done anything in the page since the user's last press of the mouse. */
  #isUsers = false;
  /** The user has gone on elsewhere, and must not lose the keyboard to what the page opens. */
  #isLeft = false;
  /** The frames that last had the caret, a picker or a selection, and the top one while it is in full screen. */
  #typing: Frame | null = null;
  #picking: Frame | null = null;
  #selecting: Frame | null = null;
  #fullScreen: Frame | null = null;
  /** The user has led the page out of full screen, and not pressed anything in it since. */
  #isLedOut = false;
  /** The last press has asked for a program already. */
  #hasAsked = false;
  /** The frames in which somebody has filled something in. */
  readonly #edited = new Set<Frame>();
  /** When the page has last sent something that its server may keep. */
  #sentAt = 0;
  #lastLook = Promise.resolve(false);
  #nextLook: Promise<boolean> | null = null;
  /** The page's files have changed, and it wasn't loaded again because of what the user has filled in. */
  #isKnownToBeOld = false;

  constructor(parts: PageParts) {
    const { host, browser, target, owner } = parts;
    const { session } = target;
    this.#parts = parts;
    this.#layout = new ViewLayout(target, host, parts.size ?? FIRST_SIZE, browser.density);
    this.#showing = this.#createShowing();
    this.#input = createPageInput(session, { os: host.os, keepsDrags: target.window !== null });
    this.#files = followPageFiles(target);
    this.navigation = followNavigation(target, owner, host.proxy, (url) =>
      this.#followOut(url, !this.navigation.state.url),
    );
    this.#frames = followFrames(session, {
      tools: browser.tools,
      script: host.frameScript,
      isDrawnByBrowser: target.window !== null,
      heard: (message, frame) => this.#heard(message, frame),
      windowRequested: (url, features) => {
        this.#windowRequest = { request: { url, size: sizeIn(features) }, at: performance.now() };
      },
      chooseFiles: async (options) => (this.#wasTouched() && !this.#isLeft ? owner.chooseFiles(options) : []),
    });
    this.#listen();
    this.ready = Promise.all([
      browser.permitted,
      this.navigation.ready,
      this.#frames.ready,
      this.#files.ready,
      session.send("Emulation.setUserAgentOverride", { userAgent: browser.userAgent }),
      this.#holdFocus(true),
      this.#layout.apply(),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  /** Resolves once the viewer needs no other page in its place. */
  async watch(viewer: Viewer | null): Promise<void> {
    const wasWatched = this.#viewer !== null;
    this.#viewer = viewer;
    this.#followDrawing();
    if (!viewer) {
      this.#leaveFullScreen();
      this.#showing.hide();
      return;
    }
    this.#layout.fill(viewer.size, { isNew: !wasWatched });
    if (this.#dialog && !wasWatched) viewer.receive({ kind: "dialog", dialog: this.#dialog });
    await this.#showing.show(viewer);
  }

  setZoom(zoom: number): void {
    if (this.#layout.zoom(zoom)) this.#showing.resized();
  }

  input(input: ViewInput): void {
    // A page or a frame may be gone before its input arrives.
    this.#lastInput = this.#lastInput.then(() => this.#apply(input)).catch(() => {});
  }

  async takeSelection(): Promise<string> {
    // A busy page may not have had the click yet, and it tells of a selection only a moment after that.
    await this.#lastInput;
    await this.#input.delivered();
    const moment = { expression: "new Promise((done) => setTimeout(done, 20))", awaitPromise: true };
    await this.#parts.target.session.send("Runtime.evaluate", moment).catch(() => {});
    return (await this.#selecting?.("takeSelection").catch(() => "")) ?? "";
  }

  /** Whether the page can be sent elsewhere. An open question is closed first, since it holds the page up. */
  async responds(): Promise<boolean> {
    if (this.#dialog) this.#answer(false, "");
    if (this.navigation.isLeaving()) return true;
    const asked = this.#parts.target.session.send("Runtime.evaluate", { expression: "0" });
    const late = sleep(HANG_MS, false, { ref: false });
    return Promise.race([Promise.allSettled([asked]).then(() => true), late]);
  }

  /** All who ask while the files are being read share the next look. */
  followFiles(): Promise<boolean> {
    this.#nextLook ??= this.#lastLook.then(async () => {
      await sleep(LOOK_MS, undefined, { ref: false });
      this.#nextLook = null;
      if (this.navigation.state.isFormsAnswer) return false;
      if (!(await this.#files.haveChanged(await this.hasEdits()))) return false;
      const isNews = !this.#isKnownToBeOld;
      this.#isKnownToBeOld = await this.hasEdits();
      if (!this.#isKnownToBeOld) this.navigation.renew();
      return this.#isKnownToBeOld && isNews;
    });
    this.#lastLook = this.#nextLook;
    return this.#nextLook;
  }

  async hasEdits(): Promise<boolean> {
    const asked = [...this.#edited].map(async (frame) => {
      try {
        return await frame("hasEdits", this.#sentAt);
      } catch {
        return !this.#edited.delete(frame);
      }
    });
    const late = asked.length > 0 ? [sleep(LONGEST_LOOK_MS, [true], { ref: false })] : [];
    return (await Promise.race([Promise.all(asked), ...late])).includes(true);
  }

  /** Resolves once it has drawn its PDF at the place where another page's is read. */
  readLike(other: WebPage): Promise<void> {
    return followReader(this.#frames.sessions, other.#frames.sessions);
  }

  async openDevTools(): Promise<WebViewDevTools> {
    const { browser, target } = this.#parts;
    const { tools } = browser;
    const control = tools.browser;
    const { sessionId } = await control.send("Target.attachToTarget", { targetId: target.id, flatten: true });
    const own = tools.session(sessionId);
    forgetLogged(own);
    const sessionOf = (id: string) => (id === sessionId ? own : tools.session(id));
    let isOpen = true;
    const follower = followFramesApart(control, target.session, this.#frames);
    const unfollow = control.on(
      "Target.detachedFromTarget",
      (event) => event.sessionId === sessionId && end(),
    );
    const end = () => {
      isOpen = false;
      unfollow();
      follower.end();
    };
    void tools.closed.then(end);

    const keepDrawing = (on: boolean) => {
      this.#drawingFor[on ? "add" : "delete"](sessionId);
      this.#followDrawing();
    };
    keepDrawing(true);
    return {
      send: (method, parameters = {}, session = sessionId) => {
        // What the page does after a tool's click is no wish of the user's.
        if (method.startsWith("Input.")) {
          this.#touchedAt = Number.NEGATIVE_INFINITY;
          this.#isUsers = false;
        }
        return sessionOf(session).send(method, parameters as Parameters);
      },
      on: (method, listener, session = sessionId) => sessionOf(session).on(method, listener),
      followFrames: follower.follow,
      isOpen: () => isOpen,
      keepDrawing,
      layOut: (asked) => this.#layout.ask(asked),
      scale: () => this.#layout.scale(),
      capture: () => this.#layout.capture(),
      close: () => {
        keepDrawing(false);
        control.send("Target.detachFromTarget", { sessionId }).catch(() => {});
      },
    };
  }

  close(): void {
    this.#showing.close();
    this.#frames.release();
    this.#viewer?.receive({ kind: "dialog", dialog: null });
    this.#viewer?.receive({ kind: "full-screen", site: null });
    this.#viewer = null;
    this.#parts.browser.closePage(this.#parts.target);
  }

  #listen(): void {
    const { browser, target, owner, host, lost } = this.#parts;
    const { session } = target;
    session.on("Inspector.targetCrashed", () => lost("crashed"));
    session.on("Page.javascriptDialogOpening", ({ type, message, defaultPrompt = "", url }) =>
      this.#setDialog({ type, message, defaultText: defaultPrompt, url }),
    );
    session.on("Page.javascriptDialogClosed", () => this.#setDialog(null));
    session.on("Network.requestWillBeSent", ({ type, request, wallTime }) => {
      if (SENDING.test(type) && SAVING.test(request.method)) this.#sentAt = wallTime * 1000;
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== target.id) return;
      this.#isKnownToBeOld = false;
      this.#setFullScreen(null);
    });

    browser.hold(target, {
      hasFrame: (frameId) => frameId === target.id || this.#frames.has(frameId),
      opened: (popup) => this.#opened(popup),
      downloadRefused: owner.downloadRefused,
      copied: async (content) => {
        if (!this.#wasTouched()) return;
        if (!content) return owner.copied();
        const { text, png } = content;
        if (!text && !png) return;
        const { writeText, writeImage } = host.clipboard;
        await (text ? writeText(text) : writeImage(Buffer.from(png, "base64"))).then(owner.copied, () => {});
      },
      lost,
    });
  }

  async #apply(input: ViewInput): Promise<void> {
    const page = this.#input;
    if (!/^(?:mousemove|wheel|focus|drawn)$/.test(input.type)) this.#noteUser();
    this.#notePress(input);
    switch (input.type) {
      case "keydown":
      case "keyup":
        return input.key === "Escape" && this.#fullScreen ? this.#leaveFullScreen() : page.key(input);
      case "mousedown":
      case "mouseup":
      case "mousemove":
        // A mouse that leaves the page is told to be at -1, -1, and no frame has seen it there.
        if (input.x !== -1 || input.y !== -1) this.#pointer = input;
        return page.mouse(input);
      case "wheel":
        this.#showing.scrolled();
        return page.wheel(input);
      case "drop-files":
        this.#pointer = input;
        return page.dropFiles(input);
      case "compose":
        return page.compose(input.text);
      case "insert":
        return page.insert(input.text);
      case "command":
        return page.command(input.command);
      case "paste":
        await this.#parts.browser.prepareToPaste(input);
        return page.command("paste");
      case "pick":
        return void this.#picking?.("pick", String(input.value)).catch(() => {});
      case "answer":
        return this.#answer(input.accept, input.text);
      case "focus":
        // Whoever comes back by key presses no button of the mouse.
        if (this.#hasKeyboard !== input.on) this.#isLeft = !input.on;
        this.#hasKeyboard = input.on;
        this.#showing.setKeyboard(input.on);
        return this.#followCaret();
      case "drawn":
        return this.#showing.drawn();
    }
  }

  #heard(message: FromFrame, frame: Frame): void {
    const { pointer } = message;
    const scale = this.#layout.scale();
    const [from, to] = pointer ? [pointer, this.#pointer] : [ORIGIN, ORIGIN];
    const inPage = <Place extends Point>(place: Place): Place => ({
      ...place,
      x: to.x + (place.x - from.x) * scale,
      y: to.y + (place.y - from.y) * scale,
    });
    const boxInPage = ({ width, height, ...corner }: Rect): Rect => ({
      ...inPage(corner),
      width: width * scale,
      height: height * scale,
    });
    const viewer = this.#viewer;
    switch (message.kind) {
      case "pointer":
        viewer?.receive({ kind: "pointer", cursor: message.cursor, tooltip: message.tooltip });
        break;
      case "caret":
        this.#typing = frame;
        this.#followCaret();
        viewer?.receive({ kind: "caret", ...inPage({ x: message.x, y: message.y }) });
        break;
      case "menu":
        viewer?.receive({ kind: "menu", menu: inPage(message.menu) });
        break;
      case "picker":
        this.#picking = frame;
        if (message.picker.kind === "field") this.#input.closePicker();
        viewer?.receive({
          kind: "picker",
          picker: { ...message.picker, rect: boxInPage(message.picker.rect) },
        });
        break;
      case "full-screen":
        if (message.on && this.#isLedOut) frame("leaveFullScreen").catch(() => {});
        else this.#setFullScreen(message.on ? frame : null);
        break;
      case "link":
        if (isPage(message.url)) this.#parts.owner.windowRequested({ url: message.url, size: null }, null);
        else this.#followOut(message.url);
        break;
      case "program":
        this.#followOut(message.url);
        break;
      case "selected":
        this.#selecting = frame;
        break;
      case "zoom":
        this.#parts.zoomed(message.step);
        break;
      case "edited":
        this.#edited.add(frame);
        break;
      case "title":
        void this.navigation.refresh();
        break;
      case "unused-key":
        viewer?.receive({ kind: "unused-key", key: message.key });
        break;
      case "used":
        // What an agent does in the page is no wish of the user's.
        if (!this.#isUsers) break;
        this.#touchedAt = performance.now();
        this.#notePress(message.input);
        this.#parts.owner.used(message.input);
        break;
    }
  }

  /**
   * A new window and its opener's request for it are reported in either order. A request whose window never
   * comes expires.
   */
  async #opened(popup: Target): ReturnType<TargetHolder["opened"]> {
    const openedAt = performance.now();
    do {
      const asked = this.#windowRequest;
      this.#windowRequest = null;
      if (asked && openedAt - asked.at < OPENER_MS) {
        const { url, size } = asked.request;
        if (!isPage(url)) this.#followOut(url);
        else if (size && this.#isUsers && !this.#isLeft) this.#parts.opened(asked.request, popup);
        // Many pages open an empty window, and send it somewhere a moment later.
        else
          return (first) =>
            this.#parts.owner.windowRequested(
              { url: first?.url ?? url, size: null, isForms: SAVING.test(first?.method ?? "") },
              null,
            );
        return;
      }
      await sleep(10);
    } while (performance.now() - openedAt < OPENER_MS);
    return;
  }

  /** Follows an address to another program. One press asks for one program, however long it is held. */
  #followOut(url: string, isEmpty = false): void {
    if (!isEmpty && (!this.#wasTouched() || this.#isLeft || this.#hasAsked)) return;
    this.#hasAsked = true;
    this.#touchedAt = Number.NEGATIVE_INFINITY;
    this.#parts.owner.programRequested(url, isEmpty);
  }

  #followDrawing(): void {
    const draws = this.#viewer !== null || this.#drawingFor.size > 0;
    if (draws === this.#isDrawing) return;
    this.#isDrawing = draws;
    this.#showing.setDrawing(draws);
    this.#holdFocus(draws).catch(() => {});
  }

  /**
   * The browser believes that the keyboard is wherever the pointer is, and would tell the page of a focus
   * each time that the pointer comes by. So a page always has the focus, as it does without a display, unless
   * it rests.
   */
  async #holdFocus(enabled: boolean): Promise<void> {
    const { window, session } = this.#parts.target;
    if (window) await session.send("Emulation.setFocusEmulationEnabled", { enabled });
  }

  #createShowing(): Showing {
    const { host, browser, target, lost } = this.#parts;
    const { window } = target;
    const isPainted = () => this.navigation.isPainted;
    const density = () => densityOf(host.displays());
    const pictures = showPictures(browser, target, isPainted);
    if (!window) return pictures;
    window.onEscaped.listen(() => this.#leaveFullScreen());
    window.onPressed.listen(({ x, y }) => {
      // From this place and the frame's own, the host tells where the menu of an inner frame belongs.
      this.#pointer = { x: x / density(), y: y / density() };
      this.#noteUser();
      this.#notePress(PRESS);
      this.#parts.owner.used(PRESS);
      this.#viewer?.receive({ kind: "pressed" });
    });
    // A page that closes itself takes its window along, which the browser reports as well. So only a page
    // that is still there has lost its window.
    window.onLost.listen(() =>
      browser.tools.browser.send("Target.getTargetInfo", { targetId: target.id }).then(
        () => lost("window-lost"),
        () => {},
      ),
    );
    return showOwnWindow({
      window,
      pictures,
      host,
      density,
      isPainted,
      changed: (isInWindow) => this.#layout.setInWindow(isInWindow),
      capture: () => this.#layout.photograph(),
    });
  }

  /**
   * Shows the caret only while the user types here. Every page believes that it has the focus, and the caret
   * would blink all the time.
   */
  #followCaret(): void {
    this.#typing?.("showCaret", this.#hasKeyboard).catch(() => {});
  }

  #setDialog(dialog: ViewDialog | null): void {
    // With a window, the browser itself shows the page's questions there.
    if (this.#parts.target.window) return;
    // A page that asks without end would keep the whole window covered.
    if (dialog) this.#leaveFullScreen();
    this.#dialog = dialog;
    this.#viewer?.receive({ kind: "dialog", dialog });
  }

  #answer(accept: boolean, promptText: string): void {
    this.#parts.target.session.send("Page.handleJavaScriptDialog", { accept, promptText }).catch(() => {});
  }

  #setFullScreen(frame: Frame | null): void {
    const site = frame && siteOf(this.navigation.state.url);
    if (frame || this.#fullScreen) this.#viewer?.receive({ kind: "full-screen", site });
    if (Boolean(frame) !== Boolean(this.#fullScreen))
      this.#parts.target.window?.setFullScreen(frame !== null);
    this.#fullScreen = frame;
  }

  /** The viewer is told at once, so that a page that hangs can't keep the window covered. */
  #leaveFullScreen(): void {
    if (!this.#fullScreen) return;
    this.#isLedOut = true;
    this.#fullScreen("leaveFullScreen").catch(() => {});
    this.#setFullScreen(null);
  }

  /** Only a new press lets the page go into full screen again, or ask for another program. */
  #notePress(input: ViewInput): void {
    const isKey = input.type === "keydown" && input.key !== "Escape" && !input.repeat;
    if (input.type !== "mousedown" && !isKey) return;
    this.#isLedOut = false;
    this.#hasAsked = false;
  }

  #noteUser(): void {
    this.#touchedAt = performance.now();
    this.#isUsers = true;
    this.#isLeft = false;
  }

  #wasTouched(): boolean {
    return this.#viewer !== null && performance.now() - this.#touchedAt < GESTURE_MS;
  }
}

const isPage = (address: string) => PAGE_SCHEMES.includes(new URL(address, "about:blank").protocol);

/** Null for a window that was asked for without a size. */
function sizeIn(features: string[]): Size | null {
  const [width, height] = ["width", "height"].map((side) =>
    Number(features.find((feature) => feature.startsWith(`${side}=`))?.slice(side.length + 1)),
  );
  return width || height ? { width: width || POPUP_SIZE.width, height: height || POPUP_SIZE.height } : null;
}

/** What the user is told of an address: its site, or for a file its name. */
function siteOf(address: string): string {
  const { host, pathname } = new URL(address, "about:blank");
  return host || decodeURIComponent(pathname.split("/").at(-1) ?? "") || address;
}
