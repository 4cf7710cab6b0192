/** Meetings as the backend's stand-in records and keeps them. Without a played call it hears nothing, and says so. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type {
  MeetingDetail,
  MeetingInsights,
  MeetingSettings,
} from "../../../src/common/contract/records/meetings.ts";
import { fieldsOf, textOf } from "../../../src/common/rules/loose-json.ts";
import { insightsFromText } from "../../../src/common/rules/meetings/insights-text.ts";
import { readJsonFile, writeWhole } from "../../../src/main/base/files/whole-file.ts";
import { type Half, type Program, Refusal } from "../half.ts";
import { createAgentRuns } from "./agent-runs.ts";
import { playLines } from "./played-call.ts";
import { writeHum } from "./sound.ts";
import { type MeetingStore, openMeetingStore } from "./store.ts";

const FINISHING_MS = 400;
const NOTHING_TO_HEAR = "A stand-in plays the backend program, and hears no call. Nothing was recorded.";

type Body = Record<string, unknown>;
interface Recording {
  id: string;
  startedAt: number;
  callId: string | undefined;
  stop(): void;
}

/** `accountFolder` is where the account's databases lie. */
export function createRecorder({ emit, scenario }: Program, accountFolder: string): Half {
  const settingsFile = join(accountFolder, "meetings-data", "settings.json");
  let opened: MeetingStore | undefined;
  function store(): MeetingStore {
    if (opened) return opened;
    opened = openMeetingStore(accountFolder);
    opened.closeInterrupted();
    return opened;
  }
  const runs = createAgentRuns(emit);
  let recording: Recording | null = null;
  let noticing: NodeJS.Timeout | undefined;
  let calls = 0;

  function start({ title, call_id }: Body): object {
    const played = scenario().call;
    if (!played) throw new Refusal(409, NOTHING_TO_HEAR);
    if (recording) throw new Refusal(409, "A meeting is being recorded already.");
    const callId = textOf(call_id) || undefined;
    const id = store().begin({ title: textOf(title) });
    store().changeMore(id, { capture: played.capture ?? { meeting_window: true }, identity_observations: 0 });
    const stop = playLines(played.lines, emit, (line) => {
      store().addLines(id, [line]);
      emit({ type: "meeting_line", meeting_id: id });
    });
    recording = { id, startedAt: Date.now(), callId, stop };
    emit({ type: "meeting_started", meeting_id: id, ...(callId && { call_id: callId }) });
    return { meeting_id: id };
  }

  function stop(): object {
    const ended = recording;
    if (!ended) throw new Refusal(409, "Nothing is being recorded.");
    const { id, startedAt, callId } = ended;
    const ids = { meeting_id: id, ...(callId && { call_id: callId }) };
    recording = null;
    ended.stop();
    store().change(id, { status: "processing", ended_at: Date.now(), duration_ms: Date.now() - startedAt });
    emit({ type: "meeting_stopped", ...ids });
    setTimeout(() => finish(id, ids), FINISHING_MS);
    return { ok: true };
  }

  function finish(id: string, ids: { meeting_id: string; call_id?: string }): void {
    const meeting = store().read(id);
    if (!meeting) return;
    const mix = join(store().folder, `${id}.wav`);
    writeHum(mix, meeting.transcript ?? [], meeting.meeting.duration_ms);
    store().changeMore(id, { audio: { mix } });
    store().change(id, { status: "ready" });
    emit({ type: "meeting_ready", ...ids });
    if (meeting.meeting.title || !meeting.transcript?.length) return;
    runs.title(meeting).then(
      (title) => {
        store().giveTitle(id, title.split("\n")[0]!.trim(), "agent");
        emit({ type: "meeting_capture_finalized" });
      },
      () => {},
    );
  }

  async function writeNotes(meeting: MeetingDetail): Promise<void> {
    const { id } = meeting.meeting;
    try {
      const text = (await runs.notes(meeting)).trim();
      const [titleLine = "", title] = /^Title: *(.*)/.exec(text) ?? [];
      const { done, ...insights } = insightsFromText(text.slice(titleLine.length));
      store().saveInsights(id, { ...insights, done: store().insightsOf(id)?.done ?? done });
      if (title) store().giveTitle(id, title, "agent");
      emit({ type: "meeting_insights_ready", meeting_id: id });
    } catch (error) {
      emit({ type: "meeting_insights_failed", meeting_id: id, detail: (error as Error).message });
    }
  }

  async function suggestNames(meeting: MeetingDetail): Promise<void> {
    const { id } = meeting.meeting;
    try {
      const unnamed = new Set(meeting.participants?.filter(({ named }) => !named).map(({ label }) => label));
      let count = 0;
      for (const line of (await runs.names(meeting)).split("\n")) {
        const [, label = "", name = "", evidence] =
          /^(.+?) = ([^|]+?)(?: *\| *(.*))?$/.exec(line.trim()) ?? [];
        if (!unnamed.delete(label)) continue;
        store().nameSpeaker(id, label, name, "inferred", evidence);
        count++;
      }
      emit({ type: "meeting_names_ready", meeting_id: id, count });
    } catch (error) {
      emit({ type: "meeting_names_failed", detail: (error as Error).message });
    }
  }

  function settings(): MeetingSettings {
    const stored = readJsonFile(settingsFile);
    return {
      detection: "notify",
      setup_complete: false,
      ...(stored.state === "read" && fieldsOf(stored.value)),
    };
  }

  function changeSettings(changes: Body): MeetingSettings {
    const next = { ...settings(), ...changes };
    writeWhole(settingsFile, JSON.stringify(next));
    return next;
  }

  /** What may be asked of one meeting, by the method and the rest of the path. */
  const ofMeeting: Record<string, (meeting: MeetingDetail, body: Body) => object> = {
    "GET ": (meeting) => meeting,
    "PATCH ": ({ meeting: { id } }, { title }) => {
      store().giveTitle(id, textOf(title), "user");
      return { ok: true };
    },
    "DELETE ": ({ meeting: { id, status }, audio }) => {
      if (status === "recording") throw new Refusal(409, "Stop the recording first.");
      for (const file of Object.values(audio ?? {})) if (file) rmSync(file, { force: true });
      store().remove(id);
      return { ok: true };
    },
    "POST /speakers": ({ meeting: { id } }, { label, display_name }) => {
      store().nameSpeaker(id, textOf(label), textOf(display_name), "user");
      return { ok: true };
    },
    "POST /speakers/suggest": (meeting) => {
      void suggestNames(meeting);
      return { ok: true };
    },
    "POST /user-notes": ({ meeting: { id } }, { text }) => {
      store().change(id, { user_notes: textOf(text) });
      return { ok: true };
    },
    "POST /insights": (meeting) => {
      void writeNotes(meeting);
      return { ok: true };
    },
    "PUT /insights": ({ meeting: { id } }, body) => {
      store().saveInsights(id, { ...(body as MeetingInsights), edited_at: Date.now() });
      return { insights: store().insightsOf(id) };
    },
    "POST /actions": ({ meeting: { id }, insights }, { task, done }) => {
      const others = (insights?.done ?? []).filter((text) => text !== task);
      const ticked = done ? [...others, textOf(task)] : others;
      store().saveInsights(id, { ...insights, done: ticked });
      return { done: ticked };
    },
    "POST /calendar": ({ meeting: { id, title } }, body) => {
      if (!title && body.title) store().change(id, { title: textOf(body.title) });
      // The people who were invited are likely to be the voices, so their names help to name these.
      store().changeMore(id, { calendar: body });
      return { ok: true };
    },
  };

  const fixed: Record<string, (body: Body) => object> = {
    "GET /api/meetings": () => ({ meetings: store().list() }),
    "GET /api/meetings/state": () => ({
      recording: recording && { meeting_id: recording.id, started_at: recording.startedAt },
    }),
    "GET /api/meetings/settings": settings,
    "POST /api/meetings/settings": changeSettings,
    "GET /api/meetings/stats/daily": () => [],
    "POST /api/meetings/recordings/start": start,
    "POST /api/meetings/recordings/stop": stop,
    "POST /api/meetings/detection/decline": () => ({ ok: true }),
    "POST /api/agent-run/reply": (body) => {
      runs.take(body);
      return { ok: true };
    },
  };

  return {
    routes: Object.fromEntries(
      Object.entries(fixed).map(([route, answer]) => [route, (_query, body) => answer(body)]),
    ),
    routeFor(route) {
      const [, method, id, rest = ""] = /^(\w+) \/api\/meetings\/([^/]+)(\/.*)?$/.exec(route) ?? [];
      const act = ofMeeting[`${method} ${rest}`];
      if (!id || !act) return undefined;
      return (_query, body) => {
        const meeting = store().read(decodeURIComponent(id));
        if (!meeting) throw new Refusal(404, "This meeting is gone.");
        return act(meeting, body);
      };
    },

    /** Notices the scenario's call, when it has one. */
    play({ call: played }) {
      clearTimeout(noticing);
      if (played?.noticedAfterMs === undefined) return;
      const { app, label, bounds, noticedAfterMs } = played;
      const id = `call-${++calls}`;
      noticing = setTimeout(() => {
        if (settings().detection !== "off")
          emit({ type: "meeting_detected", id, app, label, mic_key: id, ...(bounds && { bounds }) });
      }, noticedAfterMs);
    },
  };
}
