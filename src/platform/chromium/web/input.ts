/** Turns what the user did in a viewer into the browser's own input. */
import { setTimeout as sleep } from "node:timers/promises";
import type {
  Modifiers,
  ViewInput,
  ViewKey,
  ViewMouse,
  ViewWheel,
} from "../../../common/contract/records/web-view.ts";
import { strokeOf } from "../../../common/rules/strokes.ts";
import type { Os } from "../../desktop.ts";
import type { Parameters, Session } from "../devtools.ts";

const BUTTONS = ["left", "middle", "right", "back", "forward"];
/** The buttons by their bit in `buttons`. */
const HELD_BUTTONS = ["left", "right", "middle"];
const MOUSE_TYPES = { mousedown: "mousePressed", mouseup: "mouseReleased", mousemove: "mouseMoved" };
/** How long a page may take to show where files are dropped. */
const DROP_ZONE_MS = 100;
/** A page that hangs answers nothing, and must not be sent every move of the pointer meanwhile. */
const MOST_UNANSWERED = 200;

/** On a Mac the system turns these keys into editing commands, so a browser without a window never does. */
const MAC_COMMANDS: Record<string, string> = {
  "Meta+a": "selectAll",
  "Meta+c": "copy",
  "Meta+v": "paste",
  "Meta+x": "cut",
  "Meta+z": "undo",
  "Meta+Shift+z": "redo",
  "Meta+backspace": "deleteToBeginningOfLine",
  "Meta+arrowleft": "moveToLeftEndOfLine",
  "Meta+arrowright": "moveToRightEndOfLine",
  "Meta+Shift+arrowleft": "moveToLeftEndOfLineAndModifySelection",
  "Meta+Shift+arrowright": "moveToRightEndOfLineAndModifySelection",
  "Alt+backspace": "deleteWordBackward",
  "Alt+arrowleft": "moveWordLeft",
  "Alt+arrowright": "moveWordRight",
  "Alt+Shift+arrowleft": "moveWordLeftAndModifySelection",
  "Alt+Shift+arrowright": "moveWordRightAndModifySelection",
};
const COMMAND_LETTERS = { cut: "x", copy: "c", paste: "v", selectAll: "a" };

export type PageInput = ReturnType<typeof createPageInput>;

/** With `keepsDrags`, the browser has a window, and the user drags things in that. */
export function createPageInput(session: Session, { os, keepsDrags }: { os: Os; keepsDrags: boolean }) {
  let unanswered = 0;
  /** What the page's own drag carries. The browser would hand it to the system, which has no window to show it in. */
  let dragged: unknown = null;
  let lastSent: Promise<unknown> = Promise.resolve();

  function send(method: string, parameters: Parameters): void {
    if (unanswered >= MOST_UNANSWERED) return;
    unanswered++;
    const answered = () => unanswered--;
    lastSent = session.send(method, parameters).then(answered, answered);
  }

  function key(event: ViewKey): void {
    const isDown = event.type === "keydown";
    const text = isDown ? textOf(event, os) : "";
    const command = isDown && os === "darwin" ? MAC_COMMANDS[macChord(event)] : undefined;
    send("Input.dispatchKeyEvent", {
      type: text ? "keyDown" : isDown ? "rawKeyDown" : "keyUp",
      text,
      key: event.key,
      code: event.code,
      windowsVirtualKeyCode: event.keyCode,
      location: event.location,
      isKeypad: event.location === 3,
      autoRepeat: event.repeat,
      modifiers: bitsOf(event),
      commands: command ? [command] : [],
    });
  }

  function press(name: string, keyCode: number, held: Partial<Modifiers> = {}): void {
    const code = name.length === 1 ? `Key${name.toUpperCase()}` : name;
    const none = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
    key({ type: "keydown", key: name, code, keyCode, location: 0, repeat: false, ...none, ...held });
  }

  function mouse(event: ViewMouse): void {
    const { type, x, y, buttons } = event;
    const place = { x, y, modifiers: bitsOf(event) };
    if (dragged) {
      const drops = type === "mouseup";
      send("Input.dispatchDragEvent", { ...place, type: drops ? "drop" : "dragOver", data: dragged });
      if (drops) dragged = null;
      return;
    }
    const held = HELD_BUTTONS.find((_, bit) => buttons & (1 << bit));
    const button = (type === "mousemove" ? held : BUTTONS[event.button]) ?? "none";
    send("Input.dispatchMouseEvent", {
      ...place,
      type: MOUSE_TYPES[type],
      button,
      buttons,
      clickCount: event.detail,
    });
  }

  session.on("Input.dragIntercepted", ({ data }) => {
    dragged = data;
    send("Input.dispatchDragEvent", { type: "dragEnter", x: -1, y: -1, data });
  });
  if (!keepsDrags) send("Input.setInterceptDrags", { enabled: true });

  return {
    key,
    mouse,
    /** Resolves when the page has handled the input so far. */
    delivered: () => lastSent,
    wheel(event: ViewWheel): void {
      const { x, y, deltaX, deltaY } = event;
      send("Input.dispatchMouseEvent", {
        type: "mouseWheel",
        x,
        y,
        deltaX,
        deltaY,
        modifiers: bitsOf(event),
      });
    },
    /** The page hears of the files only when they are dropped, and many pages then first show where to drop them. */
    async dropFiles({ files, x, y, ...held }: ViewInput & { type: "drop-files" }): Promise<void> {
      const drag = { x, y, modifiers: bitsOf(held), data: { items: [], files, dragOperationsMask: 1 } };
      for (const type of ["dragEnter", "dragOver"]) {
        send("Input.dispatchDragEvent", { type, ...drag });
        // A busy page hears of it late.
        await lastSent;
        await sleep(DROP_ZONE_MS);
      }
      send("Input.dispatchDragEvent", { type: "drop", ...drag });
    },
    compose: (text: string) =>
      send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length }),
    insert: (text: string) => send("Input.insertText", { text }),
    /** Sends an editing command as its usual key, since editors and the PDF viewer listen for that. */
    command(name: keyof typeof COMMAND_LETTERS): void {
      const letter = COMMAND_LETTERS[name];
      press(letter, letter.toUpperCase().charCodeAt(0), { [os === "darwin" ? "metaKey" : "ctrlKey"]: true });
    },
    /** An open picker takes this key, so the page never sees it. */
    closePicker: () => press("Escape", 27),
  };
}

/** On a Mac, Alt writes the third sign of a key. */
function textOf(event: ViewKey, os: Os): string {
  const { key } = event;
  const { control, meta, alt } = strokeOf(event, os);
  if (control || meta || (alt && os !== "darwin")) return "";
  if (key === "Enter") return "\r";
  return [...key].length === 1 ? key : "";
}

function macChord(event: ViewKey): string {
  const { key, meta, alt, shift } = strokeOf(event, "darwin");
  return [meta && "Meta", alt && "Alt", shift && "Shift", key.toLowerCase()].filter(Boolean).join("+");
}

function bitsOf({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number {
  return (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}
