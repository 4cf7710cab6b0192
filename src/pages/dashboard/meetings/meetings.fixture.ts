/** The Meetings screen on a backend in the page's memory, where every answer can be held back or refused. */
import "../dashboard.css";
import type {
  BackendEvent,
  BackendResult,
  DictationState,
  MeetingEvent,
} from "../../../common/contract/records/backend.ts";
import type {
  MeetingDetail,
  MeetingInsights,
  MeetingRow,
  MeetingSettings,
} from "../../../common/contract/records/meetings.ts";
import { installDesign } from "../../design/ui.ts";
import { createFrame } from "../frame.ts";
import { SCREENS } from "../screens.ts";
import { createMeetingsModel, type MeetingsModel } from "./model.ts";
import { createMeetings } from "./screen.ts";

type Body = Record<string, unknown>;

export interface Stage {
  model: MeetingsModel;
  meetings: Map<string, MeetingDetail>;
  settings: MeetingSettings;
  permissions: { microphone: string; screen: string };
  recording: { meeting_id: string; started_at: number } | null;
  /** All requests that change something, such as "POST m1/user-notes", with their bodies. */
  sent: [route: string, body: unknown][];
  /** Requests to this route are refused with `detail`. An empty one lets them through again. */
  refuse(route: string, detail: string): void;
  /** Holds back the answers of a route until the returned function is called. */
  hold(route: string): () => void;
  hear(event: MeetingEvent): void;
  restartBackend(): void;
  dictate(state: DictationState): void;
}

export function meeting(id: string, more: Partial<MeetingDetail["meeting"]> = {}): MeetingDetail {
  return {
    meeting: {
      id,
      title: id,
      status: "ready",
      started_at: Date.now() - 60_000,
      duration_ms: 45_000,
      user_notes: "",
      ...more,
    },
    transcript: [
      { t_start_ms: 1000, t_end_ms: 3000, track: "sys", speaker: "S1", text: `Hello from ${id}.` },
      { t_start_ms: 4000, t_end_ms: 5000, track: "mic", speaker: "", text: "Hi." },
    ],
    participants: [{ label: "S1" }],
    speakers: {},
    insights: null,
  };
}

export async function openMeetings(...details: MeetingDetail[]): Promise<Stage> {
  localStorage.clear();
  const refusals = new Map<string, string>();
  const held = new Map<string, Promise<void>>();
  let tellBackendEvent: (event: BackendEvent) => void = () => {};
  const stage: Omit<Stage, "model"> = {
    meetings: new Map(details.map((detail) => [detail.meeting.id, detail])),
    settings: { detection: "notify", setup_complete: true },
    permissions: { microphone: "granted", screen: "granted" },
    recording: null,
    sent: [],
    refuse: (route, detail) => void refusals.set(route, detail),
    hold(route) {
      const { promise, resolve } = Promise.withResolvers<void>();
      held.set(route, promise);
      return () => {
        held.delete(route);
        resolve();
      };
    },
    hear: (event) => model.hear(event),
    restartBackend: () => tellBackendEvent({ type: "backend_ready" }),
    dictate: (state: DictationState) => tellBackendEvent({ type: "state", state }),
  };

  function answer(method: string, path: string, body: Body): unknown {
    const [, id = "", part = ""] = /^\/api\/meetings\/([^/]+)\/?(.*)$/.exec(path) ?? [];
    const detail = stage.meetings.get(id);
    if (path === "/api/meetings") return { meetings: [...stage.meetings.values()].map(rowOf) };
    if (id === "state") return { recording: stage.recording };
    if (id === "settings") return Object.assign(stage.settings, method === "POST" ? body : {});
    if (!detail) return {};
    if (method === "DELETE") stage.meetings.delete(id);
    if (method === "PATCH") Object.assign(detail.meeting, body);
    if (part === "user-notes") detail.meeting.user_notes = String(body.text);
    if (part === "actions") return { done: body.done ? [body.task] : [] };
    if (part === "insights" && method === "PUT") {
      detail.insights = { ...(body as MeetingInsights), edited_at: 5 };
      return { insights: detail.insights };
    }
    return structuredClone(detail);
  }

  Object.assign(window, {
    zpBackend: {
      async request(method: string, path: string, body: Body = {}): Promise<BackendResult> {
        const route = `${method} ${path.replace("/api/meetings/", "")}`;
        if (method !== "GET") stage.sent.push([route, body]);
        await held.get(route);
        const detail = refusals.get(route);
        return detail ? { status: 500, data: { detail } } : { status: 200, data: answer(method, path, body) };
      },
      onEvent(listener: (event: BackendEvent) => void) {
        tellBackendEvent = listener;
      },
    },
    zpDash: {
      platform: "linux",
      permStatus: async () => stage.permissions,
      track: async () => true,
      recordingAddress: async () => ({ ok: false, error: "" }),
      copyText: async () => ({ ok: true }),
    },
  });
  const model = await openWindow();
  return Object.assign(stage, { model });
}

/**
 * Opens the window as after a restart: only what the page has stored and the backend holds is still there.
 */
export async function openWindow(): Promise<MeetingsModel> {
  document.body.replaceChildren();
  installDesign(window);
  const model = createMeetingsModel();
  const { load: _, ...row } = SCREENS.meetings;
  const frame = createFrame({
    ...SCREENS,
    today: { title: "Home" },
    agents: { title: "Agents" },
    meetings: { ...row, atStart: (place, dashboard) => createMeetings(place, dashboard, model) },
  });
  await frame.showView("meetings");
  return model;
}

function rowOf({ meeting, insights }: MeetingDetail): MeetingRow {
  const { id, title, status, started_at, duration_ms } = meeting;
  return { id, title, status, started_at, duration_ms, summary: insights?.summary ?? "", speaker_count: 2 };
}
