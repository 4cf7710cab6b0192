/** The plus button with its menu, and the tiles over the message box. */
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import { keptFilesIn } from "../../../../../common/rules/composer/attachment-kinds.ts";
import { iconElement } from "../../../../design/icons.ts";
import { menu } from "../../../../design/menu.ts";
import { afterStart } from "../../../../shared/after-start.ts";
import { command, commandShift, strokeHere } from "../../../../shared/key-presses.ts";
import { allStored } from "../../../../shared/page-store.ts";
import { here, isLinux } from "../../../../shared/platform-words.ts";
import { editDraft } from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import { chip } from "../../model/controls.ts";
import { viewIsShown } from "../../model/frame.ts";
import { focusedPane, type Pane } from "../../model/panes.ts";
import { switchingIsBlocked } from "../../model/popups.ts";
import type { PanePart } from "../../model/view-part.ts";
import { sameItems } from "../../turns/kept-rows.ts";
import { attachmentTile } from "../../turns/rows/attachment-tile.ts";
import { wholeComposerSelected } from "../editing/whole-selection.ts";
import { attachFile } from "./attaching.ts";
import { bindComposerDrop } from "./drops.ts";

/** The sources, by the letter of their key. */
const SOURCES = {
  u: { label: "Files", icon: "paperclip", run: attachFile },
  p: {
    label: "Take a photo",
    icon: "image",
    run: async (pane: Pane) => (await import("../capture/camera.ts")).takePhoto(pane),
  },
  s: {
    label: "Screenshot",
    icon: "window",
    run: async (pane: Pane) => (await import("../capture/markup.ts")).takeScreenshot(pane),
  },
} as const;

type Letter = keyof typeof SOURCES;

/** The tiles that each strip shows, by path. */
const drawn = new WeakMap<Pane, Map<string, HTMLElement>>();
/**
 * The panes whose box has held a long paste. From then on, the text behind a token can be looked at there.
 */
const peeking = new WeakSet<Pane>();

export const attachments: PanePart = {
  slot: "composer-start",
  build: () => [
    chip(
      "agentPlusBtn",
      { "aria-haspopup": "menu", "aria-label": "Attach", "data-tip": "Attach" },
      iconElement("plus"),
    ),
  ],
  start() {
    bindComposerDrop();
    window.zpAgent.onPreviewCaptureKey(({ key }) => canAttach() && attachFrom(key));
    void afterStart().then(nameUnsentFiles);
  },
  bind(pane) {
    pane.part("agentPlusBtn").addEventListener("click", (event) => openPlusMenu(pane, event));
  },
  follows: ["composer"],
  draw(pane) {
    renderAttachments(pane);
    void offerPeek(pane);
  },
};

/**
 * Tells the main process which files are in drafts and queues, since only this page knows. It may delete all
 * others that are in no chat.
 */
function nameUnsentFiles(): void {
  const stored = allStored();
  if (stored !== null) window.zpAgent.keepUnsentFiles(keptFilesIn(stored)).catch(() => {});
}

export function isAttachKey(event: KeyboardEvent): boolean {
  return isFilesKeyOfLinux(event) || Object.keys(SOURCES).some((letter) => commandShift(letter)(event));
}

/** In a text field, the input methods of Linux take Ctrl+Shift+U for typing a character by its number. */
function isFilesKeyOfLinux(event: KeyboardEvent): boolean {
  return isLinux() && command("u")(event);
}

export function canAttach(): boolean {
  return viewIsShown() && !switchingIsBlocked() && !focusedPane().part("agentComposer").hidden;
}

export function attachByKey(event: KeyboardEvent): void {
  if (!event.repeat) void attachFrom(strokeHere(event).key as Letter);
}

function offeredLetters(): Letter[] {
  return window.zpDash.platform === "win32" ? ["u", "p"] : ["u", "p", "s"];
}

async function attachFrom(letter: Letter, pane = focusedPane()): Promise<void> {
  const button = pane.part("agentPlusBtn");
  if (button.disabled || !offeredLetters().includes(letter)) return;
  menu.close();
  messageBox(pane).focus();
  button.disabled = true;
  try {
    await SOURCES[letter].run(pane);
  } finally {
    button.disabled = false;
  }
}

function openPlusMenu(pane: Pane, { detail }: MouseEvent): void {
  const anchor = pane.part("agentPlusBtn");
  const items = offeredLetters().map((letter) => ({
    label: letter === "u" && window.zpDash.platform === "win32" ? "File Explorer" : SOURCES[letter].label,
    icon: SOURCES[letter].icon,
    kbd: here(letter === "u" && isLinux() ? "⌘U" : `⇧⌘${letter.toUpperCase()}`),
    act: () => attachFrom(letter, pane),
  }));
  menu.toggle(anchor, () => menu.open({ anchor, items, placement: "top-start", keyboard: detail === 0 }));
}

async function offerPeek(pane: Pane): Promise<void> {
  if (peeking.has(pane) || readComposer(pane).pastes.length === 0) return;
  peeking.add(pane);
  (await import("./paste-peek.ts")).bindPastePeek(pane);
}

function renderAttachments(pane: Pane): void {
  const strip = pane.part("agentAttachments");
  const before = drawn.get(pane);
  const tileOf = (file: Attachment) =>
    before?.get(file.path) ?? attachmentTile(file, () => remove(pane, file));
  const tiles = new Map(readComposer(pane).attachments.map((file) => [file.path, tileOf(file)]));
  drawn.set(pane, tiles);
  if (!sameItems([...tiles.values()], [...strip.children])) strip.replaceChildren(...tiles.values());
  strip.hidden = tiles.size === 0;
  strip.classList.toggle("is-selected", wholeComposerSelected(pane));
}

function remove(pane: Pane, { path }: Attachment): void {
  editDraft(pane, { attachments: readComposer(pane).attachments.filter((file) => file.path !== path) });
  messageBox(pane).focus();
}
