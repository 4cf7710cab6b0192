/** An edit as a short diff under its step. It draws what the row has saved; the whole file is in the preview. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { EditDiff } from "../../../../../common/contract/records/chat-message.ts";
import {
  type DiffLine,
  lineNumber,
  numbered,
  SIGNS,
} from "../../../../../common/rules/preview/diff-layout.ts";
import { isWindowsPath, slashPath } from "../../../../../common/rules/projects/folder-path.ts";
import { describe, h } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { asItReads } from "../../../../shared/read-first.ts";
import { ownState } from "../../model/own-state.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { copyButton } from "../copy-button.ts";
import { announceToggle } from "../folds.ts";
import { languageForPath } from "../markdown/code-tokens.ts";
import { colourLines, diffRow, linesNode } from "./code-lines.ts";
import { badgeNode, changeNote, countsNode, pathNode } from "./file-marks.ts";

/** Past this many lines a card shows only those that changed. */
const EDIT_CARD_LINES = 12;

type FileEdit = EditDiff["files"][number];

const cards = ownState(() => ({
  /** A running turn draws its rows many times, and the reader's choices outlast that. */
  views: new Map<string, { file: number; folded: boolean; wrap: boolean }>(),
}));

export function editCards({ files, moreFiles }: EditDiff, chat: OpenedChat, messageId: string): HTMLElement {
  const key = `${chat.id}:${messageId}`;
  const view = cards.views.get(key) ?? { file: 0, folded: false, wrap: false };
  const current = () => files[view.file] ?? files[0]!;
  const labelOf = ({ path }: FileEdit) => editPathLabel(path, chat.cwd);

  const fold = iconButton("chevron-down", "");
  const wrap = iconButton("wrap", "Wrap code lines");
  const open = iconButton("external", "Open full file");
  const copy = copyButton("Copy shown diff", () =>
    editCardRows(current())
      .stretches.map((lines) => lines.map(({ t, s }) => SIGNS[t] + s).join("\n"))
      .join("\n...\n"),
  );
  const picker = h(
    "select",
    { "aria-label": "File in this edit", change: () => change({ file: picker.selectedIndex }) },
    ...files.map((file) => h("option", { selected: file === current() }, asItReads(labelOf(file)))),
  );
  const marks = h("span", { class: "agent-edit-marks" });
  const body = h("div", { class: "agent-edit-body" });
  const name = files.length > 1 ? picker : pathNode(labelOf(current()), current().path);
  const bar = h("div", { class: "agent-edit-bar" }, fold, name, marks, wrap, open, copy);
  const card = h(
    "div",
    { class: "agent-edit-card", role: "group", "aria-label": "Code changes in this edit" },
    bar,
    body,
  );
  onPress(fold, () => change({ folded: !view.folded }));
  onPress(wrap, () => change({ wrap: !view.wrap }));
  onPress(open, async () => {
    const { path, kind } = current();
    const status = kind === "delete" ? "deleted" : undefined;
    await (await previewColumn()).openPath(path, {
      preferDiff: true,
      line: editCardRows(current()).line,
      status,
    });
  });
  draw();
  return card;

  function change(choice: Partial<typeof view>): void {
    cards.views.set(key, Object.assign(view, choice));
    draw();
    announceToggle(card);
  }

  function draw(): void {
    const file = current();
    const { hunks, stretches, hidden } = editCardRows(file);
    const tag = { add: "New file", delete: "Deleted", update: "" }[file.kind];
    describe(fold, view.folded ? "Show code" : "Fold code");
    fold.ariaExpanded = String(!view.folded);
    fold.replaceChildren(iconElement(view.folded ? "chevron-right" : "chevron-down", 14));
    wrap.ariaPressed = String(view.wrap);
    copy.disabled = stretches.length === 0;
    if (files.length > 1) picker.dataset.tip = file.path;
    marks.replaceChildren(...(tag ? [badgeNode(tag)] : []), countsNode(file, { zeros: false }));
    card.classList.toggle("wraps-lines", view.wrap);
    body.hidden = view.folded;

    const colours = new Map(hunks.flatMap((lines) => [...colourLines(lines, languageForPath(file.path))]));
    const rows = stretches.flatMap((lines, at) => [
      ...(at > 0 ? [h("div", { class: "agent-edit-gap" }, "⋯")] : []),
      ...lines.map((line) => diffRow(line, colours)),
    ]);
    const code = h(
      "div",
      {
        class: "agent-edit-code",
        role: "group",
        tabindex: 0,
        "aria-label": `Code changes in ${labelOf(file)}`,
      },
      linesNode(Math.max(0, ...stretches.flat().map(lineNumber)), rows),
    );
    const notes = [
      rows.length === 0 && "No code excerpt was reported for this file.",
      hidden > 0 && `${countLabel(hidden, "more line")}. Open in the preview to see all.`,
      moreFiles > 0 && `${countLabel(moreFiles, "more file")} changed.`,
    ].filter(Boolean);
    body.replaceChildren(
      ...(rows.length > 0 ? [code] : []),
      ...(notes.length > 0 ? [changeNote(notes.join(" "))] : []),
    );
  }
}

/** `stretches` are the lines shown, with a gap between two. `line` is where the change starts in the file as it is now. */
function editCardRows(file: FileEdit) {
  const hunks = file.hunks.map((hunk) => numbered(hunk).lines);
  const isChanged = ({ t }: DiffLine) => t !== "ctx";
  const first = hunks.findIndex((lines) => lines.some(isChanged));
  const line = first < 0 ? 0 : Math.max(1, file.hunks[first]!.newStart + hunks[first]!.findIndex(isChanged));
  if (hunks.flat().length <= EDIT_CARD_LINES) return { hunks, stretches: hunks, hidden: file.more, line };

  const changed = hunks.flat().filter(isChanged);
  const shown = new Set(changed.slice(0, EDIT_CARD_LINES));
  const stretches: DiffLine[][] = [];
  for (const lines of hunks) {
    for (const [at, one] of lines.entries()) {
      if (!shown.has(one)) continue;
      if (!shown.has(lines[at - 1]!)) stretches.push([]);
      stretches.at(-1)!.push(one);
    }
  }
  return { hunks, stretches, hidden: changed.length - shown.size + file.more, line };
}

/**
 * A path as seen from the chat's folder, or else its last three parts. On macOS, an agent may report a path
 * with or without /private.
 */
function editPathLabel(given: string, cwd: string): string {
  const plain = (path: string) => slashPath(path).replace(/^\/private(?=\/(?:tmp|var|etc)\/)/, "");
  const path = plain(given);
  const folder = `${plain(cwd).replace(/\/+$/, "")}/`;
  const compared = (text: string) => (isWindowsPath(given) ? text.toLowerCase() : text);
  if (cwd && compared(path).startsWith(compared(folder))) return path.slice(folder.length);
  return path.split("/").filter(Boolean).slice(-3).join("/") || given;
}
