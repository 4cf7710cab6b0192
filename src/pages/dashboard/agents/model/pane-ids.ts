/** Every pane has the same parts under the same ids. Ids must be unique, so only the focused pane has them as `id`, and the others as `data-pane-id`. */

/** Made from a message's id, so no two panes can have the same: a chat is never shown twice. */
const OWN_ID = /^agent(?:Turn|Row|State)-/;

export function demoteIds(root: HTMLElement): void {
  // A drawing finds its arrowheads and its shadows by their ids, which are its own.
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
