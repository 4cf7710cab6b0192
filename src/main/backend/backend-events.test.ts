import assert from "node:assert/strict";
import test from "node:test";
import type { BackendEvent } from "../../common/contract/records/backend.ts";
import { createBackendEvents } from "./backend-events.ts";
import { createBackendNotices } from "./backend-notices.ts";

function fanOut({ offersMeetings = true } = {}) {
  const seen = { told: [] as string[], heard: [] as string[], opened: [] as unknown[] };
  const events = createBackendEvents({
    errors: { breadcrumb() {} },
    notices: createBackendNotices({
      notifications: { isSupported: () => true, show: (_text, click) => click() },
      downloadPage: undefined,
      openDashboard: (view) => seen.opened.push(view),
    }),
    offersMeetings: () => offersMeetings,
    tellPages: ({ type }) => seen.told.push(type),
  });
  events.onEvent(({ type }) => seen.heard.push(type));
  const send = (...list: BackendEvent[]) => list.forEach(events.broadcastBackendEvent);
  return { ...seen, events, send };
}

test("pages hear every event but the main process's own, and of a call only when it may be recorded", () => {
  const call: BackendEvent = { type: "meeting_detected", id: "c", app: "a", label: "Call" };
  const { told, heard, send } = fanOut({ offersMeetings: false });
  send(
    { type: "product_analytics", name: "dictation_done" },
    { type: "agent_run_request", request_id: "r", prompt: "private" },
    { type: "focus_rect" },
    { type: "runtime_state", phase: "fn_detected" },
    call,
    { type: "unlisted" },
  );
  assert.deepEqual([told, heard.length], [["unlisted"], 5]);

  const offered = fanOut();
  offered.send(call);
  assert.deepEqual(offered.told, ["meeting_detected"]);
});

test("a recording ends only with its own meeting, and one that broke off leads to Meetings", () => {
  const { events, opened, send } = fanOut();
  send(
    { type: "meeting_started", meeting_id: "now" },
    { type: "meeting_stopped", meeting_id: "earlier" },
    { type: "meeting_ready", meeting_id: "now" },
  );
  assert.deepEqual([events.activity().meetingRecordingId, opened], ["now", []]);
  send({ type: "meeting_failed", meeting_id: "now", stage: "capture" });
  assert.deepEqual([events.activity().meetingRecordingId, opened], [null, ["meetings"]]);
});
