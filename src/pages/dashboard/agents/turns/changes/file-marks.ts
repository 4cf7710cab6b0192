/** How a changed file is named and counted, on a card and in the Changes tab. */
import "./changes.css";
import type { FileStatus } from "../../../../../common/contract/records/turn-changes.ts";
import { baseName } from "../../../../../common/rules/preview/file-kinds.ts";
import { h } from "../../../../design/elements.ts";
import { fmtInt } from "../../../../shared/formats.ts";
import { asItReads } from "../../../../shared/read-first.ts";

interface Counts {
  added: number;
  removed: number;
}

export function fileMarks(
  file: Counts & { path: string; status: FileStatus; binary?: boolean },
): HTMLElement[] {
  const badge = file.binary ? "Binary" : { added: "New", deleted: "Deleted", modified: "" }[file.status];
  return [pathNode(file.path), ...(badge ? [badgeNode(badge)] : []), countsNode(file)];
}

/** Where room is short the folder is cut, and the name stays. */
export function pathNode(path: string, tip = path): HTMLElement {
  const name = baseName(path);
  return h(
    "span",
    { class: "agent-change-path", "data-tip": asItReads(tip) },
    h("span", {}, asItReads(path.slice(0, path.length - name.length))),
    h("span", {}, asItReads(name)),
  );
}

export function countsNode({ added, removed }: Counts, { zeros = true } = {}): HTMLElement {
  return h(
    "span",
    { class: "agent-change-counts" },
    (zeros || added > 0) && h("span", { class: "is-added" }, `+${fmtInt(added)}`),
    (zeros || removed > 0) && h("span", { class: "is-removed" }, `-${fmtInt(removed)}`),
  );
}

export const badgeNode = (text: string) => h("span", { class: "t-badge" }, text);

export const changeNote = (...content: (string | Node)[]) =>
  h("p", { class: "agent-change-note" }, ...content);
