/** The user's own notes: to read, with boxes to tick, and to edit as the plain text that they are. */

import { noteTask, tickNoteTask } from "../../../common/rules/meetings/note-tasks.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import type { MeetingsModel } from "./model.ts";

const PLACEHOLDER =
  "Write your own notes. They are kept apart from the summary, and Tamsel never rewrites them. Start a line with - [ ] to make a to-do.";

export interface NotesView {
  element: HTMLElement;
}

export function createNotesView({ state, notes, on }: MeetingsModel): NotesView {
  /**
   * The meeting whose notes are drawn. What is typed is saved there, even if another one is selected by then.
   */
  let meetingId = "";

  const face = h("div", { class: "meeting-notes-face", click: edit });
  const pad = h("textarea", {
    class: "meeting-notes-pad",
    placeholder: PLACEHOLDER,
    "aria-label": "My notes",
    hidden: true,
    input: () => notes.type(meetingId, pad.value),
    blur: read,
  });
  const editButton = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm t-btn--plain", click: edit },
    iconElement("pencil", 14),
    "Edit notes",
  );
  const footer = h("span", { class: "meeting-notes-state", role: "status" });

  const textOf = () => notes.textOf(meetingId) ?? state.shown?.meeting.user_notes ?? "";

  function edit(): void {
    if (!meetingId) return;
    pad.value = textOf();
    face.hidden = true;
    editButton.hidden = true;
    pad.hidden = false;
    pad.focus();
    pad.setSelectionRange(pad.value.length, pad.value.length);
  }

  function read(): void {
    void notes.flush(meetingId);
    pad.hidden = true;
    face.hidden = false;
    editButton.hidden = false;
    drawFace();
  }

  function drawFace(): void {
    const text = textOf();
    if (!text.trim()) {
      face.replaceChildren(
        h("p", { class: "meeting-hint" }, "Type your own notes. Start a line with - [ ] to make a task."),
      );
      return;
    }
    face.replaceChildren(...text.split("\n").map((line, index) => lineElement(line, index)));
  }

  function lineElement(line: string, index: number): HTMLElement {
    const task = noteTask(line);
    if (!task) return h("p", {}, line);
    const box = h(
      "button",
      {
        type: "button",
        class: "t-choice meeting-task",
        role: "checkbox",
        "aria-checked": String(task.done),
        click(event: MouseEvent) {
          event.stopPropagation();
          tick(index, !task.done);
        },
      },
      h("span", { class: "t-check" }, iconElement("check")),
      h("span", {}, task.text),
    );
    return box;
  }

  function tick(index: number, done: boolean): void {
    const next = tickNoteTask(textOf(), index, done);
    if (next === null) return;
    notes.hold(meetingId, next);
    void notes.flush(meetingId);
    drawFace();
    (face.children[index] as HTMLElement | undefined)?.focus();
  }

  function drawMeeting(): void {
    const id = state.shown?.meeting.id ?? "";
    const isNew = id !== meetingId;
    // The same meeting was read again while the user types.
    if (!isNew && document.activeElement === pad) return;
    // Saved before `meetingId` changes. Hiding the pad blurs it, which would save the notes under the new
    // meeting.
    if (isNew && !pad.hidden) read();
    meetingId = id;
    drawFace();
    drawState();
  }

  function drawState(): void {
    const isUnsaved = notes.textOf(meetingId) !== undefined;
    const isRecording = state.shown?.meeting.status === "recording";
    setText(
      footer,
      notes.hasFailed(meetingId)
        ? "Not saved yet. Tamsel keeps trying."
        : isUnsaved
          ? "Saving…"
          : isRecording && textOf()
            ? "Saved. The summary will take your notes in when you ask for one."
            : "",
    );
  }

  on(["meeting"], drawMeeting);
  on(["notes"], drawState);
  return {
    element: h(
      "div",
      { class: "meeting-notes" },
      face,
      pad,
      h("div", { class: "meeting-notes-foot" }, editButton, footer),
    ),
  };
}
