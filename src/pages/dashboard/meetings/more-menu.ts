import type { MeetingDetail } from "../../../common/contract/records/meetings.ts";
import { meetingPhase } from "../../../common/rules/meetings/formats.ts";
import { labelledParticipants, speakerDisplay } from "../../../common/rules/meetings/transcript.ts";
import type { MenuItem } from "../../design/menu.ts";

export interface MeetingActions {
  editSummary(): void;
  writeSummary(): void;
  copyTranscript(): void;
  nameSpeakers(): void;
  deleteMeeting(): void;
}

/** The menu of what can be done with a meeting. `isWriting` means that its summary is being written. */
export function meetingMenu(shown: MeetingDetail, isWriting: boolean, actions: MeetingActions): MenuItem[] {
  const isReady = meetingPhase(shown.meeting) === "ready";
  const others = labelledParticipants(shown);
  const allNamed = others.every((participant) => speakerDisplay(participant).named);
  return [
    {
      label: "Edit summary",
      icon: "pencil",
      disabled: !isReady || !shown.insights || isWriting,
      act: actions.editSummary,
    },
    {
      label: "Write the summary again",
      icon: "retry",
      disabled: !isReady || isWriting,
      act: actions.writeSummary,
    },
    {
      label: "Copy transcript",
      icon: "copy",
      disabled: !shown.transcript?.length,
      act: actions.copyTranscript,
    },
    {
      label: allNamed ? "Rename speakers…" : "Name speakers…",
      icon: "person",
      disabled: others.length === 0 || !isReady,
      act: actions.nameSpeakers,
    },
    "-",
    {
      label: "Delete meeting…",
      icon: "trash",
      danger: true,
      disabled: shown.meeting.status === "recording",
      act: actions.deleteMeeting,
    },
  ];
}
