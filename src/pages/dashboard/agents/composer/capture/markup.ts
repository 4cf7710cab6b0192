/** A screenshot is shown for marking before it is attached. */

import { baseName } from "../../../../../common/rules/preview/file-kinds.ts";
import { h, setText } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { command } from "../../../../shared/key-presses.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { here } from "../../../../shared/platform-words.ts";
import { flashNote } from "../../model/notes.ts";
import type { Pane } from "../../model/panes.ts";
import { addAttachments, attachmentAt, sameChatIn } from "../files/attaching.ts";
import { Marks } from "./marks.ts";
import { encode, openSheet, type Sheet, savePicture } from "./sheet.ts";

export async function takeScreenshot(pane: Pane): Promise<void> {
  const isSameChat = sameChatIn(pane);
  const shot = await answerOf(window.zpAgent.captureScreenshot());
  if (!shot.ok) return flashNote(shot.error ?? "", "error");
  const path = await new Markup(shot.path).open();
  if (!path) return;
  const file = await attachmentAt(path);
  if (!isSameChat())
    return flashNote("The chat changed while you were marking, so the screenshot was not added.");
  addAttachments(pane, [file]);
  flashNote("Screenshot added to the prompt.");
}

class Markup {
  readonly #path: string;
  readonly #marks = new Marks(() => this.#sync());
  readonly #tools = {
    pen: this.#tool("pencil", "Draw", "", () => (this.#penIsOn = !this.#penIsOn)),
    undo: this.#tool("undo", "Undo", "⌘Z", () => this.#marks.strokes.pop()),
    clear: this.#tool("eraser", "Clear all marks", "", () => this.#marks.strokes.splice(0)),
    copy: this.#tool("copy", "Copy", "⌘C", () => this.#finish(() => this.#copy(), "copy the screenshot")),
  };
  readonly #sheet: Sheet;
  #penIsOn = true;
  #isLoaded = false;
  #isSaving = false;

  constructor(path: string) {
    const act = () => this.#finish(() => this.#fileToAttach(), "add the marked screenshot").then(() => false);
    this.#path = path;
    this.#sheet = openSheet({
      title: "Mark the screenshot",
      tools: Object.values(this.#tools),
      picture: h("div", { class: "agent-capture__frame" }, this.#marks.picture, this.#marks.surface),
      done: { label: "Done", primary: true, default: true, act },
    });
  }

  /** Resolves to the file to attach, or to nothing. */
  open(): Promise<string> {
    const { closed: signal, result, finish } = this.#sheet;
    window.addEventListener("keydown", (event) => this.#onKey(event), { capture: true, signal });
    this.#sync();
    this.#load().catch(() => {
      if (!signal.aborted) flashNote("Could not open the screenshot to mark it.", "error");
      finish();
    });
    return result;
  }

  async #load(): Promise<void> {
    const { stage, closed: signal } = this.#sheet;
    const found = await window.zpAgent.pictureAddress({ path: this.#path });
    if (!found.ok) throw new Error(found.error);
    this.#marks.picture.src = found.url;
    await this.#marks.picture.decode();
    this.#isLoaded = true;
    this.#marks.fitInto(stage);
    window.addEventListener("resize", () => this.#marks.fitInto(stage), { signal });
    this.#sync();
  }

  #onKey(event: KeyboardEvent): void {
    const button = (command("z")(event) && this.#tools.undo) || (command("c")(event) && this.#tools.copy);
    if (!button) return;
    event.preventDefault();
    event.stopPropagation();
    button.click();
  }

  /** After a failure the marks stay, for another try. */
  async #finish(work: () => Promise<string>, doing: string): Promise<void> {
    this.#isSaving = true;
    this.#sync();
    await work().then(this.#sheet.finish, (error: Error) =>
      flashNote(`Could not ${doing}: ${error.message}`, "error"),
    );
    this.#isSaving = false;
    this.#sync();
  }

  async #fileToAttach(): Promise<string> {
    if (this.#marks.strokes.length === 0) return this.#path;
    return savePicture(
      `${baseName(this.#path).replace(/^\d+-|\.[^.]*$/g, "")}-marked.png`,
      await this.#png(),
    );
  }

  async #copy(): Promise<string> {
    const path = await this.#fileToAttach();
    const copied = await window.zpAgent.copyImage(await this.#png());
    if (!copied.ok) throw new Error(copied.error || "it could not be copied");
    return path;
  }

  #png(): Promise<Uint8Array> {
    return encode(this.#marks.flattened(), "image/png", "the picture could not be drawn");
  }

  #sync(): void {
    const { pen, undo, clear, copy } = this.#tools;
    const { hint, buttons, card } = this.#sheet;
    const marks = this.#marks;
    pen.ariaPressed = String(this.#penIsOn);
    for (const button of [undo, clear]) button.disabled = this.#isSaving || marks.strokes.length === 0;
    copy.disabled = this.#isSaving || !this.#isLoaded;
    for (const button of buttons) button.disabled = this.#isSaving;
    if (card.querySelector(":focus:disabled")) card.focus();
    setText(buttons[1]!.firstChild, this.#isSaving ? "Saving…" : "Done");
    setText(hint, this.#penIsOn ? "Draw around the part you mean" : "Turn on the pencil to draw");
    marks.canDraw = this.#penIsOn && !copy.disabled;
    marks.surface.classList.toggle("is-pen", this.#penIsOn);
    if (this.#isLoaded) marks.redraw();
  }

  #tool(icon: IconName, label: string, keys: string, act: () => unknown): HTMLButtonElement {
    const tip = keys ? `${label} (${here(keys)})` : label;
    const click = () => {
      act();
      this.#sync();
    };
    return h(
      "button",
      { type: "button", class: "t-icon-btn", "aria-label": label, "data-tip": tip, click },
      iconElement(icon),
    );
  }
}
