/** The box that chooses files or folders, or a name and place for a new one. The host reads the disk for it. */
import {
  type DrawnChooser,
  type FolderEntry,
  type FromDialog,
  NAME_ENDING,
  type ShownFolder,
  type ToDialog,
} from "../chromium/dialogs/messages.ts";
import { h, type Icon, icon } from "./elements.ts";
import { createFileList } from "./file-list.ts";
import { strokeHere } from "./keys.ts";
import { withTooltip } from "./tooltips.ts";

/** Nobody needs less time to see a folder and choose it. */
const LOOKING_MS = 700;

export function drawChooser(box: DrawnChooser, post: (message: FromDialog) => void) {
  const isSave = box.kind === "save";
  let folder: ShownFolder | null = null;
  let showsHidden = box.showHidden;
  /** When the folder was shown, until another key is pressed. An Enter too many must not choose it unseen. */
  let shownAt = Number.NEGATIVE_INFINITY;

  // -------------------------------------------------------------------------------------------------------- parts

  const button = (properties: Partial<HTMLButtonElement>, ...children: Node[]) =>
    h("button", { type: "button", ...properties }, ...children);

  const name = h("input", { className: "name", ariaLabel: "Name", spellcheck: false, oninput: refresh });
  const steps = withTooltip(
    "Click beside the path to type one",
    h("nav", { className: "steps", ariaLabel: "Path" }),
  );
  const path = h("input", { className: "path", ariaLabel: "Path", spellcheck: false, hidden: true });
  const tool = (tip: string, picture: Icon, onclick: () => void) =>
    withTooltip(tip, button({ className: "tool", onclick }, icon(picture)));
  const up = tool("Up (Backspace)", "up", () => go(".."));
  const hidden = tool("Show hidden files", "eye", toggleHidden);
  const create = tool("New folder", "new-folder", () => askFolderName(true));
  create.hidden = !box.canCreateFolder;
  const places = h("nav", { className: "places", ariaLabel: "Places" });
  const folderName = h("input", { ariaLabel: "Name of the new folder", spellcheck: false });
  const newFolder = h(
    "form",
    { className: "making", hidden: true },
    icon("folder"),
    folderName,
    h("button", { textContent: "Create" }),
  );
  const problem = h("p", { className: "problem", role: "alert" });
  /** Tells a screen reader which folder is shown. The keyboard stays in the list, so nothing else would. */
  const whereabouts = h("p", { className: "whereabouts", role: "status" });
  const choice = h("div", { className: "choice" });
  const filter = h(
    "select",
    { ariaLabel: "Kind of file", hidden: box.filters.length < 2, onchange: changeFilter },
    ...box.filters.map(({ name }) => h("option", { textContent: name })),
  );
  const cancel = button({ textContent: "Cancel", onclick: () => post({ kind: "cancel" }) });
  const accept = button({ className: "default", textContent: box.buttonLabel, onclick: choose });
  const files = createFileList({
    multiple: box.multiple,
    canSelect: (entry) => entry.isFolder || box.chooses !== "folder",
    onSelect() {
      const [entry] = files.selected();
      if (isSave && entry && !entry.isFolder) name.value = entry.name;
      refresh();
    },
    onOpen: (entry) => (entry.isFolder ? go(entry.name) : choose()),
  });

  const element = h(
    "dialog",
    { className: "chooser", ariaLabel: box.title, tabIndex: -1 },
    h("h1", { textContent: box.title }),
    ...(isSave ? [h("label", { className: "naming" }, "Name", name)] : []),
    h("div", { className: "toolbar" }, up, h("div", { className: "where" }, steps, path), hidden, create),
    h("div", { className: "middle" }, places, h("div", { className: "inside" }, newFolder, files.element)),
    problem,
    whereabouts,
    h("footer", {}, choice, filter, cancel, accept),
  );

  // ------------------------------------------------------------------------------------------------------ walking

  function go(to: string): void {
    problem.textContent = "";
    element.ariaBusy = "true";
    post({ kind: "go", to });
  }

  function show(next: ShownFolder): void {
    folder = next;
    shownAt = performance.now();
    whereabouts.textContent = next.steps.at(-1)?.name ?? "";
    element.ariaBusy = "false";
    places.replaceChildren(
      ...next.places.map((place) => {
        const label = h("span", { textContent: place.name });
        const entry = withTooltip(
          place.path,
          button({ ariaLabel: place.name, onclick: () => go(place.path) }, icon(place.icon), label),
        );
        if (place.path === next.path) entry.ariaCurrent = "location";
        return entry;
      }),
    );
    steps.replaceChildren(
      ...next.steps.map((step) => button({ textContent: step.name, onclick: () => go(step.path) })),
    );
    steps.lastElementChild!.ariaCurrent = "location";
    // On a slow disk the user may have typed a name, or a path, before the first folder is there.
    if (next.suggestedName === "" || (next.suggestedName && !name.value)) {
      name.value = next.suggestedName;
      const ending = name.value.search(NAME_ENDING);
      name.setSelectionRange(0, ending > 0 ? ending : name.value.length);
    }
    if (path.readOnly) editPath(false);
    askFolderName(false);
    // The button takes what is selected. Going up to a folder, or typing its path, means that folder, and not
    // the one that the user comes from.
    const cameFrom = next.entries.find((entry) => entry.name === next.selected);
    showEntries(next.selected, box.chooses === "file" || !cameFrom?.isFolder);
    steps.scrollLeft = steps.scrollWidth;
    if (path.hidden && !name.matches(":focus")) files.focus();
  }

  function showEntries(start: string, isSelected = true): void {
    const entries = folder?.entries ?? [];
    const endings = extensions()
      .filter((extension) => extension !== "*")
      .map((extension) => `.${extension.toLowerCase()}`);
    const fits = ({ name, isFolder }: FolderEntry) =>
      (showsHidden || !name.startsWith(".")) &&
      (isFolder || endings.length === 0 || endings.some((ending) => name.toLowerCase().endsWith(ending)));
    files.setEmptyText(entries.length > 0 ? "Nothing to choose here" : "This folder is empty");
    // An entry whose path the user has typed is shown, whatever else is left out.
    files.show(
      entries.filter((entry) => fits(entry) || entry.name === start),
      start,
      isSelected,
    );
    hidden.ariaPressed = String(showsHidden);
  }

  const extensions = () => box.filters[Math.max(filter.selectedIndex, 0)]?.extensions ?? [];

  function toggleHidden(): void {
    showsHidden = !showsHidden;
    showEntries(files.selected()[0]?.name ?? "");
  }

  /** Puts a field in the place of the steps, in which a path is typed or pasted. */
  function editPath(on: boolean, text = ""): void {
    path.hidden = !on;
    path.readOnly = false;
    steps.hidden = on;
    if (!on) return;
    path.value = text || (folder?.path ?? "");
    path.focus();
    if (!text) path.select();
  }

  function askFolderName(on: boolean): void {
    newFolder.hidden = !on;
    if (!on) return;
    folderName.value = "New folder";
    folderName.select();
  }

  // ----------------------------------------------------------------------------------------------------- choosing

  function refresh(): void {
    problem.textContent = "";
    const selected = files.selected();
    const takesFolder = box.chooses !== "file";
    accept.disabled = isSave ? name.value.trim() === "" : selected.length === 0 && !takesFolder;
    if (!isSave) showChoice(selected, takesFolder);
  }

  /** What the button is about to take, which may be the folder on view itself. */
  function showChoice(selected: FolderEntry[], takesFolder: boolean): void {
    const here = { name: folder?.steps.at(-1)?.name ?? "", isFolder: true };
    const only = selected[0] ?? (takesFolder ? here : null);
    const text = selected.length > 1 ? `${selected.length} selected` : (only?.name ?? "");
    const picture = selected.length > 1 || !text ? [] : [icon(only?.isFolder ? "folder" : "file")];
    choice.replaceChildren(...picture, h("span", { textContent: text }));
  }

  function choose(): void {
    problem.textContent = "";
    if (!path.hidden) {
      path.readOnly = true;
      post({ kind: "type", text: path.value });
    } else if (isSave) post({ kind: "save", name: name.value, extensions: extensions() });
    else post({ kind: "choose", names: files.selected().map((entry) => entry.name) });
  }

  /** A new file's name follows the kind it is saved as. */
  function changeFilter(): void {
    const ending = name.value.match(/\.([^.]+)$/)?.[1]?.toLowerCase();
    const isKnown = box.filters.some((kind) =>
      kind.extensions.some((extension) => extension.toLowerCase() === ending),
    );
    const [extension = "*"] = extensions();
    if (ending && isKnown && extension !== "*")
      name.value = `${name.value.slice(0, -ending.length)}${extension}`;
    showEntries("");
  }

  // --------------------------------------------------------------------------------------------------------- keys

  newFolder.addEventListener("submit", (event) => {
    event.preventDefault();
    post({ kind: "create", name: folderName.value.trim() });
  });

  element.addEventListener("paste", (event) => {
    const text = event.clipboardData?.getData("text/plain");
    if (!text || event.target instanceof HTMLInputElement) return;
    event.preventDefault();
    editPath(true, text.trim());
  });

  steps.addEventListener("click", (event) => {
    if (event.target === steps) editPath(true);
  });
  // The button must not take the keyboard from a path that is still being typed: it would choose another folder.
  accept.addEventListener("mousedown", (event) => event.preventDefault());
  path.addEventListener("blur", () => {
    // A user who fetches a path from another window comes back to the field.
    if (document.hasFocus()) editPath(false);
  });

  element.addEventListener("keydown", (event) => {
    if (event.key !== "Enter") shownAt = Number.NEGATIVE_INFINITY;
    if (event.defaultPrevented || event.isComposing) return;
    const act = keyAction(event, event.target as HTMLElement);
    if (!act) return;
    event.preventDefault();
    act();
  });

  function keyAction(event: KeyboardEvent, target: HTMLElement): (() => void) | null {
    const { key, altKey, shiftKey, repeat } = event;
    const stroke = strokeHere(event);
    const withCommand = stroke.control || stroke.meta;
    const isField = target instanceof HTMLInputElement;
    if (key === "Escape") {
      if (target === path) return () => files.focus();
      if (target === folderName) return () => leaveFolderName();
      return null;
    }
    if (key === "Enter" && target === path) return choose;
    if (key === "Tab" && !shiftKey && target === path)
      return () => post({ kind: "complete", text: path.value });
    if (key === "Enter" && (target === name || target.role === "listbox")) {
      const isSeen = target === name || event.timeStamp > shownAt + LOOKING_MS;
      return () => !repeat && isSeen && !accept.disabled && choose();
    }
    if (withCommand && shiftKey && stroke.key === "n" && box.canCreateFolder)
      return () => askFolderName(true);
    if (withCommand && stroke.key === "l") return () => editPath(true);
    if (withCommand && (stroke.key === "h" || (shiftKey && event.code === "Period"))) return toggleHidden;
    if (altKey && key === "ArrowUp") return () => go("..");
    if (isField || withCommand || altKey) return null;
    if (key === "Backspace") return () => go("..");
    if (key === "/" || key === "~" || key === "\\") return () => editPath(true, key);
    return null;
  }

  function leaveFolderName(): void {
    askFolderName(false);
    files.focus();
  }

  function receive(message: ToDialog): void {
    switch (message.kind) {
      case "folder":
        show(message.folder);
        break;
      case "problem":
        element.ariaBusy = "false";
        path.readOnly = false;
        problem.textContent = message.text;
        break;
      case "completed":
        if (path.value === message.from) path.value = message.text;
        break;
      case "answer":
        answer(message.answer);
        break;
    }
  }

  function answer(given: string | string[]): void {
    const pressed = [cancel, accept].find((button) => button.textContent === given);
    const paths = [given].flat();
    if (pressed) pressed.click();
    else if (isSave) {
      name.value = paths[0] ?? "";
      choose();
    } else post({ kind: "choose", names: paths });
  }

  post({ kind: "begin" });
  return {
    element,
    // A screen reader tells of the box first, and of its list once that has come.
    focus: () => (isSave ? name : folder ? files : element).focus(),
    receive,
  };
}
