/** The whole backend host over the stand-in as a real child. Only the host's clock is the test's. */
import { dirname } from "node:path";
import type { TestContext } from "node:test";
import type { BackendScenario } from "../../../stand-ins/backend/scenario.ts";
import { stageBackend } from "../../../stand-ins/backend/stage.ts";
import { provideBackend } from "../../../stand-ins/launchers.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { turnedClock } from "../../../test/clock.ts";
import { until } from "../../../test/until.ts";
import type { BackendEvent } from "../../common/contract/records/backend.ts";
import { collectedReports } from "../base/errors.fixture.ts";
import { createBackendSupervisor } from "./backend-supervisor.ts";

export function hostedBackend(t: TestContext) {
  const stage = openStage();
  const standIn = stageBackend(stage);
  const clock = turnedClock();
  const { errors, reports } = collectedReports();
  const world = { command: provideBackend(), db: "one.db", quitting: false, mayRun: true, dictation: false };
  const told: BackendEvent[] = [];
  const lines: string[] = [];
  const notices: string[] = [];

  const backend = createBackendSupervisor({
    clock,
    errors,
    log: (line) => lines.push(line),
    analytics: { track() {} },
    notifications: { isSupported: () => true, show: ({ body }) => notices.push(body) },
    downloadPage: undefined,
    openDashboard() {},
    launch: () => ({
      command: world.command,
      args: [],
      cwd: dirname(stage.env.HOME!),
      env: { ...standIn.env, ZP_DB_PATH: world.db },
    }),
    isPackaged: false,
    dbPath: () => world.db,
    dictationGate: async () => ({ authed: true, allowed: world.dictation, reason: "paused" }),
    isOnboarded: () => true,
    dictationChosen: () => world.dictation,
    dictationKeycode: () => 63,
    offersMeetings: () => world.dictation,
    tellPages: (event) => told.push(event),
    isQuitting: () => world.quitting,
    mayRun: () => world.mayRun,
  });

  const signal = (name: NodeJS.Signals) => process.kill(backend.child()!.pid!, name);
  const gone = () => until(() => !backend.child(), "the child's end");
  /** The stand-in answers in order, so every earlier request has its answer too. */
  const roundTrip = () => backend.backendRequest("GET", "/api/permissions");
  const play = (scenario: BackendScenario) => standIn.play({ heartbeatMs: 5, ...scenario });

  async function becomeReady(): Promise<void> {
    await roundTrip();
    await clock.turn(1000);
    await until(() => backend.status.current() === "ready");
    await roundTrip();
  }

  play({});
  t.after(async () => {
    world.quitting = true;
    if (backend.child()?.pid) signal("SIGKILL");
    await gone();
    stage.close();
  });

  return {
    backend,
    standIn,
    clock,
    world,
    told,
    reports,
    notices,
    signal,
    gone,
    roundTrip,
    play,
    becomeReady,
    log: () => lines.join("\n"),
    spawns: () => lines.filter((line) => line.includes("backend spawned")).length,
    async start() {
      backend.ensureBackend();
      await becomeReady();
    },
    /** Lets time pass second by second, each time waiting for the child to keep up. */
    async live(seconds: number, keepUp: () => Promise<unknown>) {
      for (let second = 0; second < seconds; second++) {
        await clock.turn(1000);
        await keepUp();
      }
    },
    heartbeat: () => until(() => backend.child()?.lastHeartbeatAt === clock.now()),
  };
}
