/**
 * Which key was pressed, on any keyboard. A shortcut goes by the letter that its key writes, so Ctrl+Z lies under the Z of
 * a German keyboard too, and by the key's place where it writes no Latin letter: Ctrl+W is Ctrl+Ц on a Russian one.
 */

/** A DOM event, or as much of one as was sent on. */
export interface KeyEvent {
  key: string;
  code?: string;
  keyCode?: number;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  isComposing?: boolean;
}

export interface Stroke {
  /** "w", "1", "-", or the name of a key that writes nothing, such as "Enter". */
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  /** False where Shift only served to write the sign: "+" needs it on some keyboards, and the digits on others. */
  shift: boolean;
  /** Command on a Mac, Control elsewhere, and not the other one of the two. */
  command: boolean;
  /** The key belongs to an accent or to a word that an input method is writing, so no shortcut may act on it. */
  isComposing: boolean;
}

/** Where a US keyboard has these marks. */
export const MARK_PLACES: Record<string, string> = {
  "`": "Backquote",
  "-": "Minus",
  "=": "Equal",
  ",": "Comma",
  ".": "Period",
  "/": "Slash",
  ";": "Semicolon",
  "'": "Quote",
  "[": "BracketLeft",
  "]": "BracketRight",
  "\\": "Backslash",
};

const MARKS = new Map(Object.entries(MARK_PLACES).map(([mark, place]) => [place, mark]));
/** The marks of our shortcuts. They come before digits: a French keyboard writes "-" with the key of the 6. */
const SHORTCUT_MARK = /^[-+=,`\\]$/;
/** Many keyboards write "`" and "\" only as an accent or with AltGr, so there the keys of these places stand for them. */
const PLACE_STANDS = /^(?:Backquote|Backslash)$/;
const OTHER_SCRIPT = /^(?!\p{Script=Latin}|\p{Script=Common})\p{L}/u;
const INPUT_METHOD_KEY = 229;

export function strokeOf(event: KeyEvent, os: string): Stroke {
  // When somebody picks one of a field's suggestions, the browser tells of a key that has no name.
  const { key = "", shiftKey, isComposing = false, keyCode } = event;
  const none = { ctrlKey: false, metaKey: false, altKey: false };
  const { ctrlKey, metaKey, altKey } = writesThirdSign(event, os) ? none : event;
  const isShortcut = ctrlKey || metaKey || (altKey && os !== "darwin");
  const name = isShortcut ? shortcutName(event) : lowerCase(key);
  return {
    key: name,
    control: ctrlKey,
    meta: metaKey,
    alt: altKey,
    shift: shiftKey && !(name === key && /^[^\p{L}\s]$/u.test(key)),
    command: commandIsHeld({ ctrlKey, metaKey }, os),
    isComposing: isComposing || keyCode === INPUT_METHOD_KEY || (key === "Dead" && !isShortcut),
  };
}

/** Whether Command is held on a Mac, or Control elsewhere. It serves clicks too. */
export function commandIsHeld(held: Pick<KeyEvent, "ctrlKey" | "metaKey">, os: string): boolean {
  return os === "darwin" ? held.metaKey && !held.ctrlKey : held.ctrlKey && !held.metaKey;
}

/** A shortcut as it is recorded. It names the key by its place, so it outlives a change of the keyboard's layout. */
export function chordOf({ code = "", metaKey, ctrlKey, altKey, shiftKey }: KeyEvent) {
  return { code, meta: metaKey, ctrl: ctrlKey, alt: altKey, shift: shiftKey };
}

/** AltGr, which writes a key's third sign, can come as Control and Alt. */
function writesThirdSign({ key, ctrlKey, altKey }: KeyEvent, os: string): boolean {
  if (os === "darwin" || !ctrlKey || !altKey) return false;
  return key === "Dead" || ([...key].length === 1 && !/^[a-z\d]$/i.test(key) && !OTHER_SCRIPT.test(key));
}

function shortcutName({ key, code = "", keyCode = 0 }: KeyEvent): string {
  if (SHORTCUT_MARK.test(key)) return key;
  // The browser gives letters and digits a code that holds in every script: "W" for "ц", and for the "'" in its place on
  // a Hebrew keyboard, but not for the one of a Dvorak keyboard.
  const letter = String.fromCharCode(keyCode);
  if (/^[A-Z\d]$/.test(letter)) return letter.toLowerCase();
  if (OTHER_SCRIPT.test(key) || PLACE_STANDS.test(code) || key === "Process")
    return MARKS.get(code) ?? lowerCase(code.replace(/^(?:Key|Digit)/, ""));
  return lowerCase(key);
}

function lowerCase(key: string): string {
  return [...key].length === 1 ? key.toLowerCase() : key;
}
