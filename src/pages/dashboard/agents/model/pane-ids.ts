/** Every pane has the same parts under the same ids. Ids must be unique, so only the focused pane has them as `id`, and the others as `data-pane-id`. */

/** Ids that contain a message's id. No two panes can have the same one, since a chat is never shown twice. */
const OWN_ID = /^agent(?:Turn|Row|State)-/;

export function demoteIds(root: HTMLElement): void {
  // Ids inside a drawing stay. It refers to its arrowheads and shadows by them, and they are unique.
  for (const part of root.querySelectorAll<HTMLElement>("[id]:not(svg *)")) {
    if (OWN_ID.test(part.id)) continue;
    part.dataset.paneId = part.id;
    part.removeAttribute("id");
  }
}

export function promoteIds(root: HTMLElement): void {
  for (const part of root.querySelectorAll<HTMLElement>("[data-pane-id]")) {
    part.id = part.dataset.paneId!;
    delete part.dataset.paneId;
  }
}
