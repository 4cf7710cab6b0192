/** The summary that the user's agent wrote, with the action items to tick. */
import type { ActionItem, InsightPoint, MeetingInsights } from "../../../common/contract/records/meetings.ts";
import { listOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { meetingDate, meetingPhase } from "../../../common/rules/meetings/formats.ts";
import { actionOf, insightSections, pointOf } from "../../../common/rules/meetings/insights-text.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { confirmed } from "./confirmed.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";
import { meetingAvatar } from "./speaker-look.ts";
import { createSummaryEditor, type SummaryEditor } from "./summary-editor.ts";

export interface SummaryView extends Pick<SummaryEditor, "edit" | "close" | "isOpen" | "buttons" | "forget"> {
  element: HTMLElement;
  /** Has a new summary written. Asks first if the user's own changes would be lost. */
  write(): Promise<void>;
}

export function createSummaryView(
  model: MeetingsModel,
  /** Called when the user begins to edit the text, and when that ends. */
  edited: (isEdited: boolean) => void,
): SummaryView {
  const { state } = model;
  const editor = createSummaryEditor(model, { redraw: draw, closed: () => editLink.focus() });
  const writeButton = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary", click: write },
    iconElement("sparkle"),
    "Write a summary",
  );
  const emptyTitle = h("h3", { class: "t-empty__title" });
  const emptyText = h("p", { class: "t-empty__text" });
  const empty = h(
    "div",
    { class: "t-empty" },
    iconElement("sparkle", 24),
    emptyTitle,
    emptyText,
    writeButton,
  );
  const editedNote = h("span", {}, "Edited by you.");
  const again = linkButton("Write it again", write);
  const editLink = linkButton("Edit", () => editor.edit());
  const byline = h(
    "p",
    { class: "meeting-byline" },
    h("span", {}, "Summary by your agent from the transcript."),
    editedNote,
    again,
    editLink,
  );
  const content = h("div", { class: "meeting-summary" });

  function draw(): void {
    const { shown } = state;
    const insights = shown?.insights ?? null;
    const isWriting = shown !== null && state.writing.has(shown.meeting.id);
    const isEditing = editor.isOpen();
    edited(isEditing);
    empty.hidden = insights !== null || isEditing;
    byline.hidden = insights === null || isEditing;
    content.hidden = insights === null || isEditing;
    if (isEditing || !shown) return;
    drawEmpty(meetingPhase(shown.meeting), isWriting);
    const editedAt = numberOf(insights?.edited_at);
    editedNote.hidden = editedAt === 0;
    editedNote.dataset.tip = `You edited this summary on ${meetingDate(editedAt)}`;
    setText(again, isWriting ? "Writing it again…" : "Write it again");
    again.disabled = isWriting;
    editLink.disabled = isWriting;
    content.replaceChildren(...(insights ? contentOf(shown.meeting.id, insights) : []));
  }

  function drawEmpty(phase: string, isWriting: boolean): void {
    const [title, text] =
      phase === "processing"
        ? ["Finishing the transcript…", "The summary can be written once the transcript is done."]
        : isWriting
          ? [
              "Writing the summary…",
              "Your connected agent is reading the transcript. This usually takes under a minute.",
            ]
          : [
              "No summary yet",
              "Your connected agent writes the summary and the action items from the transcript. Tamsel never writes one on its own.",
            ];
    setText(emptyTitle, title);
    setText(emptyText, text);
    writeButton.hidden = phase !== "ready" || isWriting;
  }

  function contentOf(id: string, insights: MeetingInsights): HTMLElement[] {
    const summary = textOf(insights.summary).trim();
    const actions = (listOf(insights.next_steps) as (string | ActionItem)[])
      .map(actionOf)
      .filter(({ task }) => task);
    const ticked = new Set(listOf(insights.done));
    const open = actions.filter(({ task }) => !ticked.has(task)).length;
    return [
      ...(summary ? [h("p", { class: "meeting-lead" }, summary)] : []),
      ...(actions.length > 0
        ? [
            h(
              "section",
              {},
              h("h3", {}, "Action items", h("small", {}, open > 0 ? `${open} open` : "All done")),
              ...actions.map((action) => actionRow(id, action, ticked.has(action.task))),
            ),
          ]
        : []),
      ...insightSections(insights, { decisions: "Decisions", keyPoints: "Key points" })
        .filter(({ bullets }) => listOf(bullets).length > 0)
        .map(({ title, bullets }) =>
          h("section", {}, h("h3", {}, textOf(title)), bulletList(listOf(bullets) as InsightPoint[])),
        ),
    ];
  }

  function actionRow(id: string, { task, owner }: { task: string; owner: string }, done: boolean) {
    return h(
      "div",
      { class: "meeting-action" },
      h(
        "button",
        {
          type: "button",
          class: "t-choice meeting-task",
          role: "checkbox",
          "aria-checked": String(done),
          "data-task": task,
          click: ({ currentTarget }: MouseEvent) => tick(id, task, currentTarget as HTMLElement),
        },
        h("span", { class: "t-check" }, iconElement("check")),
        h("span", {}, task),
      ),
      owner ? h("span", { class: "meeting-owner" }, meetingAvatar(owner, voiceOf(owner)), owner) : null,
    );
  }

  /** An action item names its owner, but the colours belong to voices. */
  function voiceOf(owner: string): string {
    const voices = Object.entries(state.shown?.speakers ?? {});
    return voices.find(([, name]) => name === owner)?.[0] ?? owner;
  }

  /** Shows the tick at once, and takes it back if it can't be saved. */
  async function tick(id: string, task: string, box: HTMLElement): Promise<void> {
    const done = box.ariaChecked !== "true";
    box.ariaChecked = String(done);
    try {
      await model.tickAction(id, task, done);
      const again = content.querySelector<HTMLElement>(`[data-task="${CSS.escape(task)}"]`);
      if (document.activeElement === document.body) again?.focus();
    } catch (error) {
      box.ariaChecked = String(!done);
      sayWhy(error);
    }
  }

  async function write(): Promise<void> {
    const { shown } = state;
    if (!shown || editor.isOpen() || state.writing.has(shown.meeting.id)) return;
    if (shown.insights?.edited_at && !(await agreesToLoseEdits())) return;
    // Another meeting may have come on screen while the question was open.
    if (state.shown?.meeting.id === shown.meeting.id) await model.writeSummary(shown.meeting.id);
  }

  model.on(["meeting", "summary"], () => {
    editor.followMeeting();
    draw();
  });
  return {
    element: h("div", {}, empty, byline, content, editor.element),
    write,
    edit: editor.edit,
    close: editor.close,
    isOpen: editor.isOpen,
    buttons: editor.buttons,
    forget: editor.forget,
  };
}

function bulletList(bullets: readonly InsightPoint[]): HTMLElement {
  return h(
    "ul",
    {},
    ...bullets.map((bullet) => {
      const { text, children } = pointOf(bullet);
      return h(
        "li",
        {},
        text,
        children.length > 0 && h("ul", {}, ...children.map((child) => h("li", {}, child))),
      );
    }),
  );
}

function linkButton(label: string, click: () => unknown): HTMLButtonElement {
  return h("button", { type: "button", class: "t-btn t-btn--sm t-btn--link", click }, label);
}

function agreesToLoseEdits(): Promise<boolean> {
  return confirmed({
    title: "Write the summary again?",
    text: "Writing the summary again replaces the edits you made. Continue?",
    yes: "Write it again",
    no: "Keep my edits",
  });
}
