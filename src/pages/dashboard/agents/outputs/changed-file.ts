/** One file of a turn in the Changes tab. It keeps what the reader did in it, and draws only itself again. */
import type { TurnFile } from "../../../../common/contract/records/outputs.ts";
import {
  type DiffLine,
  type Gap,
  gapsOf,
  lineNumber,
  parseDiff,
  splitRows,
} from "../../../../common/rules/preview/diff-layout.ts";
import { h } from "../../../design/elements.ts";
import { iconButton, onPress } from "../../../design/icon-button.ts";
import { iconElement } from "../../../design/icons.ts";
import { countLabel } from "../../../shared/formats.ts";
import { previewColumn } from "../model/preview/column.ts";
import { textButton } from "../model/preview/controls.ts";
import { colourLines, diffRow, inChunks, linesNode, whenInSight } from "../turns/changes/code-lines.ts";
import { changeNote, fileMarks } from "../turns/changes/file-marks.ts";
import { copyButton } from "../turns/copy-button.ts";
import { languageForPath } from "../turns/markdown/code-tokens.ts";

/** A file with more changed lines starts folded, so that a rewritten lock file doesn't slow the tab down. */
const LARGE_FILE_LINES = 200;
const REVEAL_STEP = 20;

interface Needs {
  /** Enough other files are drawn at once. */
  isFar: boolean;
  isSplit(): boolean;
  /** Null when the file is no longer what the turn left. */
  readLines(from: number, to: number): Promise<string[] | null>;
  onFold(): void;
}

export type ChangedFile = ReturnType<typeof changedFile>;

export function changedFile(file: TurnFile, { isFar, isSplit, readLines, onFold }: Needs) {
  const isDeleted = file.status === "deleted";
  const changed = file.added + file.removed;
  /** The lines that were revealed, by the hunk that their gap stands before. */
  const revealed = new Map<number, DiffLine[]>();
  let isLargeOpen = false;
  let hasMoved = false;
  let isRevealing = false;

  const openFile = async () => (await previewColumn()).openPath(file.full);
  const toggle = h(
    "button",
    {
      type: "button",
      class: "agent-changes-toggle",
      "aria-expanded": "true",
      click: () => fold(!body.hidden),
    },
    iconElement("chevron-right", 12),
    ...fileMarks(file),
  );
  const open = iconButton("file", "Open file");
  onPress(open, openFile);
  open.disabled = isDeleted;
  if (isDeleted) open.dataset.tip = "This file was deleted";
  const body = h("div", {
    class: "agent-diff-body",
    role: "group",
    tabindex: 0,
    "aria-label": `Changes in ${file.path}`,
  });
  const head = h(
    "div",
    { class: "agent-diff-head" },
    toggle,
    copyButton("Copy path", () => file.path),
    open,
  );
  const element = h("div", { class: "agent-diff-file" }, head, body);
  /** Stands for the lines of a file that is far, until they come into sight. */
  const room = h("div", { class: "agent-line-chunk", style: `--rows: ${file.diff.split("\n").length}` });
  const isDrawn = () => room.parentNode !== body;
  whenInSight(room, draw);
  if (isFar && changed <= LARGE_FILE_LINES) body.append(room);
  else draw();
  return {
    element,
    path: file.path,
    redraw: () => isDrawn() && draw(),
    drawAhead: () => isDrawn() || draw(),
    fold,
    isFolded: () => Boolean(body.hidden),
  };

  function fold(isFolded: boolean): void {
    body.hidden = isFolded;
    toggle.ariaExpanded = String(!isFolded);
    onFold();
  }

  function draw(): void {
    const hadFocus = body.contains(document.activeElement);
    const gap = hadFocus && (document.activeElement as HTMLElement).dataset.gap;
    body.replaceChildren(...content());
    if (hadFocus)
      (body.querySelector<HTMLElement>(`[data-gap="${gap}"]`) ?? body).focus({ preventScroll: true });
  }

  function content(): Node[] {
    const size = `Large change: ${countLabel(changed, "line")}`;
    if (file.binary) return [changeNote("Binary file. Its contents are not shown.")];
    if (file.cut)
      return [
        changeNote(
          `${size}, too large to keep.`,
          Object.assign(textButton("Open file", openFile), { disabled: isDeleted }),
        ),
      ];
    if (changed > LARGE_FILE_LINES && !isLargeOpen)
      return [changeNote(`${size}. Folded so the tab opens fast.`, textButton("Show changes", showLarge))];
    const note = changeNote("Only the lines the agent reported are shown. Open the file to see all of it.");
    return file.partial ? [note, diffNode()] : [diffNode()];
  }

  function showLarge(): void {
    isLargeOpen = true;
    draw();
  }

  function diffNode(): HTMLElement {
    const hunks = parseDiff(file.diff);
    const gaps = new Map((file.partial ? [] : gapsOf(hunks, file.lines)).map((gap) => [gap.before, gap]));
    const rows = hunks.flatMap(({ lines }, at) => [
      ...(file.partial && at > 0 ? [h("div", { class: "agent-edit-gap" }, "⋯")] : gapButton(gaps.get(at))),
      ...block([...(revealed.get(at) ?? []), ...lines]),
    ]);
    const after = [...block(revealed.get(hunks.length) ?? []), ...gapButton(gaps.get(hunks.length), true)];
    const ends = hunks.flatMap(({ oldStart, lines }) => [lineNumber(lines.at(-1)!), oldStart + file.removed]);
    return linesNode(Math.max(file.lines, ...ends), [...rows, ...after]);
  }

  function block(lines: DiffLine[]): Node[] {
    const colours = colourLines(lines, languageForPath(file.path));
    if (!isSplit()) return inChunks(lines, (line) => diffRow(line, colours));
    const half = (line: DiffLine | undefined, side: "o" | "n") =>
      line ? diffRow(line, colours, [line[side]]) : h("div", { class: "agent-diff-nothing" });
    return inChunks(splitRows(lines), ([old, now]) =>
      h("div", { class: "agent-diff-pair" }, half(old, "o"), half(now, "n")),
    );
  }

  function gapButton(gap: Gap | undefined, isLast = false): Node[] {
    const hidden = gap ? gap.to - gap.from + 1 - (revealed.get(gap.before)?.length ?? 0) : 0;
    if (!gap || hidden <= 0) return [];
    const count = Math.min(REVEAL_STEP, hidden);
    // Lines are revealed next to the hunk that the reader is looking at.
    const from = isLast ? gap.to - hidden + 1 : gap.from + hidden - count;
    const works = file.canExpand && !hasMoved;
    const marks = {
      "data-gap": gap.before,
      "data-tip": hasMoved ? "This file has changed since this turn" : works && `Show ${count} more`,
      "aria-disabled": !works && "true",
      tabindex: file.canExpand ? 0 : -1,
      click: () => works && reveal(gap, from, count),
    };
    const label = countLabel(hidden, "unchanged line");
    return [
      h(
        "button",
        { type: "button", class: "agent-diff-gap", ...marks },
        iconElement("chevron-updown", 12),
        label,
      ),
    ];
  }

  async function reveal({ before, shift }: Gap, from: number, count: number): Promise<void> {
    if (isRevealing) return;
    isRevealing = true;
    const texts = await readLines(from, from + count - 1);
    isRevealing = false;
    hasMoved = texts === null;
    const lines = (texts ?? []).map(
      (s, at): DiffLine => ({ t: "ctx", n: from + at, o: from + at + shift, s }),
    );
    revealed.set(
      before,
      [...(revealed.get(before) ?? []), ...lines].sort((one, other) => one.n! - other.n!),
    );
    draw();
  }
}
