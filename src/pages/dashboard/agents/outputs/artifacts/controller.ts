/** The one Artifacts tab. It shows the chat on screen, and the list is the main process's. */
import { h } from "../../../../design/elements.ts";
import { segmented } from "../../../../design/segmented.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { hasUnseenArtifacts } from "../../model/artifact-marks.ts";
import { addressOf } from "../../model/chats/listed-chats.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { keepScrolled } from "../../model/preview/controls.ts";
import { openInTab } from "./actions.ts";
import { type Actions, type ArtifactsView, bodyOf, headOf } from "./drawing.ts";
import { recordArtifactContents } from "./seen.ts";
import { createSmallPictures } from "./small-pictures.ts";

const TAB_ID = "artifacts";
const LAYOUT_KEY = "tamsel-artifacts-layout";

export function createArtifacts() {
  /** Undefined while the tab is closed. */
  let view: ArtifactsView | undefined;
  /** The newest request for each chat. Only its answer counts. */
  const newestRequest = new Map<string, unknown>();

  const layout = segmented(h("div", { class: "t-seg--sm", "aria-label": "Artifacts view" }), {
    options: [
      { value: "list", label: "List" },
      { value: "grid", label: "Grid" },
    ],
    value: readStored(LAYOUT_KEY) === "grid" ? "grid" : "list",
    onChange(value) {
      writeStored(LAYOUT_KEY, value);
      draw();
    },
  });
  const start = h("div", { class: "agent-artifacts-start" });
  const end = h("div", { class: "agent-artifacts-end" });
  const body = h("div", { class: "agent-artifacts-body", tabindex: -1 });
  const place = keepScrolled(body);
  const node = h(
    "div",
    { class: "agent-artifacts" },
    h("div", { class: "agent-artifacts-head" }, start, layout.el, end),
    body,
  );

  const actions: Actions = {
    open: (item) => (item.kind === "folder" ? openFolder(item) : openInTab(view!.chatId, item)),
    back() {
      view!.folder = null;
      draw();
    },
    retry: () => (view!.folder ? openFolder(view!.folder) : show(view!.chatId)),
    pictureFor: createSmallPictures(),
  };

  const checkUnseen = (chatId: string) => (view?.chatId === chatId ? show(chatId) : request(chatId));

  return { open, show, checkUnseen, isOpen: () => view !== undefined };

  async function open(chatId: string, highlightId: string): Promise<void> {
    (await previewColumn()).openCustom({
      id: TAB_ID,
      label: "Artifacts",
      global: true,
      hideToolbar: true,
      icon: "layers",
      render,
      onClose() {
        view = undefined;
      },
    });
    await show(chatId, highlightId);
  }

  /** The tab has come in front with items that arrived behind another one, and now they are seen. */
  function render(): Node {
    const address = view && addressOf(view.chatId);
    if (address && view?.status === "ready" && !view.folder && hasUnseenArtifacts(view.chatId))
      recordArtifactContents(address, view.items, true);
    return node;
  }

  async function show(chatId: string, highlightId = ""): Promise<void> {
    if (view?.chatId !== chatId) {
      view = {
        chatId,
        status: "loading",
        items: [],
        error: "",
        partial: false,
        folder: null,
        highlightId: "",
      };
      place.top = 0;
    }
    const own = view;
    own.status = "loading";
    // Noted before the request. A newer one may overtake it, and its list must then mark the item.
    own.highlightId = highlightId || own.highlightId;
    if (own.items.length === 0) draw();
    const answer = await request(chatId);
    if (!answer || own !== view) return;
    if (answer.ok) Object.assign(own, { status: "ready", items: answer.items, partial: !answer.complete });
    else Object.assign(own, { status: "error", error: answer.error || "Could not load artifacts." });
    draw();
    if (answer.ok) own.highlightId = "";
  }

  /** Reads a chat's items, and keeps its mark of unseen ones. Null when a newer request has been made meanwhile. */
  async function request(chatId: string) {
    const address = addressOf(chatId);
    if (!address) return { ok: false, error: "This chat has no project folder." } as const;
    const asked = answerOf(window.zpAgent.chatArtifacts(address));
    newestRequest.set(chatId, asked);
    const answer = await asked;
    const isVisible = view?.chatId === chatId && !view.folder && (await previewColumn()).isShowing(TAB_ID);
    if (newestRequest.get(chatId) !== asked) return null;
    newestRequest.delete(chatId);
    if (answer.ok) recordArtifactContents(address, answer.items, isVisible);
    return answer;
  }

  async function openFolder({ path, name }: { path: string; name: string }): Promise<void> {
    const folder: ArtifactsView["folder"] = { status: "loading", path, name, items: [], error: "" };
    view!.folder = folder;
    draw();
    const answer = await answerOf(window.zpAgent.artifactsFolder({ path }));
    if (answer.ok) Object.assign(folder, { status: "ready", items: answer.folder.items });
    else Object.assign(folder, { status: "error", error: answer.error || "That folder could not be read." });
    if (view?.folder === folder) draw();
  }

  function draw(): void {
    if (!view) return;
    const isGrid = layout.value === "grid";
    const focused = document.activeElement as HTMLElement;
    const hadFocus = node.contains(focused);
    const [left, right] = headOf(view, actions);
    node.classList.toggle("is-grid", isGrid);
    start.replaceChildren(...left);
    end.replaceChildren(...right);
    body.replaceChildren(...bodyOf(view, isGrid, actions));
    if (!hadFocus || focused.isConnected) return;
    const same = body.querySelector<HTMLElement>(`[data-id="${CSS.escape(focused.dataset.id ?? "")}"]`);
    (same ?? body).focus({ preventScroll: true });
  }
}
