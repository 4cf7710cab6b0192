/** The star in the address field, the Bookmarks button, and the panel that drops from them. */

import { describe, h } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { menu } from "../../../../design/menu.ts";
import { flashNote } from "../../model/notes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { textButton } from "../../model/preview/controls.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { PREVIEW_MENU } from "../column/controls.ts";
import { activeTab, places } from "../tabs/places.ts";
import { openUrl } from "../tabs/web-tabs.ts";
import {
  type Bookmark,
  MOST_NAME_CHARS,
  readBookmarks,
  removeBookmark,
  saveBookmark,
  webUrl,
} from "./bookmark-store.ts";

interface Project {
  id: string;
  name: string;
}

export function createBookmarks() {
  const star = iconButton("star", "Bookmark this page", () => toggle(star, editPage), "agentPreviewBookmark");
  const button = iconButton("bookmark", "Bookmarks", () => toggle(button, showList), "agentPreviewBookmarks");
  button.ariaHasPopup = "dialog";
  window.addEventListener("storage", redrawPreview);

  function update(): void {
    const project = projectOnScreen();
    const page = pageOnScreen();
    const isSaved = Boolean(project && page && listOf(project)?.some(({ url }) => url === page.url));
    button.disabled = !project;
    star.disabled = !project || !page;
    star.ariaPressed = String(isSaved);
    if (project) describe(star, isSaved ? "Edit bookmark" : "Bookmark this page");
    else describe(star, "Choose a project to save bookmarks");
    describe(
      button,
      project ? `Bookmarks for ${project.name}` : "Choose a project to view bookmarks",
      "Bookmarks",
    );
  }

  return { star, button, update };
}

function projectOnScreen(): Project | null {
  const id = places.onScreen?.projectId;
  return id ? { id, name: findSpace(id)?.name || "Current" } : null;
}

function pageOnScreen(): Bookmark | null {
  const tab = activeTab();
  const url = webUrl(tab?.url);
  return tab && url ? { name: tab.label, url } : null;
}

/** Null when it can't be read. */
function listOf({ id }: Project): Bookmark[] | null {
  try {
    return readBookmarks(id);
  } catch {
    return null;
  }
}

interface Panel {
  project: Project;
  /** Replaces what the panel shows. */
  show(title: string, focus: HTMLElement, ...body: HTMLElement[]): void;
}

function toggle(anchor: HTMLElement, firstView: (panel: Panel) => void): void {
  const project = projectOnScreen();
  if (!project) return;
  menu.toggle(anchor, () => {
    const className = `${PREVIEW_MENU} agent-bookmarks`;
    const element = menu.open({ anchor, className, placement: "bottom-end", onClose: redrawPreview });
    element.ariaLabel = "Project bookmarks";
    element.style.maxHeight = `${Math.max(120, innerHeight - element.offsetTop - 8)}px`;
    firstView({
      project,
      show(title, focus, ...body) {
        const words = h("div", {}, h("h3", {}, title), h("p", {}, `${project.name} project`));
        const head = h(
          "div",
          { class: "agent-bookmarks-head" },
          words,
          iconButton("x", "Close bookmarks", () => menu.close()),
        );
        element.replaceChildren(head, ...body);
        focus.focus();
      },
    });
  });
}

function showList(panel: Panel): void {
  const list = listOf(panel.project);
  if (!list) {
    const again = textButton("Try again", () => showList(panel));
    const failure = h(
      "p",
      { role: "alert" },
      "Could not load project bookmarks. Your saved data has been kept.",
    );
    panel.show("Bookmarks", again, failure, actions(again));
    return;
  }
  const rows = h("div", { class: "agent-bookmarks-rows" });
  const named = { placeholder: "Search bookmarks", "aria-label": "Search bookmarks" };
  const search = h("input", { type: "search", class: "t-field", ...named, input: () => fill(list) });
  const save = textButton("Save this page", () => editPage(panel));
  save.disabled = !pageOnScreen();

  function fill(all: Bookmark[]): void {
    const wanted = search.value.toLowerCase();
    const found = all.filter(({ name, url }) => `${name} ${url}`.toLowerCase().includes(wanted));
    const none =
      all.length > 0
        ? "No matching bookmarks. Try another search."
        : "No bookmarks yet. Save a page to find it in every chat here.";
    rows.replaceChildren(...(found.length > 0 ? found.map((one) => rowOf(panel, one)) : [h("p", {}, none)]));
  }

  fill(list);
  const foot = h("div", { class: "agent-bookmarks-foot" }, h("p", {}, "Available in every chat here"), save);
  panel.show("Bookmarks", search, search, rows, foot);
}

function rowOf(panel: Panel, bookmark: Bookmark): HTMLElement {
  const { name, url } = bookmark;
  const open = () => {
    menu.close();
    openUrl(url);
  };
  return h(
    "div",
    { class: "agent-bookmark" },
    h(
      "button",
      { type: "button", class: "agent-bookmark-link", "data-tip": url, click: open },
      iconElement("globe", 14),
      h("span", {}, name),
      h("small", {}, url),
    ),
    iconButton("pencil", `Edit ${name}`, () => showEditor(panel, "Edit bookmark", bookmark)),
    iconButton("x", `Remove ${name}`, () => askToRemove(panel, bookmark)),
  );
}

function editPage(panel: Panel): void {
  const page = pageOnScreen();
  const list = listOf(panel.project);
  if (!page || !list) {
    showList(panel);
    return;
  }
  const saved = list.find(({ url }) => url === page.url);
  showEditor(panel, saved ? "Edit bookmark" : "Save bookmark", saved ?? page);
}

function showEditor(panel: Panel, title: string, { name, url }: Bookmark): void {
  const failure = failureLine();
  const field = h("input", {
    class: "t-field",
    value: name,
    maxlength: MOST_NAME_CHARS,
    "aria-required": "true",
  });
  field.addEventListener("input", () => failure.replaceChildren());

  function submit(event: Event): void {
    event.preventDefault();
    if (!field.value.trim()) {
      failure.replaceChildren("Enter a bookmark name.");
      return;
    }
    try {
      saveBookmark(panel.project.id, { name: field.value, url });
    } catch (error) {
      failure.replaceChildren(`Could not save bookmark. ${(error as Error).message}`);
      return;
    }
    menu.close();
    flashNote("Bookmark saved.");
  }

  const save = h("button", { type: "submit", class: "t-btn t-btn--sm t-btn--primary" }, "Save bookmark");
  const form = h(
    "form",
    { submit },
    h("label", {}, "Name", field),
    h("label", {}, "Address", h("input", { class: "t-field", value: url, readonly: true })),
    failure,
    actions(
      textButton("Cancel", () => showList(panel)),
      save,
    ),
  );
  panel.show(title, field, form);
  field.select();
}

function askToRemove(panel: Panel, { name, url }: Bookmark): void {
  const failure = failureLine();
  const cancel = textButton("Cancel", () => showList(panel));

  function remove(): void {
    try {
      removeBookmark(panel.project.id, url);
    } catch {
      failure.replaceChildren("Could not remove bookmark. Try again.");
      return;
    }
    redrawPreview();
    showList(panel);
    flashNote("Bookmark removed.");
  }

  const question = h("p", {}, `Remove "${name}" from this project's bookmarks?`);
  panel.show(
    "Remove bookmark?",
    cancel,
    question,
    failure,
    actions(cancel, textButton("Remove bookmark", remove, "destructive")),
  );
}

function failureLine(): HTMLElement {
  return h("p", { class: "agent-bookmarks-failure", role: "alert" });
}

function actions(...buttons: HTMLElement[]): HTMLElement {
  return h("div", { class: "agent-preview-actions" }, ...buttons);
}
