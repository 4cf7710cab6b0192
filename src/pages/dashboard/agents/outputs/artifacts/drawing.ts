/** The Artifacts tab as elements: a list in groups or a grid of cards, and a folder opened inside it. */
import "./artifacts.css";
import { ARTIFACT_GROUPS, type ArtifactItem } from "../../../../../common/contract/records/outputs.ts";
import { h } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { sizeLabel } from "../../../../shared/formats.ts";
import { here } from "../../../../shared/platform-words.ts";
import { menuSpot } from "../../model/controls.ts";
import { emptyState, revealFile, textButton } from "../../model/preview/controls.ts";
import { ago, artifactContent, ICONS, type Item, isInChat, openArtifactMenu, showInChat } from "./actions.ts";
import { versionOf } from "./seen.ts";
import type { createSmallPictures } from "./small-pictures.ts";

export interface Listing<Entry> {
  status: "loading" | "ready" | "error";
  /** The entries that were last received. They stay while the list is read again, and if that fails. */
  items: Entry[];
  error: string;
}

export interface ArtifactsView extends Listing<ArtifactItem> {
  chatId: string;
  /** Only a part of a very large folder was searched. */
  partial: boolean;
  folder: (Listing<Item> & { path: string; name: string }) | null;
  highlightId: string;
}

export interface Actions {
  open(item: Item): unknown;
  back(): void;
  /** Reads the open folder again, or else the list. */
  retry(): unknown;
  readonly pictureFor: ReturnType<typeof createSmallPictures>;
}

/** What stands in the head, left and right of the layout switch. */
export function headOf({ folder, status, items }: ArtifactsView, actions: Actions): [Node[], Node[]] {
  if (!folder)
    return [status !== "error" && items.length > 0 ? [new Text(`${items.length} from this chat`)] : [], []];
  const back = tracked("artifacts_folder_back", textButton("Artifacts", actions.back, "ghost"));
  back.prepend(iconElement("chevron-left", 12));
  back.ariaLabel = "Back to Artifacts";
  const reveal = tracked(
    "artifacts_folder_reveal",
    textButton(here("Show in Finder"), () => revealFile(folder.path)),
  );
  return [[back, new Text("/"), h("b", { "data-tip": folder.path }, folder.name || "Folder")], [reveal]];
}

export function bodyOf(view: ArtifactsView, isGrid: boolean, actions: Actions): Node[] {
  const { folder } = view;
  const { status, items, error }: Listing<Item> = folder ?? view;
  const line = (...content: (string | Node)[]) =>
    h("p", { class: "agent-artifacts-line", role: "status" }, ...content);
  const rows = (entries: Item[]) =>
    h("div", { class: "agent-artifacts-rows" }, ...entries.map((item) => rowOf(item, view, isGrid, actions)));

  if (items.length === 0) {
    if (status === "loading")
      return [line(spinnerElement("sm"), folder ? "Reading the folder..." : "Loading artifacts...")];
    if (status === "error")
      return [line(error, tracked("artifacts_retry", textButton("Try again", actions.retry)))];
    return [
      folder
        ? emptyState(
            iconElement("folder", 28),
            "This folder is empty",
            "Files the agent puts here will show up when you open it again.",
          )
        : emptyState(
            iconElement("layers", 28),
            "Nothing made yet",
            "Reports, decks, sheets, charts and tables this chat makes will show up here.",
          ),
    ];
  }
  if (folder) return [rows(items), line("Click a file to open it in a new tab.")];
  const groups = Object.entries(ARTIFACT_GROUPS).flatMap(([id, label]) => {
    const own = isGrid ? [] : view.items.filter(({ group }) => group === id);
    const heading = h("div", { class: "agent-artifacts-group" }, label, h("span", {}, String(own.length)));
    return own.length > 0 ? h("section", { "aria-label": label }, heading, rows(own)) : [];
  });
  const partial =
    "This folder is very large, so only part of it was searched for documents made by commands.";
  return [...(isGrid ? [rows(items)] : groups), ...(view.partial ? [line(partial)] : [])];
}

function rowOf(
  item: Item,
  { chatId, folder, highlightId }: ArtifactsView,
  isGrid: boolean,
  actions: Actions,
): HTMLElement {
  const open = () => actions.open(item);
  const place = "where" in item && item.where ? `${item.where}  ·  ` : "";
  const size = folder && "size" in item && item.size ? `, ${sizeLabel(item.size)}` : "";
  const main = h(
    "button",
    {
      type: "button",
      class: "agent-artifact-main",
      "aria-label": `${item.kind === "folder" ? "Open folder" : "Open"} ${item.name}`,
      "data-id": item.id,
      "data-tip": isInChat(item) ? item.name : item.path,
      "data-analytics-id": `artifacts_open_${item.kind}`,
      click: open,
      keydown: (event: KeyboardEvent) => isGrid || moveFocus(event),
    },
    item.name,
  );
  const label = isInChat(item) ? "Show in chat" : here("Show in Finder");
  const action = iconButton(isInChat(item) ? "arrow-up" : "folder-open", label);
  action.ariaLabel = `${label}: ${item.name}`;
  tracked(isInChat(item) ? "artifacts_show_in_chat" : "artifacts_show_in_finder", action);
  onPress(action, () => (isInChat(item) ? showInChat(chatId, item) : revealFile(item.path)));

  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    openArtifactMenu(chatId, item, open, menuSpot(event, main));
  }

  const age = h("span", { class: "agent-artifact-age" }, ago(item.at));
  const row = h(
    "div",
    { class: "agent-artifact", contextmenu: openMenu },
    tileOf(item, chatId, isGrid, actions),
    h("div", { class: "agent-artifact-words" }, main, h("span", {}, place + item.type + size)),
    age,
    action,
  );
  row.classList.toggle("is-marked", item.id === highlightId);
  return row;
}

function tileOf(item: Item, chatId: string, isGrid: boolean, { pictureFor }: Actions): HTMLElement {
  const tile = h(
    "div",
    { class: "agent-artifact-tile", inert: true },
    iconElement(ICONS[item.icon], isGrid ? 32 : 16),
  );
  tile.classList.toggle("is-in-chat", isInChat(item));
  if (isGrid && isInChat(item)) tile.replaceChildren(artifactContent(chatId, item));
  else if (isGrid && item.kind === "file") {
    tile.classList.add("is-waiting");
    pictureFor(tile, {
      key: item.path + versionOf(item),
      find: () => window.zpAgent.artifactThumbnail({ path: item.path }),
      show(src) {
        tile.classList.remove("is-waiting");
        if (src) tile.replaceChildren(h("img", { src, alt: "" }));
      },
    });
  }
  return tile;
}

function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const from = event.currentTarget as HTMLElement;
  const rows = [...from.closest(".agent-artifacts")!.querySelectorAll<HTMLElement>(".agent-artifact-main")];
  rows[rows.indexOf(from) + step]?.focus();
}

function tracked<Control extends HTMLElement>(analyticsId: string, control: Control): Control {
  control.dataset.analyticsId = analyticsId;
  return control;
}
