/**
 * Edits the summary as one plain text. If the user opens another meeting or the page ends, the text waits
 * until its own meeting is opened again.
 */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import {
  insightsFromText,
  insightsToText,
  isEmptyInsights,
} from "../../../common/rules/meetings/insights-text.ts";
import { h } from "../../design/elements.ts";
import { command } from "../../shared/key-presses.ts";
import { changeStoredFields, readStoredJson } from "../../shared/page-store.ts";
import { showToast } from "../../shared/toast.ts";
import { confirmed } from "./confirmed.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";

const DRAFTS_KEY = "tamsel_meeting_summaries_unsaved";
const HINT =
  '"## " starts a section, "- " a point, an indented "- " a sub point, "- [ ] " an action item, and " · Name" at the end of one names its owner.';

interface Draft {
  meetingId: string;
  /** The text when the editor was opened, to tell whether it has changed. */
  opening: string;
  text: string;
  isSaving: boolean;
}

export interface SummaryEditor {
  element: HTMLElement;
  /** Cancel and Save. */
  buttons: HTMLElement;
  isOpen(): boolean;
  edit(): void;
  /** Asks before it drops changes. Resolves to false if the user keeps editing. */
  close(): Promise<boolean>;
  /** Shows the unsaved text of the meeting on screen, if there is one. */
  followMeeting(): void;
  /** Drops the text of a meeting that was deleted. */
  forget(meetingId: string): void;
}

export interface SummaryEditorParts {
  redraw(): void;
  /** The editor has closed while it had the focus. */
  closed(): void;
}

export function createSummaryEditor(
  model: MeetingsModel,
  { redraw, closed }: SummaryEditorParts,
): SummaryEditor {
  const { state } = model;
  const drafts = storedDrafts();
  let current: Draft | null = null;

  const box = h("textarea", {
    class: "t-field meeting-summary-box",
    "aria-label": "Summary",
    input() {
      if (!current) return;
      current.text = box.value;
      storeDraft(current);
    },
    keydown(event: KeyboardEvent) {
      if (event.isComposing) return;
      if (event.key === "Escape") {
        event.preventDefault();
        void close();
      }
      if (command("Enter")(event)) {
        event.preventDefault();
        void save();
      }
    },
  });
  const cancel = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--plain", click: () => void close() },
    "Cancel",
  );
  const saveButton = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--primary", click: () => void save() },
    "Save",
  );
  const buttons = h("div", { class: "meeting-edit-buttons", hidden: true }, cancel, saveButton);
  const element = h("div", { hidden: true }, box, h("p", { class: "meeting-hint" }, HINT));

  function show(draft: Draft | null): void {
    current = draft;
    element.hidden = !draft;
    buttons.hidden = !draft;
    if (draft) box.value = draft.text;
    drawSaving();
  }

  function drawSaving(): void {
    const isSaving = current?.isSaving === true;
    box.readOnly = isSaving;
    cancel.disabled = isSaving;
    saveButton.disabled = isSaving;
    saveButton.textContent = isSaving ? "Saving..." : "Save";
  }

  function edit(): void {
    const { shown } = state;
    if (!shown?.insights || current || state.writing.has(shown.meeting.id)) return;
    const text = insightsToText(shown.insights);
    const draft = { meetingId: shown.meeting.id, opening: text, text, isSaving: false };
    drafts.set(draft.meetingId, draft);
    show(draft);
    redraw();
    box.focus();
    box.setSelectionRange(0, 0);
  }

  function forget(meetingId: string): void {
    drafts.delete(meetingId);
    changeStoredFields(DRAFTS_KEY, (stored) => ({ ...stored, [meetingId]: undefined }));
  }

  function finish(draft: Draft): void {
    forget(draft.meetingId);
    if (current !== draft) return;
    // The focus stays where it is if the user has moved it elsewhere.
    const { activeElement } = document;
    const hadFocus = [element, buttons].some((part) => part.contains(activeElement));
    show(null);
    redraw();
    if (hadFocus || activeElement === document.body) closed();
  }

  async function close(): Promise<boolean> {
    const draft = current;
    if (!draft) return true;
    if (draft.isSaving) return false;
    if (draft.text !== draft.opening && !(await agreesToDiscard())) return false;
    finish(draft);
    return true;
  }

  async function save(): Promise<void> {
    const draft = current;
    if (!draft || draft.isSaving) return;
    if (draft.text === draft.opening) return finish(draft);
    const insights = insightsFromText(draft.text);
    if (isEmptyInsights(insights)) {
      showToast("Nothing left to save. Use Cancel to keep the old insights.", "error");
      return;
    }
    draft.isSaving = true;
    drawSaving();
    try {
      await model.saveSummary(draft.meetingId, insights);
      finish(draft);
      showToast("Insights saved");
    } catch (error) {
      sayWhy(error);
    } finally {
      draft.isSaving = false;
      drawSaving();
    }
  }

  return {
    element,
    buttons,
    isOpen: () => current !== null,
    edit,
    close,
    followMeeting() {
      const id = state.shown?.meeting.id ?? "";
      if (current?.meetingId !== id) show(drafts.get(id) ?? null);
    },
    forget,
  };
}

/** Only a text that differs from the one at the opening is worth storing. */
function storeDraft({ meetingId, opening, text }: Draft): void {
  const kept = text === opening ? undefined : { opening, text };
  changeStoredFields(DRAFTS_KEY, (stored) => ({ ...stored, [meetingId]: kept }));
}

function storedDrafts(): Map<string, Draft> {
  const drafts = new Map<string, Draft>();
  for (const [meetingId, stored] of Object.entries(fieldsOf(readStoredJson(DRAFTS_KEY)))) {
    const { opening, text } = fieldsOf(stored);
    if (typeof opening === "string" && typeof text === "string")
      drafts.set(meetingId, { meetingId, opening, text, isSaving: false });
  }
  return drafts;
}

const agreesToDiscard = () =>
  confirmed({
    title: "Discard your changes?",
    text: "Discard your changes to these insights?",
    yes: "Discard",
    no: "Keep editing",
  });
