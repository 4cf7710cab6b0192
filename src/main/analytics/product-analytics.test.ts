import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { zpAgent } from "../../common/contract/agents.ts";
import { zpDash } from "../../common/contract/app.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerPageEvents } from "./page-events.ts";
import { createProductAnalytics } from "./product-analytics.ts";
import { createReferences } from "./references.ts";
import { watchOperations } from "./watched-operations.ts";

const MINUTE_MS = 60_000;

function open() {
  const clock = turnedClock();
  const events: { name: string; props: Record<string, unknown>; sessionId: number; time: number }[] = [];
  const analytics = createProductAnalytics(clock, (name, props, { sessionId, time }) => {
    events.push({ name, props, sessionId: sessionId ?? analytics.sessionId(), time: time ?? clock.now() });
    return true;
  });
  /** Lets time pass with a tick for each second, as in the app. */
  async function passes(ms: number, isActive = true) {
    for (let at = 0; at < ms; at += 1000) {
      await clock.turn(1000);
      analytics.tick(isActive, (id) => id === "hidden");
    }
  }
  const named = (name: string) => events.filter((event) => event.name === name);
  return { clock, analytics, events, passes, named };
}

test("a time of use ends where its use ended, and an empty minute is not told", async () => {
  const { clock, analytics, passes, named } = open();
  const began = clock.now();
  analytics.interaction();
  analytics.tick(true, () => false);
  await passes(3 * MINUTE_MS);
  analytics.track("agent_turn_completed", { has_output: true, trigger: "schedule" });
  analytics.track("agent_turn_completed", { has_output: true, trigger: "phone" });
  analytics.track("app_update_available");
  await passes(28 * MINUTE_MS);

  assert.deepEqual(
    named("app_session_summary").map(({ props, time }) => [
      props.end_reason,
      props.active_ms,
      props.interaction_count,
      props.core_action_count,
      (time - began) / MINUTE_MS,
    ]),
    [
      ["checkpoint", MINUTE_MS, 1, 0, 1],
      ["checkpoint", 0, 0, 1, 4],
      ["idle", 0, 0, 0, 1],
    ],
  );
  assert.equal(named("app_update_available")[0]?.sessionId, -1);
  assert.deepEqual([analytics.sessionId(), named("app_session_summary").at(-1)?.sessionId], [-1, began]);
  analytics.interaction();
  assert.equal(analytics.sessionId(), clock.now());
});

test("a terminal counts the time in which somebody types, until it ends", async () => {
  const { analytics, passes, named } = open();
  analytics.tick(true, () => false);
  analytics.terminalInput("one");
  analytics.terminalInput("hidden");
  await passes(90_000);
  analytics.terminalEnded("one");
  analytics.terminalEnded("one");
  const told = named("terminal_session_summary").map(({ props }) => [
    props.checkpoint_index,
    props.active_ms,
  ]);
  assert.deepEqual(told, [
    [0, 59_000],
    [1, 0],
  ]);
  assert.equal(new Set(named("terminal_session_summary").map(({ props }) => props.operation_id)).size, 1);
});

test("pages' requests are counted by how they went, and answer as without it", async () => {
  const { clock, analytics, events } = open();
  const refusal = { ok: false as const, error: "My diary is in the way", status: 409 };
  const { request } = callsFrom("dashboard", (registry) => {
    registry.observe(watchOperations({ analytics, clock, reference: createReferences(() => "here") }));
    registerPageEvents(registry, analytics);
    registry.handle(zpAgent.members.createWorktree, () => refusal);
    registry.handle(zpAgent.members.chatDelete, () => Promise.reject(new Error("gone")));
    registry.handle(zpAgent.members.chatPin, () => ({ ok: true }) as never);
    registry.handle(zpDash.members.setOverlayHidden, () => false);
  });
  assert.equal(await request("zpAgent.createWorktree", { repoPath: "/home/ada/diary" }), refusal);
  await assert.rejects(request("zpAgent.chatDelete", { chatId: "c" }), /gone/);
  await request("zpAgent.chatPin", { repoPath: "/home/ada/diary", chatId: "c" });
  await request("zpDash.setOverlayHidden", true);
  assert.deepEqual(
    await Promise.all(["help_opened", "signin_completed"].map((name) => request("zpDash.track", { name }))),
    [true, false],
  );

  const told = events.map(({ name, props }) => [name, props.error_code ?? props.operation ?? props.enabled]);
  assert.deepEqual(told, [
    ["worktree_create_started", undefined],
    ["worktree_create_failed", "http_409"],
    ["chat_changed", "pin"],
    ["setting_changed", false],
    ["help_opened", undefined],
  ]);
  assert.equal(events[0]?.props.project_ref, events[2]?.props.project_ref);
  assert.doesNotMatch(JSON.stringify(events), /\bada\b|diary/);
});
