/** The line under an answer that says which files its turn changed. It draws the summary, and never reads a diff. */
import type { ClosingMessage } from "../../../../../common/contract/records/chat-message.ts";
import { numberOf } from "../../../../../common/rules/loose-json.ts";
import { codeFirst } from "../../../../../common/rules/preview/diff-layout.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { countLabel } from "../../../../shared/formats.ts";
import { announce } from "../../model/view-events.ts";
import { announceToggle, folds } from "../folds.ts";
import { changeNote, countsNode, fileMarks } from "./file-marks.ts";

export function changesCard({ id: metaId, changes }: ClosingMessage, chatId: string): HTMLElement {
  const { files, source, refused } = changes!;
  const count = Math.max(files.length, numberOf(changes!.count));
  const key = `changes:${metaId}`;
  const openDiff = (path: string) => () => announce({ kind: "changes-asked", chatId, metaId, path });
  const hint = h("span", { class: "agent-changes-hint" });
  const toggle = h(
    "button",
    { type: "button", class: "agent-changes-toggle", click: flip },
    iconElement("chevron-right", 12),
    h("span", { class: "agent-changes-title" }, `${countLabel(count, "file")} changed`),
    countsNode(changes!),
    hint,
  );
  const open = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--sm t-btn--ghost",
      "data-tip": "Open in the Changes tab",
      click: openDiff(""),
    },
    iconElement("diff", 14),
    "Open diff",
  );
  const list = h("div", { class: "agent-changes-files" });
  const card = h(
    "div",
    { class: "agent-changes-card" },
    h("div", { class: "agent-changes-head" }, toggle, open),
    list,
  );
  show(folds.open.get(key) ?? false);
  return card;

  function flip(): void {
    folds.open.set(key, toggle.ariaExpanded !== "true");
    show(folds.open.get(key)!);
    announceToggle(card);
  }

  function show(isOpen: boolean): void {
    toggle.ariaExpanded = String(isOpen);
    hint.textContent = isOpen ? "Hide files" : "Show files";
    list.inert = !isOpen;
    if (!isOpen || list.firstChild) return;
    const rows = codeFirst(files).map((file) =>
      h(
        "button",
        { type: "button", click: openDiff(file.path) },
        iconElement("file", 14),
        ...fileMarks(file),
      ),
    );
    const notes = [
      count > files.length &&
        `${countLabel(count - files.length, "more file")} changed. Open the diff to see them all.`,
      source === "edits" &&
        `${refused ? "Git refuses to work in this repository" : "This folder is not a Git repository"}, so only the edits the agent reported are counted.`,
    ].filter(Boolean);
    list.append(...rows, ...(notes.length > 0 ? [changeNote(notes.join(" "))] : []));
  }
}
