/** Summary, transcript and notes of the open meeting. While it is recorded there is no summary to choose. */

import { meetingPhase } from "../../../common/rules/meetings/formats.ts";
import { countNoteLines } from "../../../common/rules/meetings/note-tasks.ts";
import { h } from "../../design/elements.ts";
import { type Segmented, segmented } from "../../design/segmented.ts";
import { productEvent } from "../../shared/product-events.ts";
import type { MeetingsModel } from "./model.ts";

export type MeetingTab = "insights" | "transcript" | "notes";

export interface MeetingTabs {
  element: HTMLElement;
  current(): MeetingTab;
  show(tab: MeetingTab): void;
  /** From now on the tab follows the meeting's phase again, until the user chooses one. */
  unpin(): void;
}

export function createMeetingTabs(
  { state, notes, on }: MeetingsModel,
  panels: Record<MeetingTab, HTMLElement>,
  shown: (tab: MeetingTab) => void,
): MeetingTabs {
  const element = h("div", { class: "t-seg--sm", "aria-label": "Parts of the meeting" });
  let tab: MeetingTab = "notes";
  let isPinned = false;
  let control: Segmented<MeetingTab> | undefined;
  let isRecording: boolean | undefined;

  function show(next: MeetingTab): void {
    if (next !== tab && state.shown) productEvent("meeting_tab_viewed", { tab: next });
    tab = next;
    for (const [name, panel] of Object.entries(panels)) panel.hidden = name !== tab;
    control?.set(tab, true);
    shown(tab);
  }

  function fit(): void {
    const meeting = state.shown?.meeting;
    if (!meeting) return;
    const phase = meetingPhase(meeting);
    if (isRecording !== (phase === "recording")) {
      isRecording = phase === "recording";
      control = segmented<MeetingTab>(element, {
        options: [
          ...(isRecording ? [] : [{ value: "insights" as const, label: "Summary" }]),
          { value: "transcript", label: isRecording ? "Live transcript" : "Transcript" },
          { value: "notes", label: "My notes", count: "" },
        ],
        value: tab,
        onChange(picked) {
          isPinned = true;
          show(picked);
        },
      });
    }
    const wanted = phase === "ready" ? "insights" : "transcript";
    show(!isPinned || (isRecording && tab === "insights") ? wanted : tab);
    countNotes();
  }

  function countNotes(): void {
    const { meeting } = state.shown ?? {};
    const count = meeting ? countNoteLines(notes.textOf(meeting.id) ?? meeting.user_notes ?? "") : 0;
    control?.setCount("notes", isRecording || count === 0 ? "" : count);
  }

  on(["meeting"], fit);
  on(["notes"], countNotes);
  return {
    element,
    current: () => tab,
    show,
    unpin() {
      isPinned = false;
    },
  };
}
