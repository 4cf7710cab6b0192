/** Hands what the user does in the web view element to the page that it shows. */
import type { Modifiers, Pasted, ViewKey, ViewMouse } from "../../../common/contract/records/web-view.ts";
import { type Stroke, strokeOf } from "../../../common/rules/strokes.ts";
import type { Stage } from "./stage.ts";

const LINE_HEIGHT = 40;

export function forwardPointer(stage: Stage): void {
  const { surface, keys, send } = stage;
  const place = (event: MouseEvent) => {
    const { left, top } = surface.getBoundingClientRect();
    return {
      x: (event.clientX - left) * stage.zoom,
      y: (event.clientY - top) * stage.zoom,
      ...modifiers(event),
    };
  };
  const mouse = (type: ViewMouse["type"], event: MouseEvent): ViewMouse => {
    const { button, buttons, detail } = event;
    return { type, button, buttons, detail, ...place(event) };
  };

  // A drag that leaves the element goes on selecting or scrolling.
  surface.addEventListener("pointerdown", ({ pointerId }) => surface.setPointerCapture(pointerId));
  surface.addEventListener("mousedown", (event) => {
    event.preventDefault();
    keys.focus({ preventScroll: true });
    send(mouse("mousedown", event));
  });
  surface.addEventListener("mouseup", (event) => send(mouse("mouseup", event)));
  surface.addEventListener("mousemove", (event) => send(mouse("mousemove", event)));
  surface.addEventListener("mouseleave", (event) => send({ ...mouse("mousemove", event), x: -1, y: -1 }));
  surface.addEventListener("contextmenu", take);
  surface.addEventListener("dragover", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    take(event);
    event.dataTransfer.dropEffect = "copy";
  });
  surface.addEventListener("drop", (event) => {
    take(event);
    const files = [...(event.dataTransfer?.files ?? [])].map(window.zpWebView.filePath).filter(Boolean);
    if (files.length > 0) send({ type: "drop-files", files, ...place(event) });
  });
  surface.addEventListener(
    "wheel",
    (event) => {
      take(event);
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? stage.zoom : LINE_HEIGHT;
      send({ type: "wheel", deltaX: event.deltaX * unit, deltaY: event.deltaY * unit, ...place(event) });
    },
    { passive: false },
  );
}

/** `isTaken` acts on keys for something that lies over the page, and says whether a key was one. */
export function forwardKeyboard({ keys, send }: Stage, isTaken: (event: KeyboardEvent) => boolean): void {
  let followsAccent = false;
  const onKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    const os = navigator.platform.startsWith("Mac") ? "darwin" : "";
    const stroke = strokeOf(event, os);
    if (event.type === "keydown") {
      const writes = [...event.key].length === 1;
      // After an accent's key the event names the bare letter. So the field takes the key, and gets the
      // letter with its accent.
      const isAccented = followsAccent && writes;
      if (writes || event.key === "Dead") followsAccent = event.key === "Dead";
      if (isAccented || isPaste(stroke)) return;
    }
    if (stroke.isComposing) return;
    event.preventDefault();
    if (isTaken(event)) return;
    // Tab belongs to the page, so this is the way out for somebody without a mouse, as in a browser.
    if (event.key === "F6") return keys.blur();
    const { key, code, keyCode, location, repeat } = event;
    send({ type: event.type as ViewKey["type"], key, code, keyCode, location, repeat, ...modifiers(event) });
  };
  const insert = (text: string) => {
    keys.value = "";
    send(text ? { type: "insert", text } : { type: "compose", text });
  };

  keys.addEventListener("keydown", onKey);
  keys.addEventListener("keyup", onKey);
  keys.addEventListener("compositionupdate", ({ data }) => send({ type: "compose", text: data }));
  keys.addEventListener("compositionend", ({ data }) => insert(data));
  // Text that comes without a key: from a picker of signs, or from dictation.
  keys.addEventListener("input", (event) => !event.isComposing && keys.value && insert(keys.value));
  keys.addEventListener("paste", async (event) => {
    take(event);
    if (event.clipboardData) send({ type: "paste", ...(await pasted(event.clipboardData)) });
  });
}

async function pasted(data: DataTransfer): Promise<Pasted> {
  const [text, html] = [data.getData("text/plain"), data.getData("text/html")];
  const picture = [...data.files].find(({ type }) => type === "image/png");
  return { text, html, png: picture ? (await picture.bytes()).toBase64() : "" };
}

/** Such a key is left to the browser, which gives the clipboard only to our own page, in a `paste` event. */
function isPaste({ key, command, alt, shift }: Stroke): boolean {
  return (command && !alt && key === "v") || (shift && key === "Insert");
}

function modifiers({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): Modifiers {
  return { altKey, ctrlKey, metaKey, shiftKey };
}

function take(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
