import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { ADA, openCloud } from "../../cloud/cloud.fixture.ts";
import { registerSignInOperations, type SignInParts } from "./sign-in-operations.ts";

/** The backend is broken in all of these: it is the step most likely to fail. */
async function openOperations(t: TestContext) {
  const { cloud, service } = await openCloud(t);
  service.accounts.admit(ADA.email, ADA);
  const steps: string[] = [];
  let recorded: string | null = null;
  const note = (step: string) => void steps.push(step);
  const parts: SignInParts = {
    terminals: { stopAgentTerminals: async () => {} },
    connectors: { signOut: async () => note("connectors") },
    remote: { stop: async () => note("phones") },
    cloud: { ...cloud, resetCaches: () => note("caches") },
    backend: {
      activity: () => ({
        dictationState: "idle",
        meetingRecordingId: recorded,
        modelDownloadInProgress: false,
      }),
      restartBackendForAccountChange: () => assert.fail("no backend"),
      setBackendActive: () => Promise.reject(new Error("no backend")),
    },
    gate: {
      async enforceAuthGate(how) {
        await null;
        note(`gate ${how?.reason}`);
        return true;
      },
      // It never ends, and nobody may wait for it.
      syncAndGate: () => new Promise(() => note("sync")),
    },
    mainWindow: {
      activePane: () => "onboarding",
      destroyPane: (name) => note(`close ${name}`),
      presentMainWindow: () => note("forward"),
    },
    router: { openDashboard: async () => assert.fail("the page leads on") },
    analytics: { track: (name, props) => note(`${name} ${props?.mode}`) },
    hidePopover: () => note("close popover"),
    endSession() {},
    sendReports: async () => note("reports"),
    errors: { reportError: (source) => note(`failed ${source}`) },
  };
  const from = (page: "onboarding" | "dashboard") =>
    callsFrom(page, (registry) => registerSignInOperations(registry, parts)).request;
  const record = (id: string | null) => {
    recorded = id;
  };
  return { auth: cloud.auth, steps, record, onboarding: from("onboarding"), dashboard: from("dashboard") };
}

test("a step that fails after the tokens are stored is reported, and the user is in all the same", async (t) => {
  const { auth, steps, onboarding } = await openOperations(t);
  assert.deepEqual(await onboarding("zp.loginEmail", null), {
    ok: false,
    error: "Invalid email or password",
  });
  assert.equal(steps.length, 0);

  assert.deepEqual(await onboarding("zp.loginEmail", ADA), { ok: true, user: auth.currentUser() });
  assert.ok(steps.includes("failed sign-in: backend"));
  assert.deepEqual(
    steps.filter((step) => !step.startsWith("failed")),
    [
      "caches",
      "phones",
      "close dashboard",
      "signin_completed login",
      "gate auth-login-email",
      "sync",
      "reports",
    ],
  );
});

test("a sign-out waits for the end of a recording, and then reaches the sign-in screen without a backend", async (t) => {
  const { steps, record, onboarding, dashboard } = await openOperations(t);
  await onboarding("zp.loginEmail", ADA);
  steps.length = 0;
  record("call");
  assert.deepEqual(await dashboard("zpDash.signOut"), {
    ok: false,
    error: "Stop the current recording first.",
  });
  assert.equal(steps.length, 0);
  record(null);
  assert.deepEqual(await dashboard("zpDash.signOut"), { ok: true });
  assert.deepEqual(await dashboard("zpDash.authStatus"), { authenticated: false, user: null });
  assert.deepEqual(
    steps.filter((step) => !step.startsWith("failed")),
    ["connectors", "phones", "caches", "close dashboard", "close popover", "gate auth-sign-out"],
  );
});
