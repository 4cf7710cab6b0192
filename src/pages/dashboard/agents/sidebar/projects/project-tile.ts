import { h } from "../../../../design/elements.ts";
import { type ProjectIcon, spaceInitial } from "../../model/projects/project-icons.ts";

export function spaceTile(className = ""): HTMLElement {
  const classes = `agent-place-mark agent-space-tile ${className}`.trim();
  return h("span", { class: classes, "data-status": "idle", "aria-hidden": "true" });
}

/** Without an icon the tile shows the name's first letter. */
export function drawSpaceTile(tile: HTMLElement, name: string, icon: ProjectIcon | null): void {
  const text = icon?.kind === "image" ? "" : (icon?.value ?? spaceInitial(name));
  tile.dataset.kind = icon?.kind ?? "initial";
  tile.dataset.initial = text;
  tile.classList.toggle("is-two", icon?.kind === "letter" && [...text].length > 1);
  if (icon?.kind !== "image") tile.replaceChildren();
  else if (tile.querySelector("img")?.src !== icon.value)
    tile.replaceChildren(h("img", { src: icon.value, alt: "", draggable: "false" }));
}
