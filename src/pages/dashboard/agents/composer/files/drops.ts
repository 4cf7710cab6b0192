/** Files that are dropped anywhere on a chat. The host refuses every drop that nobody takes. */
import { editDraft } from "../../model/chats/draft-edits.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { viewIsShown } from "../../model/frame.ts";
import { flashNote } from "../../model/notes.ts";
import { focusedPane, type Pane, paneSlots } from "../../model/panes.ts";
import { popupIsOpen } from "../../model/popups.ts";
import { acceptFiles, sameChatIn } from "./attaching.ts";
import { spacedAtCaret } from "./held-pastes.ts";

export function bindComposerDrop(): void {
  for (const type of ["dragenter", "dragover"] as const) window.addEventListener(type, onDragOver);
  window.addEventListener("dragleave", ({ relatedTarget }) => relatedTarget || lightOff());
  window.addEventListener("drop", onDrop);
}

function onDragOver(event: DragEvent): void {
  if (!isOurs(event)) return;
  const target = paneUnder(event);
  for (const pane of openPanes()) pane.root.dataset.drop = pane === target ? "over" : "active";
  // The pointer reports no move during a drag, so the first one means that it is over, wherever it ended.
  window.addEventListener("mousemove", lightOff, { once: true });
  if (!target && openPanes().length > 0) return;
  event.preventDefault();
  event.dataTransfer!.dropEffect = "copy";
}

async function onDrop(event: DragEvent): Promise<void> {
  lightOff();
  if (!isOurs(event)) return;
  event.preventDefault();
  const pane = paneUnder(event);
  if (openPanes().length === 0) flashNote("Open a chat first, then drop the file on the message box.");
  if (!pane) return;

  const carried = event.dataTransfer!;
  const text = (carried.getData("text/uri-list") || carried.getData("text/plain")).trim();
  // This also makes its pane the focused one.
  messageBox(pane).focus();
  const isSameChat = sameChatIn(pane);
  const hadFiles = await acceptFiles(pane, [...carried.files], "drop");
  if (!hadFiles && text && isSameChat()) editDraft(pane, { insert: spacedAtCaret(pane, text) });
}

function isOurs({ dataTransfer, defaultPrevented }: DragEvent): boolean {
  return (
    Boolean(dataTransfer?.types.includes("Files")) && !defaultPrevented && viewIsShown() && !popupIsOpen()
  );
}

function openPanes(): Pane[] {
  return paneSlots.panes.filter((pane) => !pane.part("agentComposer").hidden);
}

function paneUnder({ target }: DragEvent): Pane | undefined {
  if (!(target instanceof Element) || !target.closest(".agent-middle")) return undefined;
  const pane = paneSlots.panes.find(({ root }) => root.contains(target)) ?? focusedPane();
  return openPanes().includes(pane) ? pane : undefined;
}

function lightOff(): void {
  for (const { root } of paneSlots.panes) delete root.dataset.drop;
}
