import assert from "node:assert/strict";
import test from "node:test";
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { type BackendRelayParts, createBackendRelay } from "./backend-relay.ts";
import type { DictationGate } from "./dictation-gate.ts";

const open = { allowed: true, reason: "paused" } as const;
const signedOut = { allowed: false, reason: "signed_out" } as const;
const onboarding = { allowed: false, reason: "onboarding" } as const;
const inactive: BackendResult = { status: 200, data: { active: false } };
const done: BackendResult = { status: 200, data: { done: true } };
const down: BackendResult = { status: 0, error: "backend not available" };

interface Answers {
  gate?: Pick<DictationGate, "allowed" | "reason">;
  backend?: BackendResult;
}

function makeRelay({ gate = open, backend = done, ...more }: Partial<BackendRelayParts> & Answers) {
  const sent: unknown[][] = [];
  const paused: string[] = [];
  const relay = createBackendRelay({
    request: async (...call) => {
      sent.push(call);
      return backend;
    },
    dictationGate: async () => gate,
    pauseDictationKey: async (reason) => paused.push(reason),
    ...more,
  });
  return { relay, sent, paused };
}

test("requests outside the backend's interface reach nobody", async () => {
  for (const path of [undefined, 7, "", "api/stats", "/apis", "/api", "/api/../admin", "/api/%2e%2e/admin"]) {
    const { relay, sent } = makeRelay({});
    assert.deepEqual(await relay({ method: "GET", path }), { status: 0, error: "bad path" }, String(path));
    assert.deepEqual(sent, []);
  }
  assert.deepEqual(await makeRelay({}).relay(null), { status: 0, error: "bad path" });
});

test("a request is passed on as it came, with a time-out only when it names a real one", async () => {
  const cases: [given: unknown, used: number | undefined][] = [
    [2_000, 2_000],
    [0, undefined],
    [-5, undefined],
    ["2000", undefined],
    [undefined, undefined],
  ];
  for (const [timeoutMs, used] of cases) {
    const { relay, sent } = makeRelay({ backend: down });
    assert.equal(await relay({ method: "post", path: "/api/history?limit=5", body: [1], timeoutMs }), down);
    assert.deepEqual(sent, [["POST", "/api/history?limit=5", [1], used]]);
  }
});

test("the dictation key is only switched on where dictation is allowed", async () => {
  const on = "/api/active?active=true";
  const off = "/api/active?active=false";
  const cases: {
    call: string;
    body?: unknown;
    gate?: Pick<DictationGate, "allowed" | "reason">;
    backend?: BackendResult;
    sent: unknown[][];
    paused?: string[];
    answer: BackendResult;
  }[] = [
    { call: "GET /api/active", gate: signedOut, sent: [], paused: ["signed_out"], answer: inactive },
    { call: "GET /api/active", sent: [["GET", "/api/active", undefined]], answer: done },
    { call: "POST /api/active", body: "as is", sent: [["POST", on, "as is"]], answer: done },
    { call: "POST /api/active", backend: down, sent: [["POST", on, undefined]], answer: down },
    { call: "POST /api/active?active=maybe", sent: [["POST", on, undefined]], answer: done },
    { call: "POST /api/active?active=%20NO", sent: [["POST", off, { reason: "paused" }]], answer: done },
    {
      call: "POST /api/active?active=0",
      body: { by: "menu", reason: "none" },
      backend: down,
      sent: [["POST", off, { by: "menu", reason: "paused" }]],
      answer: inactive,
    },
    {
      call: "POST /api/active?active=1",
      gate: onboarding,
      sent: [["POST", off, { reason: "onboarding" }]],
      answer: done,
    },
    {
      call: "POST /api/x/../active",
      gate: signedOut,
      sent: [["POST", off, { reason: "signed_out" }]],
      answer: done,
    },
    {
      call: "POST /api/%61ctive",
      gate: signedOut,
      sent: [["POST", off, { reason: "signed_out" }]],
      answer: done,
    },
    {
      call: "DELETE /api/active",
      gate: signedOut,
      sent: [["DELETE", "/api/active", undefined]],
      answer: done,
    },
  ];
  for (const { call, body, gate, backend, sent, paused = [], answer } of cases) {
    const [method, path] = call.split(" ");
    const made = makeRelay({ gate, backend });
    assert.deepEqual(await made.relay({ method, path, body, timeoutMs: 900 }), answer, call);
    assert.deepEqual(
      made.sent,
      sent.map((values) => [...values, 900]),
      call,
    );
    assert.deepEqual(made.paused, paused, call);
  }
});

test("the local dictation store answers its own routes, and a failure there is an answer too", async () => {
  const { relay } = makeRelay({
    dictationStore: async (_method, path) => {
      if (path === "/api/broken") throw new Error("disk full");
      return path === "/api/history" ? { status: 200, data: [] } : null;
    },
  });
  assert.deepEqual(await relay({ path: "/api/history" }), { status: 200, data: [] });
  assert.deepEqual(await relay({ path: "/api/health" }), done);
  assert.deepEqual(await relay({ path: "/api/broken" }), { status: 0, error: "disk full" });
});
