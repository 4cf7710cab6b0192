/** One attached file, alike in the composer and in a sent message. */
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import {
  isAudioFile,
  isImageFile,
  isSavedPaste,
} from "../../../../../common/rules/composer/attachment-kinds.ts";
import { extension } from "../../../../../common/rules/preview/file-kinds.ts";
import { pathBase } from "../../../../../common/rules/projects/folder-path.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { commandHeld } from "../../../../shared/key-presses.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { previewColumn } from "../../model/preview/column.ts";

const EXCERPT_CHARS = 4000;
const MAX_EXCERPTS = 64;

/** The first words of saved pastes, by path. A saved paste never changes. */
const excerpts = ownState(() => ({ byPath: new Map<string, string>() }));

export function attachmentTile({ path, name: given }: Attachment, onRemove?: () => void): HTMLElement {
  // Anybody may have written a chat's file, and an agent is told the file by its path.
  const name = isSavedPaste(path) ? given : pathBase(path);
  const face = h("button", {
    type: "button",
    class: "agent-tile__face",
    "data-tip": path,
    "aria-label": `Preview ${name}`,
    click: (event: MouseEvent) => openFile(path, event),
  });
  const asFile = () => {
    const kind = extension(path).toUpperCase() || "FILE";
    face.dataset.kind = "file";
    face.ariaLabel = `Preview ${name} ${kind}`;
    face.replaceChildren(
      iconElement(isAudioFile(path) ? "music" : "file", 17),
      h("span", { class: "agent-tile__name" }, name),
      " ",
      h("span", { class: "agent-tile__kind" }, kind),
    );
  };
  if (isImageFile(path)) void showPicture(face, { path, name }, asFile);
  else asFile();

  const label = `Remove ${name}`;
  const removing = { type: "button", class: "agent-tile__remove", "data-tip": label, "aria-label": label };
  const tile = h(
    "div",
    { class: "agent-tile" },
    face,
    onRemove && h("button", { ...removing, click: onRemove }, iconElement("x", 11)),
  );
  if (isSavedPaste(path)) void showExcerpt(face, { path, name });
  return tile;
}

/** Spares a paste's tile the reading of a file that the page has just written. */
export function keepExcerpt(path: string, text: string): void {
  const { byPath } = excerpts;
  if (byPath.size >= MAX_EXCERPTS) byPath.delete(byPath.keys().next().value!);
  byPath.set(path, text.trimStart().slice(0, EXCERPT_CHARS));
}

async function showPicture(face: HTMLElement, { path, name }: Attachment, failed: () => void): Promise<void> {
  face.dataset.kind = "picture";
  const found = await answerOf(window.zpAgent.pictureAddress({ path }));
  if (!found.ok) return failed();
  face.append(h("img", { alt: name, draggable: "false", loading: "lazy", error: failed, src: found.url }));
}

async function showExcerpt(face: HTMLElement, { path, name }: Attachment): Promise<void> {
  if (!excerpts.byPath.has(path)) {
    const read = await answerOf(window.zpAgent.previewReadFile({ path }));
    if (read.ok && "content" in read && typeof read.content === "string") keepExcerpt(path, read.content);
  }
  const excerpt = excerpts.byPath.get(path);
  if (!excerpt) return;
  face.dataset.kind = "paste";
  face.ariaLabel = `View more of ${name || "pasted text"}`;
  face.replaceChildren("View more");
  face.before(h("div", { class: "agent-tile__excerpt" }, excerpt));
}

async function openFile(path: string, event: MouseEvent): Promise<void> {
  if (!commandHeld(event)) return void (await previewColumn()).openPath(path);
  const opened = await answerOf(window.zpAgent.openPath(path));
  if (!opened.ok) flashNote(opened.error, "error");
}
