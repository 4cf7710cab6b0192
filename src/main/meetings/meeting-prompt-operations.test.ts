import assert from "node:assert/strict";
import test from "node:test";
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerMeetingPromptOperations } from "./meeting-prompt-operations.ts";

function makePrompt(answer: BackendResult, sighting = { id: "call-1", label: "Weekly", mic_key: "mic-7" }) {
  const state = {
    pending: sighting as typeof sighting | null,
    cooldowns: [] as string[],
    sent: [] as unknown[],
  };
  const calls = callsFrom("meeting-pill", (registry) =>
    registerMeetingPromptOperations(registry, {
      pending: () => state.pending,
      startCooldown: (id) => state.cooldowns.push(id),
      hide: () => {
        state.pending = null;
      },
      decided() {},
      backendRequest: async (method, path, body, timeoutMs) => {
        state.sent.push([method, path, body, timeoutMs]);
        return answer;
      },
    }),
  );
  return { state, ...calls };
}

test("recording starts for the call on the card, once", async () => {
  const { state, request } = makePrompt({ status: 201, data: {} });
  assert.deepEqual(await request("zpMeetingPill.start"), { ok: true });
  assert.deepEqual(state, {
    pending: null,
    cooldowns: ["call-1"],
    sent: [
      [
        "POST",
        "/api/meetings/recordings/start",
        { title: "Weekly", source: "detected", call_id: "call-1", mic_key: "mic-7" },
        15_000,
      ],
    ],
  });
  assert.deepEqual(await request("zpMeetingPill.start"), {
    ok: false,
    error: "This meeting is no longer available.",
  });
  assert.equal(state.sent.length, 1);
});

test("a recording that can't start leaves the card up and says why", async () => {
  const cases: [answer: BackendResult, error: string][] = [
    [{ status: 409, data: { detail: "Already recording." } }, "Already recording."],
    [{ status: 0, error: "backend not available" }, "Could not start recording."],
    [{ status: 500, data: null }, "Could not start recording."],
  ];
  for (const [answer, error] of cases) {
    const { state, request } = makePrompt(answer);
    assert.deepEqual(await request("zpMeetingPill.start"), { ok: false, error });
    assert.notEqual(state.pending, null);
  }
});

test("closing the card mutes the call; letting it run out doesn't", async () => {
  const closed = makePrompt({ status: 200 });
  assert.deepEqual(await closed.request("zpMeetingPill.dismiss"), { ok: true });
  assert.deepEqual(closed.state, {
    pending: null,
    cooldowns: ["call-1"],
    sent: [["POST", "/api/meetings/detection/decline", null, 1_500]],
  });

  const ranOut = makePrompt({ status: 200 });
  assert.deepEqual(await ranOut.request("zpMeetingPill.expire"), { ok: true });
  assert.deepEqual(ranOut.state, { pending: null, cooldowns: [], sent: [] });
});
