/**
 * What the app asks of the desktop it runs on. `platform/chromium/` answers it everywhere; another host would be one
 * more folder beside it. Facts are read at once, from what the host knows; requests are carried out as soon as it can.
 * A request that a host has no way to carry out is kept on record and never fails.
 */

import type { Point, Rect, Size } from "../common/contract/records/geometry.ts";
import type { KeyPattern, KeyPress } from "./keys.ts";
import type { WebProxy, WebViews } from "./web-view.ts";

export type { KeyPattern, KeyPress, Point, Rect, Size };

/**
 * The systems whose rules differ. Always passed as a value, so that every system's code runs in tests on any computer.
 */
export type Os = "darwin" | "win32" | "linux";

export interface Desktop {
  readonly app: DesktopApp;
  readonly windows: Windows;
  readonly screen: Screen;
  readonly power: Power;
  readonly sound: Sound;
  readonly clipboard: Clipboard;
  readonly pictures: Pictures;
  readonly shell: Shell;
  readonly dialog: Dialogs;
  readonly menu: Menus;
  readonly tray: Trays;
  readonly shortcuts: Shortcuts;
  readonly notifications: Notifications;
  readonly permissions: Permissions;
  readonly files: PageFiles;
  readonly bridge: Bridge;
  /** Loaded on first use. */
  webViews(): Promise<WebViews>;
  /** For web views that open from now on. */
  setWebProxy(proxy: WebProxy): void;
}

/** Subscribing answers the function that ends the subscription. */
export type Listen<Event extends unknown[]> = (listener: (...event: Event) => void) => () => void;

/** An event whose usual course a listener can stop. */
export interface Cancelable {
  preventDefault(): void;
}

// ---------------------------------------------------------------------------------------------------- the app itself

export interface DesktopApp {
  readonly os: Os;
  /** Whether this is an installed build and not a working copy. */
  readonly isPackaged: boolean;
  readonly version: string;
  readonly execPath: string;
  readonly resourcesPath: string;
  /** Where the host leaves the dumps of its crashed processes; "" when it leaves none. */
  crashDumpsPath(): string;
  /** The version of the host, such as the browser's; "" before it is ready. */
  shellVersion(): string;
  /** The version of the script runtime under the main process. */
  readonly runtimeVersion: string;
  /** "" when unknown. */
  osVersion(): string;
  /** The region of the system's settings in upper case ("DE"), "" when unknown. */
  regionCode(): string;
  /** The ids of the host's own processes: windows, pages, graphics. */
  shellProcessIds(): Promise<number[]>;

  /** Windows, pages, displays, dialogs and the clipboard exist from then on. Other requests may come earlier. */
  whenReady(): Promise<void>;
  /** False when another copy of the app runs on the same data; that copy then hears `onSecondInstance`. */
  requestSingleInstanceLock(): Promise<boolean>;
  readonly onSecondInstance: Listen<[]>;

  /** Asks to end the app: `onBeforeQuit` may hold it, then everything closes. */
  quit(): void;
  /** Ends the app at once, asking nobody. */
  exit(code: number): void;
  readonly onBeforeQuit: Listen<[event: Cancelable]>;

  /** The user chose the app in the Dock or its like. */
  readonly onActivate: Listen<[]>;
  readonly onDidBecomeActive: Listen<[]>;
  readonly onDidResignActive: Listen<[]>;
  /** Any page of the app was made; also web pages of other sites. */
  readonly onPageCreated: Listen<[page: Page]>;
  /** A process of the host that is no page ended. */
  readonly onChildGone: Listen<[child: { type: string; exitCode: number }]>;

  hide(): void;
  show(): void;
  focus(options?: { steal?: boolean }): void;
  isActive(): boolean;
  setActivationPolicy(policy: "regular" | "accessory"): void;
  showInDock(): void;
  /** A value in the system's own store of app settings (macOS). */
  registerUserDefault(name: string, value: number): void;
  /** The look of what the host draws itself: title bars, menus, message boxes. */
  setLook(look: Look): void;
  /** Whether the app opens when the user logs in. Both may reject. */
  opensAtLogin(): Promise<boolean>;
  setOpensAtLogin(on: boolean): Promise<void>;
}

export interface Look {
  tone: "dark" | "light";
  /** What a window shows until its pages are painted, as "#rrggbb". */
  background: string;
  /**
   * A style sheet among the app's pages that sets the `--host-*` properties, and the root's attributes that it reads.
   */
  theme?: { styleSheet: string; attributes: Record<string, string> };
}

// ------------------------------------------------------------------------------------------------ windows and pages

export interface WindowOptions extends Partial<Rect> {
  title?: string;
  minWidth?: number;
  minHeight?: number;
  /** Where the user left the last window with this wish, the system opens this one, however long ago that was. */
  opensWhereLeft?: boolean;
  /** False makes the window without showing it. */
  show?: boolean;
  background?: string;
  frame?: boolean;
  transparent?: boolean;
  titleBarStyle?: "default" | "hidden";
  windowButtonPosition?: Point;
  titleBarOverlay?: TitleBarOverlay;
  /** Keeps glass looking alive while another app is in front. */
  activeGlassInBackground?: boolean;
  autoHideMenuBar?: boolean;
  resizable?: boolean;
  movable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullScreenable?: boolean;
  skipTaskbar?: boolean;
  shadow?: boolean;
  alwaysOnTop?: boolean;
  focusable?: boolean;
  /** A panel shows above other apps without taking the keyboard from them. Only a `focusable` one can be given it. */
  panel?: boolean;
}

export interface TitleBarOverlay {
  color: string;
  symbolColor: string;
  height: number;
}

export interface PanelTransition {
  /** From 0 to 1. */
  opacity: number;
  shift: number;
}

export type WindowLevel = "normal" | "floating" | "pop-up-menu" | "screen-saver" | "status";

export interface Windows {
  create(options: WindowOptions): AppWindow;
  /** Where this is false, a panel's page runs unseen, and the app has to reach the user in another way. */
  canShowPanels(): Promise<boolean>;
  /** A page of the app that no window shows yet. Put it into a window with `addView`. */
  createPage(options: PageOptions): Page;
  all(): AppWindow[];
  focused(): AppWindow | null;
  readonly onFocus: Listen<[window: AppWindow]>;
  readonly onBlur: Listen<[window: AppWindow]>;
  /** Nothing follows from it: the app lives on without windows. */
  readonly onAllClosed: Listen<[]>;
}

export interface AppWindow {
  readonly id: number;

  /** Lets a page fill the window, on top of the others; one already there comes to the top. Never reloads it. */
  addView(page: Page): void;
  removeView(page: Page): void;
  views(): Page[];
  setViewBackground(page: Page, colour: string): void;

  show(): void;
  /** Shows the window without taking the keyboard or changing the desktop. */
  showInactive(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  minimize(): void;
  /** Asks the window to close: `onClose` may keep it open. */
  close(): void;
  destroy(): void;

  getBounds(): Rect;
  setBounds(bounds: Partial<Rect>): void;
  getPosition(): Point;
  setPosition(x: number, y: number): void;
  getContentSize(): Size;
  setFullScreen(on: boolean): void;
  setAlwaysOnTop(on: boolean, level?: WindowLevel): void;
  setOnEveryDesktop(on: boolean, options?: { overFullScreen?: boolean; keepAppKind?: boolean }): void;
  setIgnoreMouse(on: boolean): void;
  /** For a panel's way in and out. `shift` moves its picture to the right, where the window's edge cuts it off. */
  setTransition(step: PanelTransition): void;
  /** A window that has yet to open then stays above that one. */
  setParent(window: AppWindow | null): void;
  setBackground(colour: string): void;
  setTitle(title: string): void;
  /** The system's glass behind the window, or none. */
  setMaterial(material: "under-window" | null): void;
  setWindowButtonsVisible(on: boolean): void;
  setWindowButtonPosition(position: Point | null): void;
  setTitleBarOverlay(overlay: TitleBarOverlay): void;

  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isFocused(): boolean;
  isFullScreen(): boolean;

  readonly onFocus: Listen<[]>;
  readonly onBlur: Listen<[]>;
  readonly onShow: Listen<[]>;
  readonly onHide: Listen<[]>;
  readonly onMinimize: Listen<[]>;
  readonly onRestore: Listen<[]>;
  readonly onFullScreenChange: Listen<[on: boolean]>;
  readonly onClose: Listen<[event: Cancelable]>;
  readonly onClosed: Listen<[]>;
}

export interface PageOptions {
  /** What the page is; the bridge tells every handler which kind a call comes from. */
  kind: string;
  /** The page's file among the app's pages, such as "dashboard/dashboard.html". */
  file: string;
  /** The script that puts the page's objects on its window before any script of the page runs. */
  bridgeScript?: string;
  /** Texts the bridge script reads at load. They stay the same for the page's whole life, reloads included. */
  startArguments?: readonly string[];
  transparent?: boolean;
}

export type PageGoneReason =
  "clean-exit" | "killed" | "crashed" | "oom" | "abnormal-exit" | "launch-failed" | "integrity-failure";

export interface Page {
  readonly id: number;
  readonly kind: string;
  /** False for a page of another site, such as one in the preview column. */
  readonly isAppPage: boolean;
  readonly url: string;

  reload(): void;
  close(): void;
  focus(): void;
  isFocused(): boolean;
  isLoading(): boolean;
  isDestroyed(): boolean;
  isCrashed(): boolean;

  /** 0 is the natural size; each step makes everything 1.2 times larger or smaller, from -8 to 9. */
  zoomLevel(): number;
  setZoomLevel(level: number): void;
  readonly onZoomChange: Listen<[level: number]>;

  /** Runs a script in the page and returns its value. */
  run(script: string): Promise<unknown>;

  /** While on, keys of the application menu go to the page instead of the menu. */
  setIgnoreMenuShortcuts(on: boolean): void;
  /**
   * Hears keys before the page does. `takes` is decided in the page, without waiting for this process, so it is a
   * list: the keys named there never reach the page. Every key down and up is reported while a listener is there.
   */
  watchKeys(takes: readonly KeyPattern[], listener: (key: KeyPress) => void): () => void;

  /** Tells this page something; a page without the bridge hears nothing. Waits while the page loads. */
  send(channel: string, payload: unknown): void;

  readonly onLoadStart: Listen<[]>;
  readonly onLoaded: Listen<[]>;
  readonly onDestroyed: Listen<[]>;
  readonly onGone: Listen<[details: { reason: PageGoneReason; exitCode: number }]>;
  readonly onUnresponsive: Listen<[]>;
  /** The page answers again. */
  readonly onResponsive: Listen<[]>;
  readonly onBridgeError: Listen<[script: string, error: Error]>;
  readonly onConsole: Listen<[message: ConsoleMessage]>;
  readonly onFocus: Listen<[]>;
  readonly onBlur: Listen<[]>;

  readonly debugger: PageDebugger;
}

export interface ConsoleMessage {
  level: "debug" | "info" | "warning" | "error";
  message: string;
  lineNumber: number;
  sourceId: string;
}

/** The page's debugging channel. The host's own use of it doesn't count; a user's developer tools do. */
export interface PageDebugger {
  isAttached(): boolean;
  /** Throws "in use" when developer tools hold the page. */
  attach(version: string): Promise<void>;
  send(command: string, parameters?: object): Promise<unknown>;
  detach(): void;
}

// ------------------------------------------------------------------------------------------------------- the bridge

/** Who calls. It is the host's knowledge, never a field of the message. */
export interface Sender {
  readonly page: Page;
  readonly kind: string;
  /** False for a frame inside the page. */
  readonly isTopFrame: boolean;
  readonly url: string;
}

export interface Bridge {
  /**
   * Every call of every page arrives here. What it answers goes back to the page; what it throws makes the page's
   * call fail with the same text.
   */
  setReceiver(receiver: BridgeReceiver): void;
}

export interface BridgeReceiver {
  request(sender: Sender, name: string, values: unknown[]): Promise<unknown>;
  notice(sender: Sender, name: string, values: unknown[]): void;
}

/** Files on disk that pages may show, at addresses of the app's own origin: pictures, sound, documents. */
export interface PageFiles {
  /** Lets pages read one file, or all files below a folder. Returns the address. */
  allow(path: string): string;
  isAllowed(path: string): boolean;
  /**
   * For JSON data that a page needs before its first line runs, fresh at every load. The module script at
   * `/~data/<name>.js` puts it on the window under that name.
   */
  provideData(name: string, read: () => unknown): void;
  /**
   * For bytes that pages fetch again and again. Returns the address, which ends with `?`: the page adds what it asks
   * for. The answer may take any time; with null there is none.
   */
  provideBytes(name: string, answer: (asked: URLSearchParams) => Promise<ProvidedBytes | null>): string;
}

export interface ProvidedBytes {
  bytes: Uint8Array;
  /** The page reads these from the answer's headers, with an `x-` before each name. */
  facts: Record<string, string>;
}

// --------------------------------------------------------------------------------------------- around the windows

export interface Display {
  id: number;
  bounds: Rect;
  workArea: Rect;
  scaleFactor: number;
}

/** Any of these may fail; a caller has a place to fall back to. */
export interface Screen {
  primary(): Display;
  all(): Display[];
  nearestPoint(point: Point): Display;
  matching(rect: Rect): Display;
  /** Null where the pointer's place can't be known. */
  cursor(): Promise<Point | null>;
  /** All that a display shows, as a PNG in its own pixels. Rejects where the system can't take one. */
  picture(display: Display): Promise<Uint8Array>;
  /**
   * The user picks a part of the screen in a box of the desktop's own. Answers the file of the picture, which stays the
   * user's, or null once they cancel. Rejects where the desktop has no such box.
   */
  pickPicture(): Promise<string | null>;
  readonly onChange: Listen<[change: "added" | "removed" | "changed", display: Display]>;
}

export type PowerEvent =
  | "suspend"
  | "resume"
  | "lock-screen"
  | "unlock-screen"
  | "user-did-resign-active"
  | "user-did-become-active"
  /** The computer shuts down, or the user has logged out. */
  | "shutdown";

export interface Power {
  /** Seconds since the user last touched the computer. Throws where that can't be known. */
  idleSeconds(): number;
  /** An event that this computer never sends is no mistake: it stays silent. */
  on(event: PowerEvent, listener: () => void): () => void;
  /** Keeps the display on and the computer from sleeping, as far as the system allows, until the answer is called. */
  keepAwake(): () => void;
  /** Null on mains power, and undefined when the system doesn't say. */
  batteryPercent(): Promise<number | null | undefined>;
}

export interface Sound {
  /** Plays a WAV file's bytes. Resolves when they begin to sound. */
  play(wav: Uint8Array): Promise<void>;
}

export interface Clipboard {
  writeText(text: string): Promise<void>;
  /** Puts a PNG picture alone on the clipboard. Returns false, and changes nothing, when it holds no picture. */
  writeImage(png: Uint8Array): Promise<boolean>;
}

export interface Redrawn {
  maxEdge: number;
  type: "image/png" | "image/jpeg";
  quality: number;
  /** Only this part of it, in its own pixels. */
  part?: Rect;
}

export interface Pictures {
  /** The picture in another format, and no longer than `maxEdge` on either side. Rejects when it can't be decoded. */
  redraw(picture: Uint8Array, as: Redrawn): Promise<Uint8Array>;
}

export interface Shell {
  /** Opens an address with the program the user chose for it. Rejects when that fails. */
  openExternal(url: string, options?: { activate?: boolean }): Promise<void>;
  /** Opens a file or folder with its program. */
  openPath(path: string): Promise<void>;
  /** Shows a file in the file manager. */
  reveal(path: string): Promise<void>;
}

export interface MessageOptions {
  type?: "info" | "question" | "warning" | "error";
  message: string;
  detail?: string;
  buttons?: string[];
  defaultId?: number;
  cancelId?: number;
}

export interface OpenOptions {
  title?: string;
  defaultPath?: string;
  kind: "file" | "folder" | "file-or-folder";
  multiple?: boolean;
  /** Extensions without the dot; none means every file. */
  filters?: { name: string; extensions: string[] }[];
  showHidden?: boolean;
  canCreateFolder?: boolean;
}

export interface SaveOptions {
  title?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
}

/** Boxes that ask the user. With a window they belong to it; without one they stand alone. None blocks the app. */
export interface Dialogs {
  /** Returns the index of the chosen button. */
  message(parent: AppWindow | null, options: MessageOptions): Promise<number>;
  /** Returns the chosen paths, none when the user changed their mind. */
  open(parent: AppWindow | null, options: OpenOptions): Promise<string[]>;
  /** Returns the chosen path, or null. */
  save(parent: AppWindow | null, options: SaveOptions): Promise<string | null>;
  /** Tells that a box opened or closed, and nothing of what it asks. */
  readonly onChange: Listen<[kind: "message" | "open" | "save", isOpen: boolean]>;
}

export type MenuRole =
  | "appMenu"
  | "editMenu"
  | "windowMenu"
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "showAll"
  | "quit"
  | "forceReload"
  | "toggleDevTools"
  | "toggleFullScreen"
  | "minimize"
  | "close";

export interface MenuItem {
  label?: string;
  role?: MenuRole;
  separator?: boolean;
  /** "CmdOrCtrl+Shift+`" */
  accelerator?: string;
  enabled?: boolean;
  /** False hides the item; its accelerator goes on working. */
  visible?: boolean;
  submenu?: MenuItem[];
  click?(focusedWindow: AppWindow | null, event: { byAccelerator: boolean }): void;
}

/** A choice of one among many, as a menu has them. */
export interface MenuOptions {
  title: string;
  detail: string;
  choices: readonly { label: string; key: string; menu: string }[];
}

export interface Menus {
  setApplication(items: MenuItem[]): void;
}

/** A square picture: four bytes for each pixel, red, green, blue and alpha. */
export interface IconPixels {
  size: number;
  rgba: Uint8Array;
}

export interface TrayOptions {
  /** One picture in several sizes. */
  icon: IconPixels[];
  toolTip: string;
}

export interface Tray {
  /** False while the desktop has no tray. One that appears later gets the icon by itself. */
  isShown(): boolean;
  /** The system draws it, at a right click. */
  setMenu(items: MenuItem[]): void;
  /** The point is null where the system doesn't say where the click was. */
  readonly onClick: Listen<[at: Point | null]>;
}

export interface Trays {
  create(options: TrayOptions): Tray;
}

export interface Shortcuts {
  /** A key that works whichever app is in front. False when another program holds it. */
  register(accelerator: string, pressed: () => void): Promise<boolean>;
  unregister(accelerator: string): void;
  /** False where the keys work only while a window of the app has the keyboard. */
  areGlobal(): Promise<boolean>;
}

export interface SystemNotification {
  title: string;
  body: string;
  silent?: boolean;
  /** Left out where the system draws no buttons. */
  button?: { label: string; click(): void };
}

export interface Notifications {
  isSupported(): boolean;
  show(notification: SystemNotification, onClick: () => void): void;
  /** What the system has decided. It asks the user only when `request` is true and it has not asked before. */
  settings(options: { request: boolean }): Promise<NotificationSettings>;
}

export interface NotificationSettings {
  status: "not-determined" | "denied" | "authorized" | "provisional" | "ephemeral" | "unknown";
  allowed: boolean;
  banners: boolean;
  sound: boolean;
}

export type MediaAccess = "granted" | "denied" | "not-determined" | "restricted" | "unknown";

export interface Permissions {
  mediaAccess(media: "microphone" | "screen"): MediaAccess;
  /** Lets the system ask the user, when it has not asked yet. */
  askForMicrophone(): Promise<boolean>;
}
