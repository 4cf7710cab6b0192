/** The large dialog in which a picture is taken or marked. */
import "./capture.css";
import { type DialogAction, dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";

interface SheetParts {
  title: string;
  tools?: HTMLElement[];
  picture: HTMLElement;
  done?: DialogAction;
}

export type Sheet = ReturnType<typeof openSheet>;

export function openSheet({ title, tools = [], picture, done }: SheetParts) {
  const lifetime = new AbortController();
  const { promise: result, resolve } = Promise.withResolvers<string>();
  const hint = h("span", { class: "agent-capture__hint", role: "status" });
  const stage = h("div", { class: "agent-capture__stage" }, picture);
  const { el, scrim, buttons, close } = dialog.open({
    title,
    buttons: [{ label: "Cancel", cancel: true }, ...(done ? [done] : [])],
    onClose() {
      lifetime.abort();
      resolve("");
    },
  });
  scrim.classList.add("agent-capture");
  scrim.addEventListener("pointerdown", ({ target }) => target === scrim && buttons[0]!.click());
  buttons[0]!.before(...tools, hint);
  el.append(stage);
  el.tabIndex = -1;
  el.focus();

  return {
    card: el,
    stage,
    hint,
    buttons,
    /** The file to attach; empty when the sheet closed without one. */
    result,
    closed: lifetime.signal,
    finish(path = ""): void {
      resolve(path);
      close();
    },
  };
}

/** Rejects with `failure` when the browser gives no picture. */
export async function encode(canvas: HTMLCanvasElement, type: string, failure: string): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.92));
  if (!blob) throw new Error(failure);
  return new Uint8Array(await blob.arrayBuffer());
}

/** Resolves to the file's path, or rejects with the reason. */
export async function savePicture(name: string, bytes: Uint8Array): Promise<string> {
  const saved = await window.zpAgent.saveDroppedFile({ name, bytes });
  if (!saved.ok) throw new Error(saved.error || "it could not be saved");
  return saved.path;
}
