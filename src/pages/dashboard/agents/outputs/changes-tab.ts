/** The one Changes tab. It shows a turn of one chat, and follows the chat on screen. */
import "./changes-tab.css";
import type { ChangedTurn } from "../../../../common/contract/records/outputs.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconButton, onPress } from "../../../design/icon-button.ts";
import { iconElement } from "../../../design/icons.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { segmented } from "../../../design/segmented.ts";
import { countLabel, fmtInt } from "../../../shared/formats.ts";
import { readStoredJson, writeStoredJson } from "../../../shared/page-store.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { workFolder } from "../model/chats/place-on-screen.ts";
import { previewColumn } from "../model/preview/column.ts";
import { emptyState, keepScrolled } from "../model/preview/controls.ts";
import { changeNote, countsNode } from "../turns/changes/file-marks.ts";
import { folderChanges, openFolderChanges } from "./folder-changes.ts";
import { ALL, ShownChanges } from "./shown-changes.ts";

const TAB_ID = "turn-changes";
const LOOK_KEY = "tamsel.turnDiff";
const MAX_PROMPT_CHARS = 60;
/** More files than a tall screen shows. */
const DRAWN_AHEAD = 20;
const SKELETON_WIDTHS = [100, 72, 55, 80, 40, 100, 64, 48];

export function createChangesTab() {
  const stored = fieldsOf(readStoredJson(LOOK_KEY));
  const look = { mode: stored.mode === "split" ? "split" : "unified", wrap: stored.wrap === true };
  /** Another chat brings another record, so a late answer for the old one changes nothing on screen. */
  let shown: ShownChanges | undefined;
  let isOpen = false;
  /** The button that was pressed by key, for the way back. */
  let cameFrom: HTMLElement | null = null;

  const picker = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--ghost",
    "aria-haspopup": "menu",
    click: openPicker,
  });
  const summary = h("span", { class: "agent-diff-summary" });
  const mode = segmented(h("div", { class: "t-seg--sm", "aria-label": "Layout" }), {
    options: [
      { value: "unified", label: "Unified" },
      { value: "split", label: "Split" },
    ],
    value: look.mode,
    onChange(value) {
      setLook({ mode: value });
      for (const file of shown?.allFiles() ?? []) file.redraw();
    },
  });
  const wrap = iconButton("wrap", "Wrap long lines");
  const foldAll = iconButton("collapse", "Fold all files");
  const body = h("div", { class: "agent-diff-list", role: "region", tabindex: 0 });
  body.ariaLabelledByElements = [picker, summary];
  const place = keepScrolled(body);
  const bar = h("div", { class: "agent-diff-bar" }, picker, summary, mode.el, wrap, foldAll);
  const node = h("div", { class: "agent-diff-tab" }, bar, body);
  onPress(wrap, () => setLook({ wrap: !look.wrap }));
  onPress(foldAll, () => {
    const wereFolded = allAreFolded();
    for (const file of shownFiles()) file.fold(!wereFolded);
  });
  node.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    // Where the preview covers the chat, the key uncovers it first.
    cameFrom?.focus();
    if (document.activeElement === cameFrom) event.preventDefault();
  });
  markLook();

  return {
    async open(chatId: string, metaId: string, path: string): Promise<void> {
      const pressedByKey = document.querySelector<HTMLElement>("button:focus-visible");
      const column = await previewColumn();
      isOpen = true;
      column.openCustom({
        id: TAB_ID,
        label: "Changes",
        global: true,
        hideToolbar: true,
        icon: "diff",
        render: () => node,
        onClose() {
          isOpen = false;
        },
      });
      await show(chatId, metaId, path);
      if (pressedByKey) enterFrom(pressedByKey, path);
    },
    follow: (chatId: string) => (isOpen && chatId !== shown?.address.chatId ? show(chatId) : undefined),
    refresh: (chatId: string) => (isOpen && chatId === shown?.address.chatId ? show(chatId) : undefined),
    /** A turn that edited nothing may still have changed files. */
    turnEnded: (chatId: string) =>
      isOpen && chatId === shown?.address.chatId && shown.turns.length === 0 ? show(chatId) : undefined,
  };

  /** Moves the focus from the pressed button to the file in the tab, which is two dozen controls further on. */
  function enterFrom(button: HTMLElement, path: string): void {
    whenDrawn(() => {
      if (document.activeElement !== button) return;
      cameFrom = button;
      const file = shownFiles().find((each) => each.path === path) ?? shownFiles()[0];
      (file?.element.querySelector("button") ?? body).focus({ preventScroll: true });
    });
  }

  /** If the column was closed, or has still to read its code, the list has no size yet and can't be scrolled. */
  function whenDrawn(act: () => void): void {
    const drawn = new ResizeObserver(() => {
      if (body.offsetWidth === 0) return;
      drawn.disconnect();
      act();
    });
    drawn.observe(body);
  }

  async function show(chatId: string, metaId = "", path = ""): Promise<void> {
    const address = addressOf(chatId);
    if (!address) return;
    if (!shown?.isOf(address)) {
      shown = new ShownChanges(address, { isSplit: () => look.mode === "split", onFold: markFoldAll });
      draw(skeleton());
    }
    const chat = shown;
    const answer = await window.zpAgent.turnChangesList(address).catch(() => null);
    if (chat !== shown) return;
    if (!answer?.ok) {
      const why = answer?.error ?? "Try opening the tab again.";
      draw(emptyState(iconElement("warning", 28), "Couldn’t read these changes", why));
      return;
    }
    chat.turns = answer.turns;
    const newest = chat.turns[0]?.metaId;
    if (!newest) {
      chat.selected = "";
      const list = await uncommitted();
      // The chat's first edit may have come meanwhile, and is then shown already.
      if (chat === shown && chat.turns.length === 0) draw(list);
    } else if (chat.isListed(metaId)) await select(chat, metaId, { byUser: metaId !== newest, path });
    else await select(chat, chat.next());
  }

  /**
   * The uncommitted changes of the folder, for a chat in which no turn edited a file. Its commands may have
   * changed some, but nobody knows in which turn.
   */
  async function uncommitted(): Promise<Node> {
    const cwd = workFolder()?.cwd;
    const list = cwd ? await folderChanges(cwd) : "";
    if (typeof list !== "string" && list.querySelector(".agent-changes-files")) return list;
    const text = "When an agent changes files in this chat, each turn’s changes show here.";
    return emptyState(iconElement("diff", 28), "No changes yet", text);
  }

  async function select(chat: ShownChanges, id: string, { byUser = false, path = "" } = {}): Promise<void> {
    const before = id === chat.selected ? place.top : 0;
    chat.select(id, byUser);
    const unread = chat.unread();
    if (unread.length > 0) draw(skeleton());
    for (const metaId of unread) await chat.read(metaId);
    if (chat !== shown || chat.selected !== id) return;

    draw(...chat.shownTurns().toReversed().flatMap(turnNodes));
    place.top = before;
    body.scrollTop = before;
    const files = shownFiles();
    const at = files.findIndex((file) => file.path === path);
    const target = files[at];
    for (const file of files) file.element.classList.toggle("is-target", file === target);
    if (!target) return;
    // All that is in sight there has its true height before the list scrolls.
    for (const file of files.slice(Math.max(0, at - DRAWN_AHEAD), at + DRAWN_AHEAD)) file.drawAhead();
    target.fold(false);
    whenDrawn(() => body.scrollTo({ top: target.element.offsetTop }));
  }

  function turnNodes({ metaId, number, prompt }: ChangedTurn): Node[] {
    const { note, files } = shown!.of(metaId);
    const nodes: Node[] = files.map(({ element }) => element);
    if (note) nodes.unshift(changeNote(note));
    if (shown!.selected === ALL)
      nodes.unshift(h("div", { class: "agent-diff-turn" }, h("b", {}, `Turn ${number}`), prompt));
    return nodes;
  }

  function draw(...content: Node[]): void {
    body.replaceChildren(...content);
    place.top = 0;
    const turns = shown?.shownTurns() ?? [];
    const sum = (field: "count" | "added" | "removed") =>
      turns.reduce((total, turn) => total + turn[field], 0);
    const isFolder = body.querySelector(".agent-folder-changes") !== null;
    const one = turns[0]
      ? `Turn ${turns[0].number}${turns[0] === shown?.turns[0] ? " (latest)" : ""}`
      : isFolder
        ? "Not committed yet"
        : "No changes";
    picker.replaceChildren(shown?.selected === ALL ? "All turns" : one, iconElement("chevron-updown", 12));
    picker.disabled = !shown?.turns.length;
    summary.replaceChildren();
    if (turns.length > 0)
      summary.append(
        `${countLabel(sum("count"), "file")} `,
        countsNode({ added: sum("added"), removed: sum("removed") }),
      );
    markFoldAll();
  }

  function openPicker(event: MouseEvent): void {
    const chat = shown!;
    const item = (id: string, label: string, sub: string) => ({
      label,
      sub,
      checked: id === chat.selected,
      act: () => select(chat, id, { byUser: true }),
    });
    const items: MenuItem[] = chat.turns.map(({ metaId, number, prompt, count, added, removed }) =>
      item(
        metaId,
        `Turn ${number}: ${prompt.length > MAX_PROMPT_CHARS ? `${prompt.slice(0, MAX_PROMPT_CHARS - 1)}…` : prompt}`,
        `${countLabel(count, "file")}, +${fmtInt(added)} -${fmtInt(removed)}`,
      ),
    );
    if (chat.turns.length > 1)
      items.push("-", item(ALL, "All turns", "Every turn of this chat, oldest first"));
    const cwd = workFolder()?.cwd;
    if (cwd)
      items.push("-", {
        label: "Changed files in this folder",
        sub: "Everything not yet committed, whoever changed it",
        icon: "folder",
        act: () => openFolderChanges(cwd),
      });
    menu.toggle(picker, () => menu.open({ anchor: picker, items, keyboard: event.detail === 0 }));
  }

  function shownFiles() {
    return shown?.shownFiles() ?? [];
  }

  function allAreFolded(): boolean {
    return shownFiles().length > 0 && shownFiles().every((file) => file.isFolded());
  }

  function markFoldAll(): void {
    foldAll.disabled = shownFiles().length === 0;
    describe(foldAll, allAreFolded() ? "Unfold all files" : "Fold all files");
    foldAll.replaceChildren(iconElement(allAreFolded() ? "expand" : "collapse", 14));
  }

  function setLook(change: Partial<typeof look>): void {
    writeStoredJson(LOOK_KEY, Object.assign(look, change));
    markLook();
  }

  function markLook(): void {
    wrap.ariaPressed = String(look.wrap);
    node.classList.toggle("wraps-lines", look.wrap);
    node.classList.toggle("is-split", look.mode === "split");
  }
}

function skeleton(): HTMLElement {
  const bars = SKELETON_WIDTHS.map((width) => h("div", { class: "t-skeleton", style: `width: ${width}%` }));
  return h(
    "div",
    { class: "agent-diff-skeleton", role: "status", "aria-label": "Reading the changes" },
    ...bars,
  );
}
