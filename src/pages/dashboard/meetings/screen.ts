/** The Meetings screen: the list at the left, one meeting beside it, and at its foot the recorder or the player. */
import "./meetings.css";
import { insightsToText } from "../../../common/rules/meetings/insights-text.ts";
import { transcriptText } from "../../../common/rules/meetings/transcript.ts";
import { describe, h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { menu } from "../../design/menu.ts";
import { copyDictation } from "../../shared/clipboard.ts";
import { command } from "../../shared/key-presses.ts";
import { here } from "../../shared/platform-words.ts";
import { productEvent } from "../../shared/product-events.ts";
import { type CreateScreen, type Dashboard, type Screen, screenNote } from "../../shared/screen.ts";
import { showToast } from "../../shared/toast.ts";
import { AskButton } from "./ask/ask-button.ts";
import { firstPage } from "./first-page.ts";
import { iconButton } from "./icon-button.ts";
import { createListPane, titleOf } from "./list-pane.ts";
import { createMeetingHead } from "./meeting-head.ts";
import { createMeetingTabs, type MeetingTab } from "./meeting-tabs.ts";
import { type MeetingsModel, meetings } from "./model.ts";
import { meetingMenu } from "./more-menu.ts";
import { createNotesView } from "./notes-view.ts";
import { createPlayer } from "./player.ts";
import { ReadingPlace } from "./reading-place.ts";
import { followRecording } from "./recording-badge.ts";
import { createRecordingControls } from "./recording-controls.ts";
import { createSetupPage } from "./setup-page.ts";
import { createSpeakersDialog } from "./speakers-dialog.ts";
import { createSummaryView } from "./summary-view.ts";
import { createTranscriptView } from "./transcript-view.ts";

export const createScreen: CreateScreen = (place, dashboard) => createMeetings(place, dashboard, meetings);

/** What the stage shows. "unknown" lasts until the settings have been read. */
type Scene = "unknown" | "setup" | "first" | "library";

export function createMeetings(place: HTMLElement, dashboard: Dashboard, model: MeetingsModel): Screen {
  const { state } = model;
  let isSeen = false;
  let isPaneHidden = false;
  let drawnMeeting = "";

  const recording = createRecordingControls(model, {
    starting: () => tabs.unpin(),
    tick: (elapsedMs) => pane.tick(elapsedMs),
  });
  const setup = createSetupPage(model);
  const first = firstPage(recording.recordNow);
  const pane = createListPane({
    model,
    recordButton: recording.button,
    choose,
    deleted(id) {
      summary.forget(id);
      void ask.forget(id);
    },
  });
  const speakers = createSpeakersDialog(model);
  const transcript = createTranscriptView(model, {
    playFrom: (ms) => player.playFrom(ms),
    seek: (ms) => player.seek(ms),
  });
  const player = createPlayer({ turns: transcript.turns, movedTo: followPlaying, changed: drawDocks });
  const summary = createSummaryView(model, (isEdited) => {
    copySummary.hidden = isEdited;
  });
  const notes = createNotesView(model);
  const head = createMeetingHead(model, { nameSpeakers: speakers.open, deleteMeeting });
  const copyTranscript = iconButton("copy", "Copy transcript", copyMeetingTranscript);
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
  const screen = h("div", { class: "meetings" });
  const ask = new AskButton({ dashboard, screen, isSeen: () => isSeen, asked });
  const copySummary = iconButton("copy", "Copy summary", copyInsights);
  const more = iconButton("more", "More", openMore);
  const tools = h("div", { class: "meetings-tools" }, copySummary, ask.element, more);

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
  const reading = new ReadingPlace(column);
  const unread = emptyStage(
    "Your meetings could not be read",
    "They show here as soon as the speech engine answers.",
    h("button", { type: "button", class: "t-btn", click: () => void model.load() }, "Try again"),
  );
  const nothing = emptyStage("Select a meeting", "Its summary, transcript and your notes show here.");
  const docks = h("div", { class: "meeting-docks" }, recording.dock.element, player.element);
  screen.append(
    pane.element,
    h(
      "div",
      { class: "meetings-stage" },
      h("header", { class: "meetings-bar" }, sidebar, crumbs, tools),
      setup.element,
      first,
      unread,
      nothing,
      column,
      docks,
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

  const isShownRecorded = () => !!state.recording && state.recording.meetingId === state.shown?.meeting.id;

  /** The meeting that questions can be asked about. A recording that failed has nothing to tell. */
  function asked() {
    const meeting = sceneNow() === "library" ? state.shown?.meeting : undefined;
    return meeting && meeting.status !== "failed" ? meeting : null;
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
    describe(sidebar, isPaneHidden ? "Show sidebar" : "Hide sidebar");

    const hasFailed = shown?.meeting.status === "failed";
    head.failure.hidden = !hasFailed;
    body.hidden = hasFailed;
    tools.hidden = shown === null || hasFailed;
    copySummary.disabled = !shown?.insights;
    crumbs.classList.toggle("is-alone", shown === null);
    setText(crumb, shown ? titleOf(shown.meeting) : "");
    drawTabTools(tabs.current());
    drawDocks();
    ask.follow();
  }

  function drawTabTools(tab: MeetingTab): void {
    copyTranscript.hidden = tab !== "transcript" || !state.shown?.transcript?.length;
  }

  function drawDocks(): void {
    const isLibrary = sceneNow() === "library";
    recording.dock.show(isSeen && isLibrary && isShownRecorded());
    player.element.hidden = !isLibrary || isShownRecorded() || !state.shown || !player.isReady();
  }

  function drawMeeting(): void {
    const { shown } = state;
    const id = shown?.meeting.id ?? "";
    drawFrame();
    if (id !== drawnMeeting) reading.reset();
    drawnMeeting = id;
    if (shown) void player.setUp(shown);
    else player.stop();
    player.drawTurns();
  }

  function followPlaying(ms: number | null): void {
    const turn = transcript.markAt(ms);
    if (turn && tabs.current() === "transcript" && turn.checkVisibility()) reading.follow(turn);
  }

  function followCall(): void {
    if (isShownRecorded() && tabs.current() === "transcript") reading.followEnd();
  }

  /** Opens the meeting that the user has chosen, after asking about unsaved changes to a summary. */
  async function choose(id: string): Promise<void> {
    if (id === state.shown?.meeting.id || (await summary.close())) await model.open(id);
  }

  function deleteMeeting(): void {
    if (state.shown) pane.confirmDelete(state.shown.meeting);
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
    const items = meetingMenu(shown, state.writing.has(shown.meeting.id), {
      editSummary() {
        tabs.show("insights");
        summary.edit();
      },
      writeSummary: summary.write,
      copyTranscript: copyMeetingTranscript,
      nameSpeakers: speakers.open,
      deleteMeeting: () => pane.confirmDelete(shown.meeting),
    });
    menu.toggle(more, () =>
      menu.open({ anchor: more, placement: "bottom-end", keyboard: detail === 0, items }),
    );
  }

  model.on(["list", "setup", "recording"], drawFrame);
  model.on(["meeting"], drawMeeting);
  // A dictation's pill and its live words are drawn in the same place. The button over the list can still
  // stop a recording.
  model.on(["dictation"], () => docks.classList.toggle("is-away", state.isDictating));
  model.on(["meeting", "live"], followCall);
  followRecording(dashboard, model);
  document.addEventListener("keydown", (event) => {
    if (!isSeen || !command("j")(event)) return;
    event.preventDefault();
    void ask.toggle();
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

function emptyStage(title: string, text: string, ...buttons: HTMLElement[]): HTMLElement {
  return h(
    "div",
    { class: "t-empty meetings-nothing", hidden: true },
    iconElement("meetings", 24),
    h("h2", { class: "t-empty__title" }, title),
    h("p", { class: "t-empty__text" }, text),
    ...buttons,
  );
}

function needsDictation(click: () => void): HTMLElement {
  const text =
    "Meetings are transcribed with the same speech engine as dictation, right on this Mac. Set up dictation first.";
  const note = screenNote(here(text), { label: "Set up dictation", click });
  note.classList.add("needs-dictation");
  note.prepend(iconElement("meetings", 24), h("h2", {}, "Meetings need dictation"));
  return note;
}
