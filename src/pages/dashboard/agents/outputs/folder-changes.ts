/** A tab that lists what is new or changed in a folder since its last commit, whoever changed it. */
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { flashNote } from "../model/notes.ts";
import { previewColumn } from "../model/preview/column.ts";
import { inChunks } from "../turns/changes/code-lines.ts";
import { badgeNode, changeNote, pathNode } from "../turns/changes/file-marks.ts";

export async function openFolderChanges(cwd: string): Promise<void> {
  const summary = await answerOf(window.zpAgent.fileSummary({ cwd }));
  if (!summary.ok) return flashNote(summary.error || "Could not read that folder.", "error");
  const column = await previewColumn();
  const rows = inChunks(summary.files, ({ status, path, fullPath }) =>
    h(
      "button",
      { type: "button", click: () => column.openPath(fullPath, { status }) },
      badgeNode(status === "added" ? "new" : "edit"),
      pathNode(path, fullPath),
      iconElement("chevron-right", 12),
    ),
  );
  const node = h(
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
  column.openCustom({
    id: `outputs:${cwd}`,
    label: "Changes",
    title: cwd,
    icon: "folder",
    render: () => node,
  });
}
