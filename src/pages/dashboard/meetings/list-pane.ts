/** The recorded meetings under the headings of their days, with a search and the switch for noticing calls. */
import type { MeetingRow } from "../../../common/contract/records/meetings.ts";
import {
  meetingClockTime,
  meetingDayGroup,
  meetingDuration,
  meetingMinutes,
  speakerCountLabel,
} from "../../../common/rules/meetings/formats.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { menu } from "../../design/menu.ts";
import { here } from "../../shared/platform-words.ts";
import { searchField } from "../../shared/search-field.ts";
import { switchButton } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { KeptRows, placeRows } from "../agents/index.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";

export interface ListPaneParts {
  model: MeetingsModel;
  recordButton: HTMLElement;
  /** The user has chosen a meeting. */
  choose(id: string): void;
  deleted(id: string): void;
}

export interface ListPane {
  element: HTMLElement;
  /** Asks the user first, and then deletes. */
  confirmDelete(meeting: Pick<MeetingRow, "id" | "title">): void;
  /** Shows how long the recording has lasted, in the row of its meeting. */
  tick(elapsedMs: number): void;
}

interface RowStatus {
  kind: "rec" | "bad" | "busy" | "";
  text: string;
}

export const titleOf = ({ title }: Pick<MeetingRow, "title">): string => title || "Untitled meeting";

export function createListPane({ model, recordButton, choose, deleted }: ListPaneParts): ListPane {
  const { state } = model;
  let query = "";
  let rows = new KeptRows();

  const search = searchField({ placeholder: "Search", label: "Search meetings" }, (typed) => {
    query = typed.trim().toLowerCase();
    draw();
  });
  const list = h("div", { class: "meetings-list" });
  const none = h("p", { class: "meetings-none", hidden: true }, "No meetings match.");
  const detection = switchButton("Ask when a call starts", true, changeDetection);
  const element = h(
    "aside",
    { class: "meetings-pane", "aria-label": "Recorded meetings" },
    h("div", { class: "meetings-pane-head" }, h("h2", {}, "Meetings"), recordButton),
    search.element,
    list,
    none,
    h(
      "div",
      { class: "meetings-detect" },
      h("div", {}, h("div", {}, "Ask when a call starts"), h("small", {}, "Zoom, Meet, Teams, Slack")),
      detection,
    ),
  );

  async function changeDetection(on: boolean): Promise<void> {
    detection.ariaChecked = String(on);
    await model.changeSettings({ detection: on ? "notify" : "off" }).catch(sayWhy);
    drawDetection();
  }

  function drawDetection(): void {
    if (state.settings) detection.ariaChecked = String(state.settings.detection !== "off");
  }

  function draw(): void {
    const visible = state.rows.filter(
      ({ title, summary }) => !query || `${title}\n${summary ?? ""}`.toLowerCase().includes(query),
    );
    none.hidden = visible.length > 0 || state.rows.length === 0;
    const kept = new KeptRows(rows);
    let heading = "";
    const children = visible.flatMap((meeting, index) => {
      const day = meetingDayGroup(meeting.started_at);
      const isNewDay = day !== heading;
      heading = day;
      const row = rowOf(kept, meeting);
      return isNewDay ? [kept.keep(`day ${index}`, [day], () => h("h3", {}, day)), row] : [row];
    });
    const focused = list.contains(document.activeElement)
      ? (document.activeElement as HTMLElement).dataset.meetingId
      : undefined;
    rows = kept;
    placeRows(list, children);
    if (focused && !list.contains(document.activeElement)) buttonOf(focused)?.focus();
  }

  const buttonOf = (id: string) =>
    list.querySelector<HTMLElement>(`[data-meeting-id="${CSS.escape(id)}"]`) ?? undefined;

  function rowOf(kept: KeptRows, meeting: MeetingRow): HTMLElement {
    const { id, status } = meeting;
    const time = status === "recording" ? "Now" : meetingClockTime(meeting.started_at);
    const { kind, text } = statusOf(meeting);
    const isOpen = id === state.selectedId;
    // The time of a running recording is written into the existing row, so it is left out here.
    const shownText = kind === "rec" ? "" : text;
    return kept.keep(id, [meeting.title, time, kind, shownText, isOpen, status], () =>
      h(
        "button",
        {
          type: "button",
          class: "meetings-row",
          "data-meeting-id": id,
          "aria-current": isOpen && "true",
          click: () => choose(id),
          contextmenu: (event: MouseEvent) => openMenu(event, meeting),
        },
        h("span", { class: "meetings-row-title" }, titleOf(meeting)),
        h("span", { class: "meetings-row-time" }, time),
        h(
          "span",
          { class: "meetings-row-status", "data-kind": kind },
          kind === "rec" && h("i", { class: "t-dot t-dot--live" }),
          kind === "bad" && iconElement("warning", 12),
          kind === "busy" && spinnerElement("sm"),
          h("span", {}, text),
        ),
      ),
    );
  }

  function statusOf(meeting: MeetingRow): RowStatus {
    switch (meeting.status) {
      case "recording":
        return { kind: "rec", text: recordingText(Date.now() - (state.recording?.startedAt || Date.now())) };
      case "failed":
        return { kind: "bad", text: "No audio was recorded" };
      case "processing":
        return { kind: "busy", text: "Finishing the transcript…" };
    }
    if (state.writing.has(meeting.id)) return { kind: "busy", text: "Writing the summary…" };
    const facts = [meetingMinutes(meeting.duration_ms), speakerCountLabel(meeting.speaker_count)];
    return { kind: "", text: facts.filter(Boolean).join(" · ") };
  }

  function openMenu(event: MouseEvent, meeting: MeetingRow): void {
    event.preventDefault();
    menu.open({
      point: { x: event.clientX, y: event.clientY },
      items: [
        { label: "Open", icon: "meetings", act: () => choose(meeting.id) },
        "-",
        {
          label: "Delete meeting…",
          icon: "trash",
          danger: true,
          disabled: meeting.status === "recording",
          act: () => confirmDelete(meeting),
        },
      ],
    });
  }

  function confirmDelete(meeting: Pick<MeetingRow, "id" | "title">): void {
    const remove = () =>
      model.remove(meeting.id).then(() => {
        deleted(meeting.id);
        showToast("Meeting deleted");
      }, sayWhy);
    dialog.open({
      kind: "alert",
      icon: "trash",
      title: `Delete “${titleOf(meeting)}”?`,
      text: here("Its recording, transcript and summary are removed from this Mac. This cannot be undone."),
      buttons: [
        { label: "Delete", danger: true, act: remove },
        { label: "Cancel", primary: true, default: true, cancel: true },
      ],
    });
  }

  model.on(["list", "recording"], draw);
  model.on(["setup"], drawDetection);
  return {
    element,
    confirmDelete,
    tick(elapsedMs) {
      setText(list.querySelector('[data-kind="rec"] > span'), recordingText(elapsedMs));
    },
  };
}

const recordingText = (elapsedMs: number) => `Recording, ${meetingDuration(elapsedMs)}`;
