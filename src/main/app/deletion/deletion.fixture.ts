/** The deletion with the real cloud client. As a program, it deletes the account and dies before its Nth change on disk. */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { setImmediate } from "node:timers/promises";
import { type Clock, systemClock } from "../../base/clock.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { senderFrom } from "../../base/page-calls.fixture.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import type { Environment } from "../../base/system.ts";
import { createCloud } from "../../cloud/index.ts";
import { createDeletion } from "./index.ts";

/** One launch of the app on this folder. */
export function launchDeletion(folder: string, env: Environment, clock: Clock = systemClock) {
  const steps: string[] = [];
  const boxes: string[] = [];
  const choice = Promise.withResolvers<number>();
  const note = (step: string) => async () => void steps.push(step);
  const sender = senderFrom("dashboard");
  const host = hostIn(folder, {
    env,
    clock,
    mainWindow: { window: () => null, dashboard: () => sender.page, openDashboard: async () => false },
    desktop: {
      app: { whenReady: async () => {} },
      dialog: {
        message: (_, { message }) => {
          boxes.push(message);
          return choice.promise;
        },
      },
    },
  });
  const cloud = createCloud(host);
  const microphone = { isInUse: false };
  const domain = createDeletion(host, {
    cloud,
    backend: { stopBackend: note("backend"), ensureBackend: note("backend again") },
    gate: { signOut: note("sign-in screen") },
    isRecording: () => microphone.isInUse,
    stopWork: [note("work")],
    forgetAccount: [note("rows")],
  });
  const registry = createPageRegistry();
  domain.operations?.(registry);

  return {
    cloud,
    steps,
    boxes,
    /** Presses a button of every box, and lets that take effect. */
    async press(button: number) {
      choice.resolve(button);
      await setImmediate();
    },
    microphone,
    dataDir: host.dataDir,
    start: () => Promise.all(Object.values(domain.startSteps?.recover ?? {}).map((step) => step())),
    deleteAccount: (changes = {}) =>
      registry.receiver.request(sender, "zpDash.deleteAccount", [
        { confirmation: "DELETE", userId: cloud.auth.currentUser()?.sub, ...changes },
      ]),
  };
}

if (import.meta.main) {
  let changesLeft = Number(process.argv[3]);
  for (const name of ["renameSync", "rmSync"] as const) {
    const real = fs[name] as (...values: unknown[]) => void;
    fs[name] = (...values: unknown[]) => {
      const isChange = name === "renameSync" || fs.existsSync(String(values[0]));
      if (isChange && --changesLeft === 0) process.kill(process.pid, "SIGKILL");
      real(...values);
    };
  }
  syncBuiltinESMExports();
  await launchDeletion(process.argv[2]!, process.env).deleteAccount();
}
