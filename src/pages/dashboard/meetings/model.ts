/**
 * What the page knows of the recorded meetings, and what it asks of the backend. The screen draws it. The
 * events of a recording reach the model on every screen.
 */
import type { MeetingEvent } from "../../../common/contract/records/backend.ts";
import type {
  MeetingDetail,
  MeetingInsights,
  MeetingRow,
  MeetingSettings,
} from "../../../common/contract/records/meetings.ts";
import { fieldsOf, listOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { meetingPhase } from "../../../common/rules/meetings/formats.ts";
import { apiSend, getJSON, Unexplained } from "../../shared/backend-calls.ts";
import { productEvent } from "../../shared/product-events.ts";
import { showToast } from "../../shared/toast.ts";
import { createUnsaved } from "./unsaved.ts";

const DETAIL_PAUSE_MS = 160;

/** What has changed. Each part of the screen names the topics that it draws. */
export type MeetingsTopic =
  "list" | "meeting" | "summary" | "notes" | "live" | "recording" | "dictation" | "setup";

export interface Recording {
  meetingId: string;
  /** 0 when unknown. */
  startedAt: number;
  /** The backend has taken the request to stop. */
  isStopping: boolean;
}

/** Both are "unknown" until they are read, which doesn't count as missing. */
export interface MeetingPermissions {
  microphone: string;
  screen: string;
}

export type MeetingsModel = ReturnType<typeof createMeetingsModel>;

/** The page's one copy. */
export const meetings = createMeetingsModel();

export function createMeetingsModel() {
  const state = {
    isLoaded: false,
    /** Whether the last reading of the list failed. */
    hasFailed: false,
    isDictating: false,
    rows: [] as MeetingRow[],
    /** The meeting that was asked for last. It may still be on its way. */
    selectedId: "",
    /** The meeting on screen. */
    shown: null as MeetingDetail | null,
    recording: null as Recording | null,
    /** The line that is being spoken: by the user (`mic`) and on the other side of the call (`sys`). */
    live: { mic: "", sys: "" },
    settings: null as MeetingSettings | null,
    permissions: { microphone: "unknown", screen: "unknown" } as MeetingPermissions,
    /** The meetings whose summary is being written. */
    writing: new Set<string>(),
  };
  const listeners = new Map<MeetingsTopic, Set<() => void>>();
  const heard = new Set<(event: MeetingEvent) => void>();
  let lastLoad = 0;
  let detailTimer: number | undefined;

  const notes = createUnsaved({
    storeKey: "tamsel_meeting_notes_unsaved",
    async send(id, text) {
      await apiSend("POST", `${pathOf(id)}/user-notes`, { text });
      changeShown(id, { user_notes: text });
    },
    changed: () => tell("notes"),
    failed: (error) => showToast(`Your notes are not saved yet. ${whyKept(error)}`, "error"),
  });
  const titles = createUnsaved({
    storeKey: "tamsel_meeting_titles_unsaved",
    async send(id, title) {
      await apiSend("PATCH", pathOf(id), { title: title.trim() });
      changeShown(id, { title: title.trim() });
    },
    changed: () => {},
    failed: (error) => showToast(`The title is not saved yet. ${whyKept(error)}`, "error"),
  });

  function tell(...topics: MeetingsTopic[]): void {
    const due = new Set(topics.flatMap((topic) => [...(listeners.get(topic) ?? [])]));
    for (const listener of due) listener();
  }

  function changeShown(id: string, changes: Partial<MeetingDetail["meeting"]>): void {
    if (state.shown?.meeting.id === id)
      state.shown = { ...state.shown, meeting: { ...state.shown.meeting, ...changes } };
  }

  /** Reads the list and what is being recorded, and opens the selected meeting, or else the first. */
  async function load(): Promise<void> {
    if (lastLoad === 0) followBackend();
    const load = ++lastLoad;
    let answers: unknown[];
    try {
      answers = await Promise.all([getJSON("/api/meetings"), getJSON("/api/meetings/state")]);
    } catch (error) {
      showToast(`Meetings unavailable: ${reasonOf(error)}`, "error");
      state.hasFailed = true;
      tell("list");
      return;
    }
    // Another load has begun in the meantime, and its answer is newer.
    if (load !== lastLoad) return;
    state.hasFailed = false;
    const [list, recording] = [fieldsOf(answers[0]).meetings, fieldsOf(fieldsOf(answers[1]).recording)];
    state.rows = listOf(list) as MeetingRow[];
    // Sends what an earlier page could not save any more, but only for meetings in the list: the rest may
    // have been typed on another account.
    if (!state.isLoaded)
      for (const { id } of state.rows) void Promise.all([notes.flush(id), titles.flush(id)]);
    state.isLoaded = true;
    setRecording(textOf(recording.meeting_id), numberOf(recording.started_at));
    const isListed = state.rows.some(({ id }) => id === state.selectedId);
    const next = isListed ? state.selectedId : state.rows[0]?.id;
    if (next) await open(next);
    else leave();
    if (state.settings) tell("setup");
    else await loadSettings();
  }

  /**
   * When the backend has restarted, whatever it was doing before is over, and no event says so. Besides, it
   * may not have answered the first load.
   */
  function followBackend(): void {
    window.zpBackend.onEvent((event) => {
      if (event.type === "state" || event.type.startsWith("backend_")) {
        state.isDictating = event.type === "state" && !["idle", "model_loading"].includes(event.state);
        tell("dictation");
      }
      if (event.type !== "backend_ready") return;
      if (state.writing.size > 0) showToast("Insights could not be generated");
      state.writing.clear();
      void load();
    });
  }

  function leave(): void {
    state.selectedId = "";
    state.shown = null;
    tell("list", "meeting");
  }

  /** Reads a meeting and puts it on screen, unless another one is asked for meanwhile. */
  async function open(id: string): Promise<void> {
    const left = state.shown?.meeting.id;
    if (left && left !== id) void Promise.all([notes.flush(left), titles.flush(left)]);
    state.selectedId = id;
    tell("list");
    const askedAt = performance.now();
    try {
      const detail = (await getJSON(pathOf(id))) as MeetingDetail;
      if (state.selectedId !== id) return;
      const isNew = state.shown?.meeting.id !== id;
      state.shown = detail;
      changeShown(id, {
        title: titles.textOf(id, askedAt) ?? detail.meeting.title,
        user_notes: notes.textOf(id, askedAt) ?? detail.meeting.user_notes ?? "",
      });
      if (isNew)
        productEvent("meeting_opened", {
          has_transcript: (detail.transcript ?? []).length > 0,
          has_insights: Boolean(detail.insights),
        });
      tell("list", "meeting", "summary", "notes", "live");
    } catch (error) {
      if (state.selectedId === id) sayWhy(error);
    }
  }

  /** Reads the open meeting again, once for a burst of lines. */
  function reopenSoon(): void {
    clearTimeout(detailTimer);
    detailTimer = window.setTimeout(() => state.selectedId && void open(state.selectedId), DETAIL_PAUSE_MS);
  }

  function setRecording(meetingId: string, startedAt: number): void {
    const before = state.recording;
    const isSame = before?.meetingId === meetingId;
    state.recording = meetingId ? { meetingId, startedAt, isStopping: isSame && before.isStopping } : null;
    if (!isSame) state.live = { mic: "", sys: "" };
    tell("recording", "live");
  }

  async function loadSettings(): Promise<void> {
    state.settings = (await getJSON("/api/meetings/settings").catch(() => null)) as MeetingSettings | null;
    await readPermissions();
  }

  /** If the reading fails, the last one stays. */
  async function readPermissions(): Promise<void> {
    const answer = await window.zpDash.permStatus().catch(() => null);
    if (answer) state.permissions = answer;
    tell("setup");
  }

  async function changeSettings(changes: MeetingSettings): Promise<void> {
    state.settings = (await apiSend("POST", "/api/meetings/settings", changes)) as MeetingSettings;
    tell("setup");
  }

  async function startRecording(): Promise<void> {
    if (state.recording) return;
    const answer = fieldsOf(await apiSend("POST", "/api/meetings/recordings/start", { source: "manual" }));
    const id = textOf(answer.meeting_id);
    // The event that confirms the recording may have come before this answer.
    if (state.recording !== null || !id) return load();
    setRecording(id, Date.now());
    state.selectedId = id;
    await load();
  }

  async function stopRecording(): Promise<void> {
    const { recording } = state;
    if (!recording || recording.isStopping) return;
    await apiSend("POST", "/api/meetings/recordings/stop");
    recording.isStopping = true;
    tell("recording");
  }

  async function remove(id: string): Promise<void> {
    await apiSend("DELETE", pathOf(id));
    notes.forget(id);
    titles.forget(id);
    if (state.selectedId === id) leave();
    await load();
  }

  async function saveTitle(id: string, title: string): Promise<void> {
    titles.hold(id, title);
    if (await titles.flush(id)) await load();
  }

  /** Asks for a new summary. The outcome comes as an event. */
  async function writeSummary(id: string): Promise<void> {
    // The backend reads the notes from its database.
    if (!(await notes.flush(id))) {
      showToast("Your notes are not saved yet, so the summary would miss them. Try again.", "error");
      return;
    }
    if (state.writing.has(id)) return;
    state.writing.add(id);
    tell("list", "summary");
    try {
      await apiSend("POST", `${pathOf(id)}/insights`, {});
    } catch (error) {
      stopWaitingForSummary(id);
      sayWhy(error);
    }
  }

  function stopWaitingForSummary(id: string): void {
    state.writing.delete(id);
    tell("list", "summary");
  }

  /** Saves the summary, and keeps it as the backend has stored it. */
  async function saveSummary(id: string, insights: MeetingInsights): Promise<void> {
    const stored = fieldsOf(await apiSend("PUT", `${pathOf(id)}/insights`, insights)).insights;
    if (!stored) throw new Error("Could not save insights. Try again.");
    if (state.shown?.meeting.id === id) state.shown = { ...state.shown, insights: stored as MeetingInsights };
  }

  async function tickAction(id: string, task: string, done: boolean): Promise<void> {
    const answer = fieldsOf(await apiSend("POST", `${pathOf(id)}/actions`, { task, done }));
    const { shown } = state;
    if (shown?.meeting.id !== id || !shown.insights || !Array.isArray(answer.done)) return;
    shown.insights = { ...shown.insights, done: answer.done as string[] };
    tell("summary");
  }

  /**
   * Names several speakers, one after another. If one fails the rest are not sent, and those before it stay
   * saved.
   */
  async function nameSpeakers(id: string, names: ReadonlyMap<string, string>): Promise<void> {
    for (const [label, display_name] of names)
      await apiSend("POST", `${pathOf(id)}/speakers`, { label, display_name });
    if (names.size > 0 && state.selectedId === id) await open(id);
  }

  const suggestNames = (id: string) => apiSend("POST", `${pathOf(id)}/speakers/suggest`, {});

  function hear(event: MeetingEvent): void {
    takeNote(event);
    for (const listener of heard) listener(event);
  }

  function takeNote(event: MeetingEvent): void {
    switch (event.type) {
      case "meeting_partial":
        // The page was loaded in the middle of a recording, and knows nothing of it yet.
        if (lastLoad === 0) void load();
        if (!state.recording) break;
        state.live[event.track === "mic" ? "mic" : "sys"] = event.text;
        tell("live");
        break;
      case "meeting_started":
        setRecording(event.meeting_id, Date.now());
        state.selectedId = event.meeting_id;
        void load();
        showToast("Meeting recording started");
        break;
      case "meeting_line":
        if (event.meeting_id === state.selectedId) reopenSoon();
        break;
      case "meeting_stopped":
      case "meeting_failed":
        if (event.meeting_id === state.recording?.meetingId) setRecording("", 0);
        void load();
        showToast(
          event.type === "meeting_stopped"
            ? "Recording stopped. Finishing transcript..."
            : ("detail" in event && event.detail) || "Meeting recording failed",
        );
        break;
      case "meeting_ready":
        void load();
        showToast("Meeting transcript is ready");
        break;
      case "meeting_capture_finalized":
        void load();
        break;
      case "meeting_problem":
        showToast(event.detail || "Meeting recording needs attention");
        break;
      case "meeting_insights_ready":
        stopWaitingForSummary(event.meeting_id);
        // The summary may have named the meeting too.
        void load();
        showToast("Meeting insights are ready");
        break;
      case "meeting_insights_failed":
        stopWaitingForSummary(event.meeting_id);
        showToast(event.detail || "Insights could not be generated");
        break;
      case "meeting_names_ready":
        if (event.meeting_id === state.selectedId) void open(event.meeting_id);
        showToast(namesFound(event.count));
        break;
      case "meeting_names_failed":
        showToast(event.detail || "Names could not be suggested");
        break;
      case "meeting_detection_unavailable":
        if (state.settings) state.settings.detection_error = event.detail || "Permission required";
        tell("setup");
        showToast(event.detail || "Screen Recording permission is needed to detect meetings");
        break;
    }
  }

  return {
    state: state as Readonly<typeof state>,
    notes,
    titles,
    /**
     * Calls the listener when one of the topics has changed. If several change at once, it is called only
     * once.
     */
    on(topics: readonly MeetingsTopic[], listener: () => void): void {
      for (const topic of topics) listeners.set(topic, (listeners.get(topic) ?? new Set()).add(listener));
    },
    /** The listener is called after the state has changed. */
    onEvent: (listener: (event: MeetingEvent) => void) => void heard.add(listener),
    hear,
    load,
    loadSettings,
    open,
    readPermissions,
    changeSettings,
    startRecording,
    stopRecording,
    remove,
    saveTitle,
    writeSummary,
    saveSummary,
    tickAction,
    nameSpeakers,
    suggestNames,
    /** Whether the open meeting is over and its transcript complete. */
    isReady: () => state.shown !== null && meetingPhase(state.shown.meeting) === "ready",
  };
}

export function sayWhy(error: unknown): void {
  showToast(reasonOf(error), "error");
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

function whyKept(error: unknown): string {
  return error instanceof Unexplained ? "Tamsel keeps trying." : reasonOf(error);
}

function pathOf(id: string): string {
  return `/api/meetings/${encodeURIComponent(id)}`;
}

function namesFound(count: number): string {
  if (!(count > 0)) return "No names could be found for the remaining speakers.";
  return `Names suggested for ${count} speaker${count === 1 ? "" : "s"}. Click a name to confirm it.`;
}
