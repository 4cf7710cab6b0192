/*
 * Runs the whole registration against a real registry, with placeholders for the parts that a test
 * doesn't use. It covers a domain that fails, the reach of the analytics observer and a usage sync
 * that rejects. Each test overrides just the parts it is about and then sends requests as the
 * dashboard.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { zpScheduler, zpWindowsDictation } from "../contract/small-objects.ts";
import { senderFrom } from "./page-calls.fixture.ts";
import { type PageOperationParts, registerPageOperations } from "./page-operations.ts";
import { createPageRegistry } from "./page-registry.ts";

/** Stands for parts that registering must not touch yet. */
const untouched = {} as never;

/**
 * `parts` is spread last, so a test's values replace the defaults. An override of `reportError` or
 * `ready` would also cut off `errors` or `isReady`.
 */
function register(parts: Partial<PageOperationParts>) {
  const registry = createPageRegistry();
  const errors: string[] = [];
  let isReady = false;
  registerPageOperations({
    registry,
    windowsDictation: null,
    analytics: () => {},
    window: untouched,
    backend: untouched,
    reports: untouched,
    clipboard: untouched,
    popover: untouched,
    meetingPrompt: untouched,
    criticalBattery: untouched,
    meetingLinks: untouched,
    updates: untouched,
    connectors: untouched,
    syncUsage: async () => {},
    domains: [],
    reportError: (_source, error) => errors.push(String(error)),
    ready: () => {
      isReady = true;
    },
    ...parts,
  });
  const request = (name: string, ...values: unknown[]) =>
    registry.receiver.request(senderFrom("dashboard"), name, values);
  // `isReady` is copied at this moment, which works because registration is synchronous and has
  // called `ready` by now. `errors` is the live array.
  return { request, errors, isReady };
}

test("a domain that can't register keeps neither the others nor the dashboard waiting", async () => {
  const { request, errors, isReady } = register({
    domains: [
      () => {
        throw new Error("no schedules");
      },
      (registry) =>
        registry.handle(zpScheduler.members.call, () => ({ ok: true, schedules: [], attention: 0 })),
    ],
  });
  assert.deepEqual(errors, ["Error: no schedules"]);
  assert.equal(isReady, true);
  assert.deepEqual(await request("zpScheduler.call", { op: "list" }), {
    ok: true,
    schedules: [],
    attention: 0,
  });
});

test("analytics observes every operation but those of Windows dictation", async () => {
  const observed: string[] = [];
  register({
    windowsDictation: (registry) =>
      registry.handle(zpWindowsDictation.members.request, () => ({ ok: false, error: "" })),
    analytics: (registry) =>
      registry.observe((operation, handler) => {
        // Names are noted while operations are being registered, so no request is needed. The
        // handler is returned as it came, which leaves the operation's behaviour unchanged.
        observed.push(operation.name);
        return handler;
      }),
    domains: [(registry) => registry.handle(zpScheduler.members.call, () => ({ ok: false, error: "" }))],
  });
  assert.ok(observed.includes("zpDash.winClose"));
  assert.ok(observed.includes("zpScheduler.call"));
  // Dictation is registered before the observer is put in place, so its name can't turn up; moving
  // it after analytics would break this.
  assert.ok(!observed.includes("zpWindowsDictation.request"));
});

test("an account whose usage can't be read doesn't fail the dashboard's wait for it", async () => {
  const { request } = register({ syncUsage: () => Promise.reject(new Error("offline")) });
  await request("zpDash.syncUsageNow");
  // With `windowsDictation` null, the request is registered as not on this computer, and calling
  // it rejects.
  await assert.rejects(request("zpWindowsDictation.request", { action: "status" }));
});
