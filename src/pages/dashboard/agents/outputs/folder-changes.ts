/** What is new or changed in a folder since its last commit, whoever changed it, and by whatever means. */
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { flashNote } from "../model/notes.ts";
import { previewColumn } from "../model/preview/column.ts";
import { inChunks } from "../turns/changes/code-lines.ts";
import { badgeNode, changeNote, pathNode } from "../turns/changes/file-marks.ts";

export async function openFolderChanges(cwd: string): Promise<void> {
  const node = await folderChanges(cwd);
  if (typeof node === "string") return flashNote(node, "error");
  const column = await previewColumn();
  column.openCustom({
    id: `outputs:${cwd}`,
    label: "Changes",
    title: cwd,
    icon: "folder",
    render: () => node,
  });
}

/** A text says why the folder can't be read. */
export async function folderChanges(cwd: string): Promise<HTMLElement | string> {
  const summary = await answerOf(window.zpAgent.fileSummary({ cwd }));
  if (!summary.ok) return summary.error || "Could not read that folder.";
  const column = await previewColumn();
  const rows = inChunks(summary.files, ({ status, path, fullPath }) =>
    h(
      "button",
      { type: "button", click: () => column.openPath(fullPath, { status, preferDiff: true }) },
      badgeNode(status === "added" ? "new" : "edit"),
      pathNode(path, fullPath),
      iconElement("chevron-right", 12),
    ),
  );
  return h(
    "div",
    { class: "agent-folder-changes" },
    h(
      "div",
      { class: "agent-diff-turn" },
      h("b", {}, summary.title),
      rows.length > 0 && "Select a file to open a preview tab",
    ),
    rows.length > 0
      ? h("div", { class: "agent-changes-files" }, ...rows)
      : changeNote("No added or updated files in this folder."),
  );
}
