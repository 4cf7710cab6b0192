/** The one Changes tab. It shows a turn of one chat, and follows the chat on screen. */
import "./changes-tab.css";
import type { ChatAddress } from "../../../../common/contract/records/chat.ts";
import type { ChangedTurn } from "../../../../common/contract/records/outputs.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import { codeFirst } from "../../../../common/rules/preview/diff-layout.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { segmented } from "../../../design/segmented.ts";
import { countLabel, fmtInt } from "../../../shared/formats.ts";
import { readStoredJson, writeStoredJson } from "../../../shared/page-store.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { previewColumn } from "../model/preview/column.ts";
import { emptyState } from "../model/preview/controls.ts";
import { workFolder } from "../model/projects/place-on-screen.ts";
import { changeNote, countsNode } from "../turns/changes/file-marks.ts";
import { iconButton, onPress, setLabel } from "../turns/icon-button.ts";
import { type ChangedFile, changedFile } from "./changed-file.ts";
import { openFolderChanges } from "./folder-changes.ts";

const TAB_ID = "turn-changes";
const LOOK_KEY = "tamsel.turnDiff";
const ALL = "all";
const MAX_PROMPT_CHARS = 60;
const SKELETON_WIDTHS = [100, 72, 55, 80, 40, 100, 64, 48];

/** All of it is forgotten when the tab moves to another chat, and a late answer for that one changes nothing on screen. */
interface ShownChat {
  address: ChatAddress;
  turns: ChangedTurn[];
  /** A turn's `metaId`, or `ALL`. */
  selected: string;
  /** The user has chosen a turn, so the tab no longer moves on to the newest. */
  pinned: boolean;
  records: Map<string, { note: string; files: ChangedFile[]; failed: boolean }>;
}

export function createChangesTab() {
  const stored = fieldsOf(readStoredJson(LOOK_KEY));
  const look = { mode: stored.mode === "split" ? "split" : "unified", wrap: stored.wrap === true };
  let shown: ShownChat | undefined;
  let isOpen = false;

  const picker = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--ghost",
    "aria-haspopup": "menu",
    click: pick,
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
      for (const { files } of shown?.records.values() ?? []) for (const file of files) file.draw();
    },
  });
  const wrap = iconButton("wrap", "Wrap long lines");
  const foldAll = iconButton("collapse", "Fold all files");
  const body = h("div", { class: "agent-diff-list" });
  const bar = h("div", { class: "agent-diff-bar" }, picker, summary, mode.el, wrap, foldAll);
  const node = h("div", { class: "agent-diff-tab" }, bar, body);
  onPress(wrap, () => setLook({ wrap: !look.wrap }));
  onPress(foldAll, () => {
    const wereFolded = allAreFolded();
    for (const file of shownFiles()) file.fold(!wereFolded);
  });
  markLook();

  return {
    async open(chatId: string, metaId: string, path: string): Promise<void> {
      const column = await previewColumn();
      isOpen = true;
      column.openCustom({
        id: TAB_ID,
        label: "Changes",
        title: "Changes",
        global: true,
        hideToolbar: true,
        icon: "diff",
        render: () => node,
        onClose() {
          isOpen = false;
        },
      });
      await show(chatId, metaId, path);
    },
    follow: (chatId: string) => (isOpen && chatId !== shown?.address.chatId ? show(chatId) : undefined),
    refresh: (chatId: string) => (isOpen && chatId === shown?.address.chatId ? show(chatId) : undefined),
  };

  async function show(chatId: string, metaId = "", path = ""): Promise<void> {
    const address = addressOf(chatId);
    if (!address) return;
    if (chatId !== shown?.address.chatId || address.repoPath !== shown.address.repoPath) {
      shown = { address, turns: [], selected: "", pinned: false, records: new Map() };
      draw(skeleton());
    }
    const chat = shown;
    const answer = await window.zpAgent.turnChangesList(address).catch(() => null);
    if (chat !== shown) return;
    if (!answer?.ok)
      return draw(
        emptyState(
          iconElement("warning", 28),
          "Couldn’t read these changes",
          answer?.error ?? "Try opening the tab again.",
        ),
      );
    chat.turns = answer.turns;
    const newest = chat.turns[0]?.metaId;
    if (!newest) {
      chat.selected = "";
      const text = "When an agent changes files in this chat, each turn’s changes show here.";
      return draw(emptyState(iconElement("diff", 28), "No changes yet", text));
    }
    const isListed = (id: string) => chat.turns.some((turn) => turn.metaId === id);
    if (isListed(metaId)) return select(metaId, metaId !== newest, path);
    const stays = chat.selected === ALL || (chat.pinned && isListed(chat.selected));
    return select(stays ? chat.selected : newest, false);
  }

  async function select(id: string, byUser: boolean, path = ""): Promise<void> {
    const chat = shown!;
    const scrolled = id === chat.selected ? body.scrollTop : 0;
    chat.selected = id;
    chat.pinned ||= byUser;
    // One that failed is read again as soon as it is chosen again, or a new turn ends.
    const unread = shownTurns().filter(({ metaId }) => chat.records.get(metaId)?.failed ?? true);
    if (unread.length > 0) draw(skeleton());
    for (const { metaId } of unread) chat.records.set(metaId, await readRecord(chat.address, metaId));
    if (chat !== shown || chat.selected !== id) return;

    draw(...shownTurns().toReversed().flatMap(turnNodes));
    body.scrollTop = scrolled;
    const target = shownFiles().find((file) => file.path === path);
    for (const file of shownFiles()) file.element.classList.toggle("is-target", file === target);
    target?.fold(false);
    requestAnimationFrame(() => target && body.scrollTo({ top: target.element.offsetTop }));
  }

  async function readRecord(address: ChatAddress, metaId: string) {
    const { zpAgent } = window;
    const answer = await zpAgent.turnChangesRead({ ...address, metaId }).catch(() => null);
    if (!answer?.ok)
      return {
        note: answer?.error || "The changes for this turn could not be read.",
        files: [],
        failed: true,
      };
    const files = codeFirst(answer.files).map((file) =>
      changedFile(file, {
        isSplit: () => look.mode === "split",
        onFold: markFoldAll,
        async readLines(from, to) {
          const read = await zpAgent
            .turnChangesLines({ ...address, metaId, path: file.path, from, to })
            .catch(() => null);
          return read?.ok ? read.lines : null;
        },
      }),
    );
    const note = "This folder is not a Git repository, so only the edits the agent reported are shown.";
    return { note: answer.source === "edits" ? note : "", files, failed: false };
  }

  function turnNodes({ metaId, number, prompt }: ChangedTurn): Node[] {
    const { note = "", files = [] } = shown!.records.get(metaId) ?? {};
    const heading = h("div", { class: "agent-diff-turn" }, h("b", {}, `Turn ${number}`), prompt);
    return [
      ...(shown!.selected === ALL ? [heading] : []),
      ...(note ? [changeNote(note)] : []),
      ...files.map(({ element }) => element),
    ];
  }

  function draw(...content: Node[]): void {
    const turns = shownTurns();
    const sum = (field: "count" | "added" | "removed") =>
      turns.reduce((total, turn) => total + turn[field], 0);
    const one = turns[0]
      ? `Turn ${turns[0].number}${turns[0] === shown?.turns[0] ? " (latest)" : ""}`
      : "No changes";
    picker.replaceChildren(shown?.selected === ALL ? "All turns" : one, iconElement("chevron-updown", 12));
    picker.disabled = !shown?.turns.length;
    summary.replaceChildren();
    if (turns.length > 0)
      summary.append(
        `${countLabel(sum("count"), "file")} `,
        countsNode({ added: sum("added"), removed: sum("removed") }),
      );
    body.replaceChildren(...content);
    markFoldAll();
  }

  function pick(event: MouseEvent): void {
    const { turns, selected } = shown!;
    const item = (id: string, label: string, sub: string) => ({
      label,
      sub,
      checked: id === selected,
      act: () => select(id, true),
    });
    const items: MenuItem[] = turns.map(({ metaId, number, prompt, count, added, removed }) =>
      item(
        metaId,
        `Turn ${number}: ${prompt.length > MAX_PROMPT_CHARS ? `${prompt.slice(0, MAX_PROMPT_CHARS - 1)}…` : prompt}`,
        `${countLabel(count, "file")}, +${fmtInt(added)} -${fmtInt(removed)}`,
      ),
    );
    if (turns.length > 1) items.push("-", item(ALL, "All turns", "Every turn of this chat, oldest first"));
    const cwd = workFolder()?.cwd;
    const sub = "Everything not yet committed, whoever changed it";
    if (cwd)
      items.push("-", {
        label: "Changed files in this folder",
        sub,
        icon: "folder",
        act: () => openFolderChanges(cwd),
      });
    menu.toggle(picker, () => menu.open({ anchor: picker, items, keyboard: event.detail === 0 }));
  }

  function shownTurns(): ChangedTurn[] {
    return shown?.turns.filter(({ metaId }) => [ALL, metaId].includes(shown!.selected)) ?? [];
  }

  function shownFiles(): ChangedFile[] {
    return shownTurns().flatMap(({ metaId }) => shown!.records.get(metaId)?.files ?? []);
  }

  function allAreFolded(): boolean {
    return shownFiles().length > 0 && shownFiles().every((file) => file.isFolded());
  }

  function markFoldAll(): void {
    foldAll.disabled = shownFiles().length === 0;
    setLabel(foldAll, allAreFolded() ? "Unfold all files" : "Fold all files");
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
