import type { ChatMessage, HelperMessage } from "../../../../common/contract/records/chat-message.ts";
import { isAgentText } from "../../../../common/rules/chats/turn-answer.ts";
import { h } from "../../../design/elements.ts";
import { type LiveTurn, liveTail } from "../model/work/live-turn.ts";
import { replyRiseIn } from "./entrances.ts";
import { type KeptRows, placeRows } from "./kept-rows.ts";
import { renderMarkdown } from "./markdown/blocks.ts";
import { messageRow, type TurnDrawing } from "./message-row.ts";
import { helperGroup } from "./rows/helper-row.ts";

/** About as many as a tall screen shows. */
const BLOCK_ROWS = 50;

type Mark = LiveTurn["marks"][number];

/**
 * A turn's messages in the order they happened, which only ever grows at the bottom. Words that are streamed but not
 * saved yet stand before the step that cut them off.
 */
export function timelineRows(parts: readonly ChatMessage[], drawing: TurnDrawing): HTMLElement[] {
  const { live, rows } = drawing;
  const marks = new Map(live?.marks.map((mark) => [mark.id, mark]));
  const timeline: HTMLElement[] = [];
  let run: HTMLElement[] = [];
  /** Helpers that were started one right after the other. */
  let helpers: HelperMessage[] = [];
  let position = 0;

  function endHelpers(): void {
    if (!helpers[0]) return;
    const drawn = helpers.map((helper) => messageRow(helper, drawing));
    timeline.push(helperGroup(helpers, drawn, { chatId: drawing.chat.id, rows }));
    helpers = [];
  }

  function endRun(): void {
    endHelpers();
    if (!run[0]) return;
    timeline.push(toolRun(run, rows));
    run = [];
  }

  function add(row: HTMLElement): void {
    endRun();
    timeline.push(row);
  }

  function addWordsBefore(mark: Mark | undefined): void {
    if (!live || !mark || mark.at <= position) return;
    const words = live.text.slice(position, mark.at).trim();
    position = mark.at;
    if (words)
      add(rows.keep(`words:${mark.id}`, [words], () => streamedNote(words, drawing.chat.cwd, live, mark)));
  }

  for (const part of parts) {
    addWordsBefore(marks.get(part.id));
    if (drawing.plan?.tools.has(part)) continue;
    if (part.kind === "agent") {
      if (run[0]) endRun();
      helpers.push(part);
      continue;
    }
    endHelpers();
    const row = messageRow(part, drawing);
    if (isAgentText(part)) row.classList.add("agent-note");
    if (part.kind === "tool") run.push(row);
    else add(row);
  }
  // The last words may have been cut off by a step that isn't drawn.
  addWordsBefore(live?.marks.at(-1));
  endRun();
  if (drawing.running) markNewest(timeline, parts, drawing);
  return timeline;
}

/**
 * Tool rows are put into blocks, so that the browser can skip those off screen. A full block is first laid
 * out for one draw, so that the browser knows its true height.
 */
function toolRun(tools: readonly HTMLElement[], rows: KeptRows): HTMLElement {
  const host = (kind: string, first: HTMLElement) =>
    rows.keep(`${kind}:${first.dataset.rowKey}`, [], () => h("div", { class: "agent-tool-run" }));
  const blocks: HTMLElement[] = [];
  for (let at = 0; at < tools.length; at += BLOCK_ROWS) {
    const block = host("block", tools[at]!);
    block.classList.toggle("is-at-rest", block.childElementCount === BLOCK_ROWS);
    placeRows(block, tools.slice(at, at + BLOCK_ROWS));
    blocks.push(block);
  }
  const run = host("run", tools[0]!);
  placeRows(run, blocks);
  return run;
}

function streamedNote(words: string, cwd: string, live: LiveTurn, mark: Mark): HTMLElement {
  const note = h("div", { class: "agent-msg-text agent-note" }, renderMarkdown(words, cwd));
  replyRiseIn(note, live.arrivals.get(mark.id));
  return note;
}

function markNewest(
  timeline: HTMLElement[],
  parts: readonly ChatMessage[],
  { chat, live, rows }: TurnDrawing,
): void {
  const writing = live !== undefined && liveTail(live).trim() !== "";
  const notes = timeline.filter((row) => row.classList.contains("agent-note"));
  for (const note of notes) note.classList.toggle("is-newest", !writing && note === notes.at(-1));

  // Claude names a tool when it starts; the others only once it has finished.
  const namesToolsEarly = (chat.coderChoiceId || "claude").split(":")[0] === "claude";
  const tools = parts.filter((part) => part.kind === "tool");
  for (const tool of tools) {
    const row = rows.get(tool.id);
    const ran = !tool.refused;
    row?.classList.toggle("is-running", ran && namesToolsEarly && !writing && tool === parts.at(-1));
    if (row) highlightLatestTool(row, ran && tool === tools.at(-1));
  }
}

function highlightLatestTool(row: HTMLElement, latest: boolean): void {
  if (row.classList.contains("is-latest") === latest) return;
  row.classList.toggle("is-latest", latest);
  row.ariaCurrent = latest ? "step" : null;
}
