/** The open meeting's name, when it was, and who was there. */
import type { MeetingDetail } from "../../../common/contract/records/meetings.ts";
import {
  meetingClockTime,
  meetingDate,
  meetingMinutes,
  meetingPhase,
} from "../../../common/rules/meetings/formats.ts";
import { labelledParticipants, speakerDisplay, YOU } from "../../../common/rules/meetings/transcript.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { onMac } from "../../shared/platform-words.ts";
import type { MeetingsModel } from "./model.ts";
import { openCaptureSettings } from "./permission-requests.ts";
import { meetingAvatar } from "./speaker-look.ts";

const MOST_AVATARS = 4;
const MOST_NAMES = 3;
const LONGEST_TITLE = 180;
const NO_REASON =
  "macOS stopped sharing the call’s audio, so there was nothing to transcribe. This happens when Tamsel is switched off under Screen and System Audio Recording.";
const NO_REASON_ELSEWHERE = "No sound of the call reached Tamsel, so there was nothing to transcribe.";
const PERMISSION_HINT = "Check that Tamsel is still allowed under Screen and System Audio Recording.";

export interface MeetingHead {
  element: HTMLElement;
  /** Shown in the place of everything else when the recording failed. */
  failure: HTMLElement;
}

export interface MeetingHeadParts {
  nameSpeakers(): void;
  deleteMeeting(): void;
}

export function createMeetingHead(
  model: MeetingsModel,
  { nameSpeakers, deleteMeeting }: MeetingHeadParts,
): MeetingHead {
  const { state, titles } = model;
  /**
   * The meeting whose title the field shows. What is typed is saved there, even if another one is selected by
   * then.
   */
  let meetingId = "";

  const title = h("input", {
    type: "text",
    class: "meeting-title",
    maxlength: LONGEST_TITLE,
    placeholder: "Untitled meeting",
    "aria-label": "Title of the meeting",
    spellcheck: "false",
    input: () => titles.hold(meetingId, title.value),
    change: () => void model.saveTitle(meetingId, title.value),
    keydown: (event: KeyboardEvent) => event.key === "Enter" && !event.isComposing && title.blur(),
  });
  const when = h("span", {});
  const app = h("span", { class: "t-badge", hidden: true });
  const people = h("span", { class: "meeting-people" });
  const naming = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--link",
    click: () => nameSpeakers(),
  });
  const reason = h("p", { class: "t-empty__text" });
  const openSettings = h(
    "button",
    { type: "button", class: "t-btn", click: () => void openCaptureSettings(model) },
    "Open System Settings",
  );

  function draw(): void {
    const { shown } = state;
    if (!shown) return;
    const { meeting } = shown;
    const isNew = meeting.id !== meetingId;
    meetingId = meeting.id;
    if (isNew || document.activeElement !== title) title.value = meeting.title ?? "";
    setText(when, whenText(shown));
    const appName = meetingApp(shown);
    app.hidden = !appName;
    app.replaceChildren(iconElement("meetings", 12), appName);
    drawPeople(shown);
    const { text, isPermission } = failureOf(meeting.error ?? "");
    setText(reason, text);
    openSettings.hidden = !isPermission;
  }

  function drawPeople(shown: MeetingDetail): void {
    const others = labelledParticipants(shown).map((participant) => ({
      label: participant.label,
      ...speakerDisplay(participant),
    }));
    const all = [{ label: YOU, name: YOU }, ...others];
    people.replaceChildren(
      h(
        "span",
        { class: "meeting-avatars" },
        ...all.slice(0, MOST_AVATARS).map(({ name, label }) => meetingAvatar(name, label)),
      ),
      namesText(all.map(({ name }) => name)),
    );
    naming.hidden = others.length === 0 || meetingPhase(shown.meeting) === "recording";
    setText(naming, others.every(({ named }) => named) ? "Rename speakers" : "Name speakers");
  }

  model.on(["meeting"], draw);
  return {
    element: h(
      "header",
      { class: "meeting-head" },
      title,
      h("div", { class: "meeting-meta" }, iconElement("clock", 14), when, app, people, naming),
    ),
    failure: h(
      "div",
      { class: "t-empty meeting-failure" },
      iconElement("warning", 24),
      h("h3", { class: "t-empty__title" }, "No audio was recorded"),
      reason,
      h(
        "div",
        { class: "meeting-failure-buttons" },
        openSettings,
        h(
          "button",
          { type: "button", class: "t-btn t-btn--destructive", click: () => deleteMeeting() },
          "Delete meeting…",
        ),
      ),
    ),
  };
}

function whenText({ meeting }: MeetingDetail): string {
  const { status, started_at, duration_ms } = meeting;
  if (status === "recording") return `Started ${meetingClockTime(started_at)}`;
  const isWhole = meetingPhase(meeting) === "ready" && status !== "failed";
  return [meetingDate(started_at), isWhole ? meetingMinutes(duration_ms) : ""].filter(Boolean).join(" · ");
}

function namesText(names: readonly string[]): string {
  if (names.length > MOST_NAMES) return `${names.slice(0, 2).join(", ")} and ${names.length - 2} more`;
  return names.join(", ").replace(/, ([^,]*)$/, " and $1");
}

const APPS: [pattern: RegExp, name: string][] = [
  [/meet\.google\.com|google meet|\bmeet\b/, "Google Meet"],
  [/zoom/, "Zoom"],
  [/teams/, "Microsoft Teams"],
  [/huddle|slack/, "Slack"],
  [/whatsapp/, "WhatsApp"],
  [/facetime/, "FaceTime"],
];

/** The app that the call was in, if its window or its link tells. Otherwise empty. */
function meetingApp({ capture, calendar }: MeetingDetail): string {
  const told = [
    capture?.name_reader_window || capture?.meeting_window_title,
    calendar?.meetUrl || calendar?.hangoutLink || calendar?.location,
  ]
    .filter(Boolean)
    .join(" ")
    .toLowerCase();
  return APPS.find(([pattern]) => pattern.test(told))?.[1] ?? "";
}

function failureOf(error: string): { text: string; isPermission: boolean } {
  const said = error.trim();
  const sentence = said.endsWith(".") ? said : `${said}.`;
  // Only macOS has a permission that could be missing.
  if (!onMac()) return { text: said ? sentence : NO_REASON_ELSEWHERE, isPermission: false };
  if (!said) return { text: NO_REASON, isPermission: true };
  const isPermission = /permission|screen|system audio|not allowed|denied|tcc/i.test(said);
  const needsHint = isPermission && !/screen and system audio recording/i.test(said);
  return { text: needsHint ? `${sentence} ${PERMISSION_HINT}` : sentence, isPermission };
}
