/** The Meetings screen: the list at the left, one meeting beside it, and at its foot the recorder or the player. */
import "./meetings.css";
import { meetingDuration, meetingPhase } from "../../../common/rules/meetings/formats.ts";
import { insightsToText } from "../../../common/rules/meetings/insights-text.ts";
import {
  labelledParticipants,
  speakerDisplay,
  transcriptText,
} from "../../../common/rules/meetings/transcript.ts";
import { isSecondClick } from "../../design/double-click.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { menu } from "../../design/menu.ts";
import { copyDictation } from "../../shared/clipboard.ts";
import { here } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import { type CreateScreen, type Dashboard, type Screen, screenNote } from "../../shared/screen.ts";
import { showToast } from "../../shared/toast.ts";
import type { AskPanel } from "./ask/panel.ts";
import { firstPage } from "./first-page.ts";
import { createListPane, titleOf } from "./list-pane.ts";
import { createMeetingHead } from "./meeting-head.ts";
import { createMeetingTabs, type MeetingTab } from "./meeting-tabs.ts";
import { type MeetingsModel, meetings, sayWhy } from "./model.ts";
import { createNotesView } from "./notes-view.ts";
import { createPlayer } from "./player.ts";
import { createRecorderDock } from "./recorder-dock.ts";
import { followRecording } from "./recording-badge.ts";
import { createSetupPage } from "./setup-page.ts";
import { createSpeakersDialog } from "./speakers-dialog.ts";
import { createSummaryView } from "./summary-view.ts";
import { createTranscriptView } from "./transcript-view.ts";

export const createScreen: CreateScreen = (place, dashboard) => createMeetings(place, dashboard, meetings);

/** Closer to the end than this, the reader is following the call. */
const NEAR_END_PX = 60;

/** What the stage shows. Nothing is known before the settings have been read. */
type Scene = "unknown" | "setup" | "first" | "library";

export function createMeetings(place: HTMLElement, dashboard: Dashboard, model: MeetingsModel): Screen {
  const { state } = model;
  let isPaneHidden = false;
  let clock: number | undefined;
  let ask: AskPanel | undefined;

  const recordButton = h(
    "button",
    { type: "button", class: "t-btn t-btn--sm meetings-record", click: recordOrStop },
    h("i", { class: "t-dot t-dot--danger" }),
    h("span", {}, "Record"),
  );
  const recordNow = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary", click: record },
    "Record a call now",
  );
  const stopButton = h("button", { type: "button", class: "t-btn t-btn--sm", click: stop }, "Stop");

  const setup = createSetupPage(model);
  const first = firstPage(recordNow);
  const pane = createListPane({ model, recordButton, choose, deleted });
  const speakers = createSpeakersDialog(model);
  const transcript = createTranscriptView(model, {
    playFrom: (ms) => player.playFrom(ms),
    seek: (ms) => player.seek(ms),
  });
  const player = createPlayer({ turns: transcript.turns, movedTo: followPlaying, changed: drawDocks });
  const recorder = createRecorderDock(stopButton);
  const summary = createSummaryView(model, (isEdited) => {
    copySummary.hidden = isEdited;
  });
  const notes = createNotesView(model);
  const head = createMeetingHead(model, {
    nameSpeakers: speakers.open,
    deleteMeeting: () => state.shown && pane.confirmDelete(state.shown.meeting),
  });
  const copyTranscript = iconButton("copy", "Copy transcript", () => copyMeetingTranscript());
  const tabs = createMeetingTabs(
    model,
    { insights: summary.element, transcript: transcript.element, notes: notes.element },
    (tab) => drawTabTools(tab),
  );

  const crumb = h("b", {});
  const crumbs = h(
    "div",
    { class: "meetings-crumbs" },
    h("span", {}, "Meetings"),
    iconElement("chevron-right", 12),
    crumb,
  );
  const sidebar = iconButton("sidebar", "Hide sidebar", () => {
    isPaneHidden = !isPaneHidden;
    drawFrame();
  });
  const copySummary = iconButton("copy", "Copy summary", copyInsights);
  const more = iconButton("more", "More", openMore);
  const askButton = iconButton("sparkle", here("Ask about this meeting (⌘J)"), toggleAsk);
  const tools = h("div", { class: "meetings-tools" }, copySummary, askButton, more);
  const bar = h("header", { class: "meetings-bar" }, sidebar, crumbs, tools);

  const body = h(
    "div",
    { class: "meeting-body" },
    h("div", { class: "meeting-tabs" }, tabs.element, summary.buttons, copyTranscript),
    summary.element,
    transcript.element,
    notes.element,
  );
  const column = h(
    "div",
    { class: "meeting-scroll", tabindex: -1 },
    h("article", { class: "meeting" }, head.element, head.failure, body),
  );
  const unread = h(
    "div",
    { class: "t-empty meetings-nothing", hidden: true },
    iconElement("meetings", 24),
    h("h2", { class: "t-empty__title" }, "Your meetings could not be read"),
    h("p", { class: "t-empty__text" }, "They show here as soon as the speech engine answers."),
    h("button", { type: "button", class: "t-btn", click: () => void model.load() }, "Try again"),
  );
  const nothing = h(
    "div",
    { class: "t-empty meetings-nothing" },
    iconElement("meetings", 24),
    h("h2", { class: "t-empty__title" }, "Select a meeting"),
    h("p", { class: "t-empty__text" }, "Its summary, transcript and your notes show here."),
  );
  const screen = h(
    "div",
    { class: "meetings" },
    pane.element,
    h(
      "div",
      { class: "meetings-stage" },
      bar,
      setup.element,
      first,
      unread,
      nothing,
      column,
      h("div", { class: "meeting-docks" }, recorder.element, player.element),
    ),
  );
  place.append(
    screen,
    needsDictation(() => dashboard.showView("dictation")),
  );

  function sceneNow(): Scene {
    if (!state.isLoaded || (!state.settings && state.permissions.microphone === "unknown")) return "unknown";
    if (setup.isDue()) return "setup";
    return state.rows.length === 0 && !state.recording ? "first" : "library";
  }

  function drawFrame(): void {
    const scene = sceneNow();
    const isLibrary = scene === "library";
    const shown = isLibrary ? state.shown : null;
    screen.classList.toggle("has-pane", isLibrary && !isPaneHidden);
    pane.element.hidden = !isLibrary || isPaneHidden;
    setup.show(isSeen && scene === "setup");
    first.hidden = scene !== "first";
    unread.hidden = state.isLoaded || !state.hasFailed;
    nothing.hidden = !isLibrary || shown !== null;
    column.hidden = shown === null;
    sidebar.hidden = !isLibrary;
    name(sidebar, isPaneHidden ? "Show sidebar" : "Hide sidebar");

    const hasFailed = shown?.meeting.status === "failed";
    head.failure.hidden = !hasFailed;
    body.hidden = hasFailed;
    tools.hidden = shown === null || hasFailed;
    copySummary.disabled = !shown?.insights;
    crumbs.classList.toggle("is-alone", shown === null);
    setText(crumb, shown ? titleOf(shown.meeting) : "");
    drawTabTools(tabs.current());
    drawDocks();
    ask?.follow(askable());
  }

  /** A recording that failed has nothing to tell. */
  function askable() {
    const meeting = sceneNow() === "library" ? state.shown?.meeting : undefined;
    return meeting && meeting.status !== "failed" ? meeting : null;
  }

  async function toggleAsk(): Promise<void> {
    if (!askable()) return;
    if (!ask) {
      const { createAskPanel } = await import("./ask/panel.ts");
      ask ??= createAskPanel({ dashboard, toggled: drawAsk });
      screen.append(ask.element);
      ask.follow(askable());
    }
    if (ask.isOpen()) ask.close();
    else ask.open();
  }

  /** Its chat is forgotten also while nobody has opened the panel yet. */
  async function deleted(id: string): Promise<void> {
    summary.forget(id);
    if (ask) ask.forget(id);
    else (await import("./ask/threads.ts")).storeLink(id, undefined);
  }

  function drawAsk(): void {
    const isOpen = ask?.isOpen() === true;
    screen.classList.toggle("has-ask", isOpen);
    askButton.ariaPressed = String(isOpen);
    if (!isOpen && isSeen) askButton.focus();
  }

  function drawTabTools(tab: MeetingTab): void {
    copyTranscript.hidden = tab !== "transcript" || !state.shown?.transcript?.length;
  }

  function drawDocks(): void {
    const isLibrary = sceneNow() === "library";
    const { recording, shown } = state;
    const isRecorded = recording !== null && recording.meetingId === shown?.meeting.id;
    recorder.show(isSeen && isLibrary && isRecorded);
    player.element.hidden = !isLibrary || isRecorded || !shown || !player.isReady();
  }

  let drawnMeeting = "";
  function drawMeeting(): void {
    const { shown } = state;
    const id = shown?.meeting.id ?? "";
    drawFrame();
    if (id !== drawnMeeting) {
      column.scrollTop = 0;
      isFollowing = true;
    }
    drawnMeeting = id;
    if (shown) void player.setUp(shown);
    else player.stop();
    player.drawTurns();
  }

  function drawRecording(): void {
    const { recording } = state;
    clearInterval(clock);
    recordButton.classList.toggle("is-recording", recording !== null);
    name(recordButton, !recording ? "Record a call" : recording.isStopping ? "Stopping" : "Stop recording");
    if (!recording) setText(recordButton.lastElementChild, "Record");
    else if (recording.isStopping) recorder.setTime("Stopping…");
    else {
      tick();
      clock = window.setInterval(tick, 1000);
    }
    drawFrame();
  }

  function tick(): void {
    const startedAt = state.recording?.startedAt;
    const elapsed = startedAt ? Date.now() - startedAt : 0;
    recorder.setTime(`Recording ${meetingDuration(elapsed)}`);
    setText(recordButton.lastElementChild, meetingDuration(elapsed));
    recordButton.ariaLabel = `Stop recording, ${meetingDuration(elapsed)}`;
    pane.tick(elapsed);
  }

  /** Keeps the turn that is heard in sight, and never moves anything but the meeting's own column. */
  function followPlaying(ms: number | null): void {
    const turn = transcript.markAt(ms);
    if (!turn || tabs.current() !== "transcript" || !turn.checkVisibility()) return;
    const view = column.getBoundingClientRect();
    const { top, bottom } = turn.getBoundingClientRect();
    const margin = view.height * 0.2;
    const above = view.top + margin - top;
    const below = bottom - (view.bottom - margin - 80);
    if (above > 0) column.scrollTop -= above;
    else if (below > 0) column.scrollTop += below;
  }

  /** The newest words of a call stay in sight until the user scrolls away from them. */
  let isFollowing = true;
  column.addEventListener("scroll", () => {
    isFollowing = column.scrollHeight - column.clientHeight - column.scrollTop < NEAR_END_PX;
  });
  function followCall(): void {
    const isRecorded = state.recording !== null && state.recording.meetingId === state.shown?.meeting.id;
    if (isRecorded && isFollowing && tabs.current() === "transcript") column.scrollTop = column.scrollHeight;
  }

  /** The user's own choice of a meeting, before which unsaved changes to a summary are asked about. */
  async function choose(id: string): Promise<void> {
    if (id === state.shown?.meeting.id || (await summary.close())) await model.open(id);
  }

  async function record(): Promise<void> {
    recordButton.disabled = recordNow.disabled = true;
    tabs.unpin();
    await model.startRecording().catch(sayWhy);
    recordButton.disabled = recordNow.disabled = false;
  }

  async function stop(): Promise<void> {
    recordButton.disabled = stopButton.disabled = true;
    await model.stopRecording().catch(sayWhy);
    recordButton.disabled = stopButton.disabled = false;
  }

  function recordOrStop(event: MouseEvent): void {
    if (!isSecondClick(event)) void (state.recording ? stop() : record());
  }

  async function copyInsights(): Promise<void> {
    const { shown } = state;
    if (!shown?.insights) return;
    const text = insightsToText(shown.insights, { title: shown.meeting.title.trim() });
    if (await copyDictation(text, "Insights copied")) noteCopy();
    else showToast("Could not copy insights. Try again.", "error");
  }

  async function copyMeetingTranscript(): Promise<void> {
    if (state.shown && (await copyDictation(transcriptText(state.shown), "Transcript copied"))) noteCopy();
  }

  function openMore({ detail }: MouseEvent): void {
    const { shown } = state;
    if (!shown) return;
    const isReady = meetingPhase(shown.meeting) === "ready";
    const isWriting = state.writing.has(shown.meeting.id);
    const others = labelledParticipants(shown);
    const allNamed = others.every((participant) => speakerDisplay(participant).named);
    const edit = () => {
      tabs.show("insights");
      summary.edit();
    };
    menu.toggle(more, () =>
      menu.open({
        anchor: more,
        placement: "bottom-end",
        keyboard: detail === 0,
        items: [
          {
            label: "Edit summary",
            icon: "pencil",
            disabled: !isReady || !shown.insights || isWriting,
            act: edit,
          },
          {
            label: "Write the summary again",
            icon: "retry",
            disabled: !isReady || isWriting,
            act: summary.write,
          },
          {
            label: "Copy transcript",
            icon: "copy",
            disabled: !shown.transcript?.length,
            act: copyMeetingTranscript,
          },
          {
            label: allNamed ? "Rename speakers…" : "Name speakers…",
            icon: "person",
            disabled: others.length === 0 || !isReady,
            act: speakers.open,
          },
          "-",
          {
            label: "Delete meeting…",
            icon: "trash",
            danger: true,
            disabled: shown.meeting.status === "recording",
            act: () => pane.confirmDelete(shown.meeting),
          },
        ],
      }),
    );
  }

  let isSeen = false;
  model.on(["list", "setup"], drawFrame);
  model.on(["meeting"], drawMeeting);
  model.on(["recording"], drawRecording);
  model.on(["meeting", "live"], followCall);
  model.onEvent((event) => event.type === "meeting_partial" && event.text && recorder.heard());
  followRecording(dashboard, model);
  document.addEventListener("keydown", (event) => {
    const { key, metaKey, ctrlKey, shiftKey, altKey } = event;
    if (!isSeen || key.toLowerCase() !== "j" || !(metaKey || ctrlKey) || shiftKey || altKey) return;
    event.preventDefault();
    void toggleAsk();
  });

  return {
    show({ entered }) {
      isSeen = true;
      drawFrame();
      if (entered) void model.load();
    },
    hide() {
      isSeen = false;
      drawFrame();
    },
  };
}

function noteCopy(): void {
  productEvent("meeting_action_completed", { operation: "copy", export_format: "text", item_count: 1 });
}

function iconButton(
  icon: Parameters<typeof iconElement>[0],
  label: string,
  click: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  const button = h("button", { type: "button", class: "t-icon-btn", click }, iconElement(icon));
  name(button, label);
  return button;
}

function name(button: HTMLElement, label: string): void {
  button.dataset.tip = label;
  button.ariaLabel = label;
}

function needsDictation(click: () => void): HTMLElement {
  const text =
    "Meetings are transcribed with the same speech engine as dictation, right on this Mac. Set up dictation first.";
  const note = screenNote(here(text), { label: "Set up dictation", click });
  note.classList.add("needs-dictation");
  note.prepend(iconElement("meetings", 24), h("h2", {}, "Meetings need dictation"));
  return note;
}
