/** What fills a chat's context window, and the way to compact it now. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { CompactStatus, ContextSummary } from "../../../../common/contract/context.ts";
import type { ChatAddress } from "../../../../common/contract/records/chat.ts";
import type { ContextPart } from "../../../../common/contract/records/chat-message.ts";
import { roundTokens } from "../../../../common/rules/chats/format-tokens.ts";
import { buttonSpinner } from "../../../design/busy.ts";
import { h } from "../../../design/elements.ts";
import { menu } from "../../../design/menu.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { productEvent } from "../../../shared/product-events.ts";
import { addressOf, findChat } from "../model/chats/listed-chats.ts";
import { flashNote } from "../model/notes.ts";
import { previewColumn } from "../model/preview/column.ts";
import type { TabEditor } from "../model/preview/tabs.ts";
import { FIGURES_UNREAD, iconLine, panelButton, panelHead, panelNote, repaint } from "./panel-parts.ts";
import { openSidePanel } from "./side-panel.ts";
import { keepTypedNotes, typedNotes } from "./typed-notes.ts";

type Figures = Pick<ContextSummary, "used" | "window" | "rows" | "compactAt" | "fresh">;

/**
 * The outcome decides what stands in the button's place: "done" a check mark with the word,
 * "error" a button to try again. With "not done" the usual button stays and the word goes below
 * it. A line, if there is one, takes the place of the outlook.
 */
interface Result {
  outcome: "done" | "not done" | "error";
  word: string;
  line?: string;
}

const ROWS: Record<ContextPart, { label: string; chart: number }> = {
  baseline: { label: "System and tools", chart: 4 },
  yours: { label: "Your messages", chart: 1 },
  answers: { label: "Agent answers", chart: 2 },
  tools: { label: "Tool results", chart: 3 },
  rest: { label: "Everything else", chart: 4 },
};

/**
 * Also stands for a call that failed and for a status without a row in RESULTS.
 */
const FAILED: Result = {
  outcome: "error",
  word: "Couldn’t write the summary. Check that the agent is signed in, then try again.",
};
/**
 * Partial on purpose: a status that is missing here is shown as FAILED, so a new good status needs
 * a row of its own.
 */
const RESULTS: Partial<Record<CompactStatus, Result>> = {
  swapped: { outcome: "done", word: "Compacted" },
  waiting: { outcome: "done", word: "Summary saved", line: "It takes over when the current answer ends." },
  moved: { outcome: "done", word: "Summary saved", line: "The agent you switched to starts from it." },
  edited: {
    outcome: "done",
    word: "Your notes were kept",
    line: "You edited the summary meanwhile, so yours stays.",
  },
  nothing: { outcome: "not done", word: "Nothing to compact yet." },
  stopped: { outcome: "not done", word: "Stopped, because the chat changed." },
  busy: { outcome: "not done", word: "A summary is already being written." },
};
const NOT_MEASURED = "Measured after the agent’s next answer.";

/** The figures are read first, so that the popover opens at its final height. */
export async function prepareContextPopover(anchor: HTMLElement, chatId: string): Promise<() => void> {
  // The chat has to be in the list at this moment. The address is kept, so later calls still go to
  // the same chat if another one is opened.
  const address = addressOf(chatId)!;
  const content = h("div");
  let summary: Answer<ContextSummary>;
  let result: Result | undefined;
  // Covers the time between the press and the answer, when the summary read earlier doesn't yet
  // say that one is being written.
  let isCompacting = false;

  async function refresh(): Promise<void> {
    // paint reads summary without a check, so this has to be set once before the first paint. The
    // call to refresh before the opener is returned sees to that.
    summary = await answerOf(window.zpAgent.chatContextSummary(address));
    paint();
  }

  function paint(): void {
    // Either sign of writing is enough: this popover's own press, or a summary that the app began
    // by itself.
    if (summary.ok) repaint(content, wholeSummary({ ...summary, writing: summary.writing || isCompacting }));
    else repaint(content, [panelHead("Context"), iconLine("warning", summary.error || FIGURES_UNREAD)]);
  }

  function wholeSummary(figures: ContextSummary): (Node | false)[] {
    // An earlier result is held back during writing. Otherwise its check mark or its "Try again"
    // would take the place of the loading button.
    const shown = figures.writing ? undefined : result;
    const see = panelButton("See the summary", () => openContextFile(address), "t-btn--plain");
    return [
      ...breakdown(figures),
      h("p", { role: "status" }, ...(shown?.line ? [shown.line] : outlook(figures))),
      h("div", { class: "agent-side-foot" }, compactControl(figures, shown, compact), see),
      closingNote(figures, shown),
    ];
  }

  async function compact(): Promise<void> {
    isCompacting = true;
    // Painted at once, so the button turns to loading and can't be pressed a second time during
    // the wait.
    paint();
    const answer = await answerOf(window.zpAgent.chatCompactNow(address));
    // Cleared before the refresh, whose paint would otherwise still show the loading button and
    // hide the result.
    isCompacting = false;
    // A failed call gives false and an unlisted status gives undefined. Both fall through to
    // FAILED.
    result = (answer.ok && RESULTS[answer.status]) || FAILED;
    await refresh();
  }

  await refresh();
  // Opening is left to the caller and nothing is shown before. The event is sent here, so that a
  // popover that was prepared but not opened isn't counted.
  return () => {
    openSidePanel({
      anchor,
      above: true,
      label: "Context",
      className: "agent-context-pop",
      content,
      refresh,
    });
    productEvent("usage_details_viewed", { report_kind: "context" });
  };
}

type Row = (typeof ROWS)[ContextPart] & { tokens: number; exact: boolean };

function breakdown(figures: Figures): (Node | false)[] {
  // Before a fresh session the old parts no longer apply, so none are listed. A key without a row
  // in ROWS is dropped too, since it would have neither label nor colour.
  const known = figures.fresh ? [] : figures.rows.filter(({ key, tokens }) => tokens > 0 && key in ROWS);
  const rows = known.map((row) => ({ ...row, ...ROWS[row.key] }));
  // The free space is listed only beside other rows. Alone it would suggest a measurement that
  // there isn't.
  return [head(figures), bar(rows, figures), ...rows.map(legendRow), rows.length > 0 && freeRow(figures)];
}

function head({ used, window, fresh }: Figures): HTMLElement {
  if (fresh || !used || !window) return panelHead("Context", fresh ? "Fresh session" : "Not measured yet");
  // Rounded to whole percents and not capped: 50,000 of 200,000 reads 25%, and 210,000 reads 105%,
  // while the bar stops at its end.
  const percent = Math.round((used / window) * 100);
  return panelHead("Context", `${roundTokens(used)} of ${roundTokens(window)} · ${percent}%`);
}

function bar(rows: Row[], { window, compactAt }: Figures): HTMLElement {
  // A part's width in percent of the window: 30,000 of 200,000 gives 15%. An unknown window gives
  // 0%, which avoids a division by zero, and the cap keeps the mark for auto compact inside the
  // bar.
  const share = (tokens: number) => `${window > 0 ? Math.min(100, (tokens / window) * 100) : 0}%`;
  const pieces = rows.map(({ tokens, chart }) =>
    h("i", { style: `width: ${share(tokens)}; background: var(--chart-${chart})` }),
  );
  // The mark needs both figures. Without them it is false, and the bar is drawn without it.
  const tick =
    compactAt > 0 && window > 0 && h("span", { style: `left: ${share(compactAt)}` }, "Auto compact");
  return h("div", { class: "agent-context-bar" }, h("div", {}, ...pieces), tick);
}

/**
 * An estimated count carries a "~" and a tip that says where it comes from. An exact one has
 * neither.
 */
function legendRow({ label, chart, tokens, exact }: Row): HTMLElement {
  const title = !exact && "Estimated from the size of what was said";
  const count = h("span", { title }, `${exact ? "" : "~"}${roundTokens(tokens)}`);
  return h(
    "div",
    { class: "agent-side-row", style: `--c: var(--chart-${chart})` },
    h("span", {}, label),
    count,
  );
}

/**
 * What is left of the window: with 50,000 of 200,000 used, 150,000 is free.
 */
function freeRow({ used, window }: Figures): HTMLElement | false {
  return (
    window > 0 && h("div", { class: "agent-side-row" }, h("span", {}, "Free"), roundTokens(window - used))
  );
}

/**
 * The order of the cases matters. A fresh session is named first, as its figures say nothing yet,
 * and writing comes before the distance to the auto point, which the new summary will change. No
 * auto point gives no sentence.
 */
function outlook({ fresh, used, writing, compactAt }: ContextSummary): (Node | string)[] {
  if (fresh) return ["The next message starts a fresh session from the summary."];
  if (!used) return [NOT_MEASURED];
  if (writing) return ["Writing the summary in the background. You can keep working."];
  if (!compactAt) return [];
  // The point itself counts as passed. With the point at 160,000, a use of 50,000 leaves 110,000,
  // while 160,000 already reads as past it.
  return used >= compactAt
    ? [h("b", {}, "Past the auto point."), " Tamsel compacts it in the background."]
    : [h("b", {}, `${roundTokens(compactAt - used)} left`), " before Tamsel compacts on its own."];
}

/**
 * The result is undefined while a summary is being written, so the first two cases can't hide the
 * loading button. "Not done" falls through to the usual button, which can be pressed again if the
 * chat can be compacted.
 */
function compactControl(
  { writing, canCompact }: ContextSummary,
  result: Result | undefined,
  compact: () => unknown,
) {
  if (result?.outcome === "done") return iconLine("check", result.word);
  if (result?.outcome === "error") return panelButton("Try again", compact);
  const button = panelButton("Compact now", compact, writing ? "is-loading" : "");
  // Disabled during writing as well, so a press can't ask for a second summary.
  button.disabled = writing || !canCompact;
  if (writing) button.prepend(buttonSpinner());
  return button;
}

/**
 * An error puts its word here, because its place above is taken by "Try again". For "done" the
 * word stands there already and nothing follows, while "not done" is explained here under the
 * button.
 */
function closingNote(
  { canCompact, writing, fresh }: ContextSummary,
  result: Result | undefined,
): Node | false {
  if (result?.outcome === "error") return iconLine("warning", result.word);
  if (result) return result.outcome === "not done" && panelNote(result.word);
  if (fresh) return false;
  return panelNote(
    canCompact || writing
      ? "Your messages stay on screen. The agent continues from a summary plus your last two exchanges."
      : "Nothing to compact yet. This chat is still short.",
  );
}

async function openContextFile(address: ChatAddress): Promise<void> {
  // Closed before the file is asked for, so the popover doesn't cover the preview or the error
  // note.
  menu.close();
  const answer = await answerOf(window.zpAgent.chatContextFile(address));
  if (!answer.ok) return flashNote(answer.error || "The context page could not be opened.", "error");
  // The chat may have left the list meanwhile, or its title may be blank. The tab is then called
  // just "Context".
  const title = findChat(address.chatId)?.title.trim();
  await (await previewColumn()).openPath(answer.path, {
    label: title ? `Context: ${title}` : "Context",
    editor: contextNoteEditor(address, answer.note !== ""),
  });
}

/**
 * Joins the note that the main process stores with the text typed but not saved, which typed-notes
 * keeps for each chat. The closure remembers only whether a stored note exists, for the label.
 */
function contextNoteEditor(address: ChatAddress, hasNote: boolean): TabEditor {
  let hasNow = hasNote;
  return {
    // A getter, so each reading takes the present state. Unsaved text comes first, then whether a
    // note is stored.
    get label() {
      if (typedNotes(address.chatId) !== null) return "Go on editing";
      return hasNow ? "Edit" : "Add notes";
    },
    title: "Edit what the agent remembers",
    hint: "What the agent remembers. Your changes reach it with your next message.",
    placeholder:
      'Rules, decisions and facts the agent should keep, for example "Always use the staging database".',
    // Asked for again when the editor opens, since the note may have changed after the tab was
    // opened.
    async load() {
      const read = await answerOf(window.zpAgent.chatContextFile(address));
      if (!read.ok) return { ok: false, error: read.error || "The notes could not be read." };
      return {
        ok: true,
        text: read.note,
        typed: typedNotes(address.chatId),
        // The mark noteThrough of this reading goes back with the save as basedOnThrough, so a
        // save names the state that its text was written over. Reading it anew at the save would
        // lose that link.
        save: (text) => save(text, read.noteThrough),
      };
    },
    // Keeps what is typed under the chat's id, outside this editor, where the next load finds it
    // again.
    keep: (typed) => keepTypedNotes(address.chatId, typed),
  };

  async function save(text: string, basedOnThrough: number): Promise<Answer> {
    const saved = await answerOf(window.zpAgent.chatContextNoteSave({ ...address, text, basedOnThrough }));
    if (!saved.ok) return { ok: false, error: saved.error || "The notes could not be saved." };
    // Taken from the answer to the save, so the label changes between "Add notes" and "Edit"
    // without another reading. A failed save returns earlier and leaves it as it was.
    hasNow = saved.note;
    return saved;
  }
}
