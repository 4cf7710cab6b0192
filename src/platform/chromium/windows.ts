import type {
  AppWindow,
  Cancelable,
  Look,
  Page,
  PanelTransition,
  Point,
  Rect,
  Size,
  WindowOptions,
} from "../desktop.ts";
import { prevented, Signal } from "../signal.ts";
import type { DrawnWindow } from "./messages.ts";
import type { AppPage } from "./pages.ts";
import type { Surface } from "./surface.ts";

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

/** What the browser can do with a window's place on the screen. */
export interface Placement {
  /** The browser has put the window where the user left the one before. */
  readonly isWhereLeft?: boolean;
  setBounds(bounds: Partial<Rect>): void;
  setState(state: WindowState): void;
  setMinimumSize(size: Size): void;
  /** Only if the user has asked for the window does it also come from another desktop. */
  front(isAsked: boolean): void;
  /** Only a panel can do these. */
  setTransition?(step: PanelTransition): void;
  setIgnoreMouse?(on: boolean): void;
}

/** The browser's part of a window. */
export interface OpenWindow {
  surface: Surface;
  placement: Placement;
  close(): void;
}

export interface WindowHost {
  /** Makes the browser's page for a window. */
  open(window: HostWindow): Promise<OpenWindow>;
  look(): Look;
  /** The page belongs to this window from now on, and to no other. */
  adopt(window: HostWindow, page: AppPage): void;
  /** The window took the keyboard, or gave it up. */
  focusChanged(window: HostWindow, on: boolean): void;
  closed(window: HostWindow): void;
  log(line: string): void;
}

/**
 * The state of a window as the app has requested it. It changes here at once, and the browser follows. What a browser's window
 * can't be, such as glass, is left out.
 */
export class HostWindow implements AppWindow {
  readonly id: number;
  readonly options: WindowOptions & { ignoresMouse?: boolean };

  readonly #host: WindowHost;
  readonly #signals = {
    focus: new Signal(),
    blur: new Signal(),
    show: new Signal(),
    hide: new Signal(),
    minimize: new Signal(),
    restore: new Signal(),
    fullScreen: new Signal<[boolean]>(),
    close: new Signal<[Cancelable]>(),
    closed: new Signal(),
  };
  readonly onFocus = this.#signals.focus.listen;
  readonly onBlur = this.#signals.blur.listen;
  readonly onShow = this.#signals.show.listen;
  readonly onHide = this.#signals.hide.listen;
  readonly onMinimize = this.#signals.minimize.listen;
  readonly onRestore = this.#signals.restore.listen;
  readonly onFullScreenChange = this.#signals.fullScreen.listen;
  readonly onClose = this.#signals.close.listen;
  readonly onClosed = this.#signals.closed.listen;

  #bounds: Rect;
  #visible = false;
  #minimized = false;
  #focused = false;
  #fullScreen = false;
  #maximized = false;
  #destroyed = false;
  #parent: AppWindow | null = null;
  /** From the bottom up; a page taken out stays here hidden, so that it can come back as it was. */
  #views: { page: AppPage; shown: boolean; background: string }[] = [];
  #opening: Promise<void> | null = null;
  #opened: OpenWindow | null = null;

  constructor(id: number, options: WindowOptions, host: WindowHost) {
    this.id = id;
    this.options = { ...options };
    this.#host = host;
    const { x = 0, y = 0, width = 1040, height = 720 } = options;
    this.#bounds = { x, y, width, height };
  }

  get surface(): Surface | null {
    return this.#opened?.surface ?? null;
  }

  get background(): string {
    return this.options.background ?? this.#host.look().background;
  }

  get pages(): AppPage[] {
    return this.#views.map((view) => view.page);
  }

  // ------------------------------------------------------------------------------------------------------- views

  addView(page: Page): void {
    this.#host.adopt(this, page as AppPage);
    const known = this.#views.find((view) => view.page === page);
    const view = known ?? { page: page as AppPage, shown: true, background: "transparent" };
    view.shown = true;
    this.#views = [...this.#views.filter((other) => other !== view), view];
    this.open();
    void this.#opening
      ?.then(() => {
        if (!this.surface || page.isDestroyed()) return;
        view.page.enter(this.surface);
        this.draw();
      })
      // A window that closes, or loses its browser, before it was open: the next one starts over.
      .catch((error) => this.#host.log(`A window could not open: ${error.message}`));
    this.draw();
  }

  removeView(page: Page): void {
    const view = this.#views.find((other) => other.page === page);
    if (view) view.shown = false;
    this.draw();
  }

  /** The page has closed. */
  forget(page: AppPage): void {
    this.#views = this.#views.filter((view) => view.page !== page);
    this.draw();
  }

  views = (): Page[] => this.#views.filter((view) => view.shown).map((view) => view.page);

  setViewBackground(page: Page, colour: string): void {
    const view = this.#views.find((other) => other.page === page);
    if (view) view.background = colour;
    this.draw();
  }

  /** Makes the browser's page, once. */
  open(): void {
    if (this.#destroyed || this.#opening) return;
    const opening = this.#host.open(this).then((opened) => {
      // If the browser has ended since, the next one may open this window too, beside the one that was opened
      // anew.
      if (this.#destroyed || this.#opening !== opening) {
        opened.close();
        return;
      }
      this.#opened = opened;
      const { placement } = opened;
      this.draw();
      // The browser opens windows in a size of its own; where to put one is the system's choice, unless the app says.
      const { x, y } = this.options.panel ? this.#bounds : this.options;
      const { width, height } = this.#bounds;
      if (this.#maximized) placement.setState("maximized");
      else if (!placement.isWhereLeft) placement.setBounds({ x, y, width, height });
      const { minWidth = 0, minHeight = 0 } = this.options;
      if (minWidth || minHeight) placement.setMinimumSize({ width: minWidth, height: minHeight });
      placement.setIgnoreMouse?.(this.options.ignoresMouse === true);
      if (this.#minimized || !this.#visible) placement.setState("minimized");
      else if (this.options.panel) placement.setState("normal");
    });
    this.#opening = opening;
    // A failure is reported to whoever waits for the window.
    opening.catch(() => {});
  }

  /** The browser's page is gone, with all frames in it. */
  lose(): void {
    this.#opened = null;
    this.#opening = null;
    for (const { page } of this.#views) page.leave();
  }

  draw(): void {
    const picture: DrawnWindow = {
      title: this.options.title ?? "",
      background: this.background,
      look: this.#host.look(),
      views: this.#views
        .filter(({ page }) => page.isReady())
        .map(({ page, shown, background }) => ({
          id: page.id,
          url: page.url,
          load: page.load,
          visible: shown,
          background,
          zoom: 1.2 ** page.zoomLevel(),
        })),
    };
    this.surface?.draw(picture);
  }

  // ---------------------------------------------------------------------------------------------- on the screen

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    if (this.#destroyed) return;
    this.open();
    if (this.#visible) return;
    this.#visible = true;
    this.#opened?.placement.setState("normal");
    this.#signals.show.emit();
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.#opened?.placement.setState("minimized");
    this.focusChanged(false);
    this.#signals.hide.emit();
  }

  focus(isAsked = false): void {
    if (this.#destroyed || this.options.focusable === false) return;
    this.#opened?.placement.front(isAsked);
    this.focusChanged(true);
  }

  /** The keyboard came or went, at the app's request or by the user. */
  focusChanged(on: boolean): void {
    if (this.#focused === on) return;
    this.#focused = on;
    this.#host.focusChanged(this, on);
    this.#signals[on ? "focus" : "blur"].emit();
  }

  restore(): void {
    if (!this.#minimized) return;
    this.#minimized = false;
    this.#opened?.placement.setState("normal");
    this.#signals.restore.emit();
  }

  minimize(): void {
    if (this.#minimized) return;
    this.#minimized = true;
    this.#opened?.placement.setState("minimized");
    this.focusChanged(false);
    this.#signals.minimize.emit();
  }

  close(): void {
    if (!this.#destroyed && !prevented(this.#signals.close)) this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#visible = false;
    this.focusChanged(false);
    this.#opened?.close();
    this.lose();
    this.#host.closed(this);
    this.#signals.closed.emit();
  }

  /** The user closed the browser's window: it is gone, unless a listener wants it back. */
  closedByUser(): void {
    this.lose();
    if (prevented(this.#signals.close)) {
      this.open();
      this.reenter();
    } else this.destroy();
  }

  /** Puts the pages into a new browser page after the old one was lost. */
  reenter(): void {
    for (const { page, shown } of [...this.#views]) {
      this.addView(page);
      if (!shown) this.removeView(page);
    }
  }

  getBounds = (): Rect => ({ ...this.#bounds });
  getPosition = (): Point => ({ x: this.#bounds.x, y: this.#bounds.y });
  getContentSize = (): Size => ({ width: this.#bounds.width, height: this.#bounds.height });

  setBounds(bounds: Partial<Rect>): void {
    const next = { ...this.#bounds, ...bounds };
    next.width = Math.max(next.width, this.options.minWidth ?? 0);
    next.height = Math.max(next.height, this.options.minHeight ?? 0);
    this.#opened?.placement.setBounds(next);
    this.boundsChanged(next);
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  /** The window is elsewhere now, at the app's request or by the user. */
  boundsChanged(next: Rect): void {
    this.#bounds = next;
  }

  /** The user made the window small, large or usual. */
  stateChanged(state: WindowState): void {
    const [wasMinimized, wasFullScreen] = [this.#minimized, this.#fullScreen];
    this.#minimized = state === "minimized";
    this.#fullScreen = state === "fullscreen";
    if (!this.#minimized) this.#maximized = state === "maximized";
    if (wasMinimized !== this.#minimized) this.#signals[wasMinimized ? "restore" : "minimize"].emit();
    if (wasFullScreen !== this.#fullScreen) this.#signals.fullScreen.emit(this.#fullScreen);
  }

  setFullScreen(on: boolean): void {
    if (this.#fullScreen === on) return;
    this.#fullScreen = on;
    this.#opened?.placement.setState(on ? "fullscreen" : "normal");
    this.#signals.fullScreen.emit(on);
  }

  setBackground(background: string): void {
    this.options.background = background;
    this.draw();
  }

  setIgnoreMouse(ignoresMouse: boolean): void {
    this.options.ignoresMouse = ignoresMouse;
    this.#opened?.placement.setIgnoreMouse?.(ignoresMouse);
  }

  setTransition(step: PanelTransition): void {
    this.#opened?.placement.setTransition?.(step);
  }

  setTitle(title: string): void {
    this.options.title = title;
    this.draw();
  }

  setParent(window: AppWindow | null): void {
    this.#parent = window;
  }

  get parent(): AppWindow | null {
    return this.#parent;
  }

  /** A browser's window lets nothing show through. Whoever asks for that must keep its background solid. */
  setMaterial(material: "under-window" | null): void {
    if (material) throw new Error("This window can't be see-through.");
  }

  setAlwaysOnTop = () => {};
  setOnEveryDesktop = () => {};
  setWindowButtonsVisible = () => {};
  setWindowButtonPosition = () => {};
  setTitleBarOverlay = () => {};

  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#visible;
  isMinimized = () => this.#minimized;
  isMaximized = () => this.#maximized;
  isFocused = () => this.#focused;
  isFullScreen = () => this.#fullScreen;
}
