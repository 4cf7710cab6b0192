/**
 * The keyboard of a page whose window lies inside the app's: which keys are the page's, and which are the app's. The page's
 * browser can't see whether its window has the keyboard, so it is told.
 */
import type { Extensions, XEvent } from "x11";
import type { KeyPattern } from "../keys.ts";
import { cardinals, type XConnection } from "./connection.ts";
import { LOCKS } from "./grab-key.ts";
import { type Keyboard, modifierMask, readKeyboard } from "./keyboard.ts";
import { hasKeyboard } from "./window-hints.ts";

interface Around {
  x: XConnection;
  /** Null on an old server. */
  input: Extensions["xinput"] | null;
  appKeys(): readonly KeyPattern[];
  /** The number of the user's layout that is on. */
  layout(): number;
}

/** The page's own window, and the two of ours that lie around it. */
interface Windows {
  page: number;
  /**
   * Has the keyboard for the page. The page's own window can't: a window manager such as sway's knows it as another
   * program's, and takes the keyboard back at once.
   */
  holder: number;
  /** Takes the keys that aren't the page's. */
  box: number;
}

const ANY_KEY = 0;
export const ANY_MODIFIER = 0x8000;
export const WAITS = 0;
export const GOES_ON = 1;
const KEYS_GO_ON = 3;
/** The type of an event that tells of a release. */
const KEY_RELEASED = 3;
const ALL_KEYBOARDS = 1;
/** How long the press of a key that repeats may come after its release. The server sends both at once. */
const REPEAT_MS = 10;
/** Sends an event to the program that has made the window, and to nobody who only watches it. */
const TO_OWNER = 0;
/** Details of a focus event: the focus came from outside the window, and not from a window in it. */
const FROM_OUTSIDE = [0, 3];
/** The focus went from a window in it to one outside. */
const TO_OUTSIDE = [1, 4];
export const TO_ELSEWHERE = 3;
/** The mode of an event that tells of a program which takes all keys or presses for a while, such as a menu. */
const GRABBED = 1;
const TO_PARENT = 2;
const TO_POINTER = 1;
const WAY_OUT = "Escape";
/** Where a key's event has the layout that it was typed in. */
const [STATE_AT, LAYOUT_BIT] = [28, 13];
const MODIFIERS = modifierMask({ shift: true, control: true, alt: true, meta: true });

export class PageKeyboard {
  readonly #around: Around;
  readonly #window: number;
  readonly #holder: number;
  readonly #box: number;
  /** The user has pressed Escape to leave full screen. */
  readonly #escaped: () => void;
  /** The window around the page, or 0 for none. */
  #parent = 0;
  #hasKeyboard = false;
  #isFullScreen = false;
  /** The keycode of Escape, and whether the press that has led out of full screen still lasts. */
  #escape: number | null = null;
  #isEscapeHeld = false;
  #escapeReleasedAt = 0;
  /** The release of a key that the window which it is for hasn't heard of yet. */
  #released: { event: XEvent; window: number } | null = null;
  #releaseLimit: NodeJS.Timeout | undefined;
  /** The keycode of the app's key that was pressed with a modifier, until that is let go. */
  #keptFor = 0;
  #isModifier: Keyboard["isModifier"] = () => false;
  /** The presses of modifiers that are held while the user types in the app, by their keycodes. */
  readonly #lent = new Map<number, XEvent>();

  constructor(around: Around, { page, holder, box }: Windows, escaped: () => void) {
    this.#around = around;
    this.#window = page;
    this.#holder = holder;
    this.#box = box;
    this.#escaped = escaped;
    void this.#takeAllKeys();
  }

  /** The page lies in this window now, or in none. */
  enter(parent: number): void {
    this.#parent = parent;
  }

  async set(on: boolean): Promise<void> {
    if (on === this.#hasKeyboard || (on && !this.#parent)) return;
    this.#hasKeyboard = on;
    const { x } = this.#around;
    if (on) {
      this.focus();
      this.#forgetLent();
      // At once, since the user may be typing already.
      x.send((client) => client.UngrabKey(this.#box, ANY_KEY, ANY_MODIFIER));
      await this.#takeAppKeys();
    } else {
      const parent = this.#parent;
      void this.#takeAllKeys();
      const isFocused = await hasKeyboard(x, this.#holder);
      if (this.#hasKeyboard) return;
      if (isFocused) giveKeyboard(x, parent, TO_POINTER, parent);
      this.#deactivate();
    }
  }

  async setFullScreen(on: boolean): Promise<void> {
    this.#isFullScreen = on;
    this.#escape ??= (await readKeyboard(this.#around.x)).keycodeOf(WAY_OUT);
    if (this.#hasKeyboard) await this.#takeAppKeys();
  }

  focus(): void {
    giveKeyboard(this.#around.x, this.#holder, TO_PARENT, this.#parent);
    this.#activate();
  }

  hear(event: XEvent): void {
    const { wid, name, mode, detail } = event;
    const isKey = /^Key(?:Press|Release)$/.test(name);
    if (wid === this.#box && isKey) {
      this.#keepModifiers(event);
      if (!this.#leadsOut(event)) this.#passToApp(event);
    } else if (wid === this.#holder && isKey) {
      this.#pass(event, this.#window);
    } else if (wid === this.#window && name === "XIKeyRelease") {
      this.#letGo(event);
    } else if (wid === this.#box && name === "EnterNotify") {
      this.#activate();
    } else if (wid === this.#box && name === "LeaveNotify") {
      if (!this.#hasKeyboard && mode !== GRABBED) this.#deactivate();
    } else if (wid === this.#parent && name === "FocusIn") {
      if (this.#hasKeyboard && FROM_OUTSIDE.includes(detail)) this.focus();
    } else if (wid === this.#parent && name === "FocusOut") {
      if (TO_OUTSIDE.includes(detail) && mode !== GRABBED) this.#deactivate();
    }
  }

  /**
   * Keeps the keyboard until a modifier is let go that was held with one of the app's keys. The server would
   * give the keyboard back to the page as soon as the key itself is let go. The app would never hear of the
   * modifier, whose release opens the chat that was switched to. The next keys wait until this is arranged,
   * as somebody may let go of all before.
   */
  #keepModifiers(event: XEvent): void {
    const { name, keycode, buttons, time } = event;
    const { x, input } = this.#around;
    // The modifiers held before this event. A letter that was held down may be let go first.
    const held = buttons & MODIFIERS;
    const isLast = this.#isModifier(keycode) && (held & (held - 1)) === 0;
    if (name === "KeyPress" && held && this.#hasKeyboard) {
      this.#keptFor = keycode;
      x.send((client) => client.GrabKeyboard(this.#box, 0, 0, GOES_ON, GOES_ON, () => true));
    } else if (name === "KeyPress" && input && !this.#hasKeyboard && this.#isModifier(keycode)) {
      this.#lend(event);
    } else if (name === "KeyPress") {
      x.send((client) => client.AllowEvents(KEYS_GO_ON, time));
    } else if (this.#keptFor && (isLast || !held)) {
      this.#keptFor = 0;
      x.send((client) => client.UngrabKeyboard(0));
    }
  }

  /**
   * Gives the keyboard back while a modifier is held and the user types in the app. Otherwise the window manager
   * would never hear of Alt+Tab and the like. The release then goes to the page under the pointer, where it is
   * listened for.
   */
  #lend(press: XEvent): void {
    const { x, input } = this.#around;
    this.#lent.set(press.keycode, press);
    x.send((client) => {
      input?.XISelectEvents(this.#window, { deviceId: ALL_KEYBOARDS, mask: ["KeyRelease"] });
      client.UngrabKeyboard(0);
    });
  }

  /** Tells the app that a modifier was let go. */
  #letGo({ detail, time, mods }: XEvent): void {
    const press = this.#lent.get(detail);
    if (!press) return;
    this.#lent.delete(detail);
    const rawData = Buffer.from(press.rawData);
    rawData[0] = KEY_RELEASED;
    rawData.writeUInt32LE(time, 4);
    rawData.writeUInt16LE(mods.effective, 28);
    this.#passRelease();
    passOn(this.#around.x, { rawData }, this.#parent);
    if (this.#lent.size === 0) this.#forgetLent();
  }

  #forgetLent(): void {
    const { x, input } = this.#around;
    this.#lent.clear();
    x.send(() => input?.XISelectEvents(this.#window, { deviceId: ALL_KEYBOARDS, mask: [] }));
  }

  /**
   * Whether this event belongs to a press of Escape that leaves full screen. While the key is held it
   * repeats, as a release and a press of the same moment, and none of these is meant for the app.
   */
  #leadsOut({ name, keycode, time }: XEvent): boolean {
    if (keycode !== this.#escape) return false;
    if (name === "KeyRelease") {
      this.#escapeReleasedAt = time;
      return this.#isEscapeHeld;
    }
    if (this.#isEscapeHeld && time === this.#escapeReleasedAt) return true;
    this.#isEscapeHeld = this.#isFullScreen;
    if (this.#isFullScreen) this.#escaped();
    return this.#isFullScreen;
  }

  /** Of a key that the box has taken, the server doesn't tell in which layout it was typed. */
  #passToApp(event: XEvent): void {
    const rawData = Buffer.from(event.rawData);
    rawData.writeUInt16LE(rawData.readUInt16LE(STATE_AT) | (this.#around.layout() << LAYOUT_BIT), STATE_AT);
    this.#pass({ ...event, rawData }, this.#parent);
  }

  /**
   * Passes on a key. One that is held repeats, as a release and a press of the same moment. Nobody must hear of that
   * release, or each repeat would count as a key of its own.
   */
  #pass(event: XEvent, window: number): void {
    const { name, keycode, time } = event;
    const before = this.#released?.event;
    if (before?.keycode === keycode && before.time === time) this.#released = null;
    this.#passRelease();
    if (name === "KeyPress") passOn(this.#around.x, event, window);
    else {
      this.#released = { event, window };
      this.#releaseLimit = setTimeout(() => this.#passRelease(), REPEAT_MS);
    }
  }

  #passRelease(): void {
    clearTimeout(this.#releaseLimit);
    if (this.#released) passOn(this.#around.x, this.#released.event, this.#released.window);
    this.#released = null;
  }

  /**
   * Tells the browser that its window has the keyboard, which it can't see for itself. It hears so as soon as the
   * pointer comes, and not only at a press. It tells the frames of other sites, and these hear of it so late that
   * they would close the list which the press has opened.
   */
  #activate(): void {
    const wid = this.#window;
    const event = { name: "FocusIn", wid, detail: TO_ELSEWHERE };
    this.#around.x.send((client) => client.SendEvent(wid, 0, TO_OWNER, event));
  }

  /** Tells the browser that the keyboard is elsewhere. While the pointer was there, it would not believe that. */
  #deactivate(): void {
    const wid = this.#window;
    const gone = { wid, detail: TO_ELSEWHERE, x: -1, y: -1 };
    this.#around.x.send((client) => {
      client.SendEvent(wid, 0, TO_OWNER, { name: "FocusOut", ...gone });
      client.SendEvent(wid, 0, TO_OWNER, { name: "LeaveNotify", ...gone, sameScreenFocus: 1 });
    });
  }

  /**
   * While the window around this one has the keyboard, the server gives keys to whatever lies under the
   * pointer. So the box takes those keys, and they are passed on to where the user types.
   */
  async #takeAllKeys(): Promise<void> {
    const { x } = this.#around;
    x.send((client) => {
      client.UngrabKey(this.#box, ANY_KEY, ANY_MODIFIER);
      client.GrabKey(this.#box, 0, ANY_MODIFIER, ANY_KEY, GOES_ON, GOES_ON, () => true);
    });
    this.#isModifier = (await readKeyboard(x)).isModifier;
  }

  async #takeAppKeys(): Promise<void> {
    const { x, appKeys } = this.#around;
    const keyboard = await readKeyboard(x);
    this.#isModifier = keyboard.isModifier;
    if (!this.#hasKeyboard) return;
    x.send((client) => {
      if (!this.#isFullScreen && this.#escape !== null)
        client.UngrabKey(this.#box, this.#escape, ANY_MODIFIER);
      for (const pattern of [...appKeys(), ...(this.#isFullScreen ? [{ key: WAY_OUT }] : [])]) {
        for (const keycode of keyboard.keycodesOf(pattern.key ?? ""))
          for (const lock of LOCKS)
            client.GrabKey(this.#box, 0, modifierMask(pattern) | lock, keycode, GOES_ON, WAITS, () => true);
      }
    });
  }
}

/**
 * Gives the keyboard to the app's window, or to one in it. From then on, the server ignores whoever gives it to another
 * window with an earlier time. i3 does that with the time of the last event that it has heard of. So it gets a new one,
 * by a change of a property that nobody reads.
 */
function giveKeyboard(x: XConnection, window: number, revertTo: number, appWindow: number): void {
  x.send((client) => client.SetInputFocus(window, revertTo));
  void x.writeProperty(appWindow, "_TAMSEL_TIME", { type: "CARDINAL", format: 32, data: cardinals() });
}

/** Passes a key, or a move of the pointer, on to the program that has made this window. */
export function passOn(x: XConnection, { rawData }: Pick<XEvent, "rawData">, window: number): void {
  const event = Buffer.from(rawData);
  event.writeUInt32LE(window, 12);
  event.writeUInt32LE(0, 16);
  x.send((client) => client.SendEvent(window, 0, TO_OWNER, event));
}
