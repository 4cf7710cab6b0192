/**
 * The real app for journeys: without a display, on a computer of its own where stand-ins play every outside program.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { BUILD } from "../scripts/build.ts";
import { type CloudStage, stageCloud } from "../src/account-service/account-service.fixture.ts";
import { signIn } from "../src/account-service/signed-in.ts";
import { type App, startApp } from "../src/main/app/app.ts";
import { launch } from "../src/main/app/launch.ts";
import type { PaneName } from "../src/main/app/window/main-window.ts";
import { type Clock, systemClock, within } from "../src/main/base/clock.ts";
import { hostOs } from "../src/main/base/system.ts";
import { installersAt } from "../src/main/clis/install/installers.fixture.ts";
import { AGENT_BINARIES } from "../src/main/clis/launch/agent-binaries.ts";
import { createAgentShell } from "../src/main/clis/launch/index.ts";
import type { Page } from "../src/platform/desktop.ts";
import { type BackendStage, stageBackend } from "../stand-ins/backend/stage.ts";
import { provideBackend, provideSpeechHelper } from "../stand-ins/launchers.ts";
import { openStage, type Stage } from "../stand-ins/stage.ts";
import { provideBuild } from "./build.ts";
import { PATIENCE_MS } from "./patience.ts";
import { until } from "./until.ts";

export const APP_VERSION = "1.2.3";

/** Who is signed in on a computer that is not new. */
export const OWNER = { email: "ada@example.com", name: "Ada Lovelace", password: "analytical engine" };

/** The address of all installers, so that a press on Install never fetches a real one. */
const NOWHERE = "http://127.0.0.1:9";

/**
 * A computer in use is never as clean as a test's. So this one's home has a name that breaks careless quoting
 * and encoding, and lies on another disk than the temporary folder. Its start-up files get in the way of
 * whatever is started through them. Its projects lie behind a link.
 */
const LIVED_IN = {
  home: "Jürgen Groß",
  parent: process.env.TAMSEL_TEST_HOMES,
  links: ["code"],
  profile: `echo 'Willkommen zurück!'
export AWS_PROFILE=production OPENCODE_CONFIG_CONTENT='{"permission":"allow"}'
# In a terminal its user answers.
[ -t 0 ] || { printf 'VPN verbinden? [j/n] '; read answer; cd /; }
`,
};

type Ending = Pick<TestContext, "after">;

export interface ComputerOptions {
  /**
   * With false the computer has never seen the app. Otherwise somebody is signed in and has finished
   * onboarding.
   */
  signedIn?: boolean;
  /** The computer turns speech into text, and its user has chosen dictation. Meetings need that too. */
  dictation?: boolean;
  /**
   * The agent programs on the computer. By default only Claude Code, since each one costs a start several
   * processes.
   */
  agents?: string[];
  env?: Record<string, string>;
}

/** A computer of a test's own. Its folders outlast the app, so a journey can start the app again. */
export interface Computer {
  readonly home: string;
  readonly dataDir: string;
  readonly stage: Stage;
  readonly backend: BackendStage;
  readonly cloud: CloudStage;
  /** The app's log so far. */
  log(): string;
  /**
   * Opens the app in this process, up to its first loaded pane. Its quit doesn't end the process. `env` is
   * for this start only.
   */
  open(options?: { clock?: Clock; env?: Record<string, string> }): Promise<OpenApp>;
  /**
   * Starts the app in a process of its own, as `npm start` does. A `witness` is a script that loads the app
   * and looks on.
   */
  spawn(env?: Record<string, string>, witness?: string): ChildProcess;
}

export interface OpenApp {
  readonly app: App;
  readonly computer: Computer;
  /** Returns the pane's page once that pane is shown and has loaded. */
  pane(name: PaneName): Promise<Page>;
  dashboard(): Promise<Page>;
  /** Quits as a shutdown does, asking nothing, and waits for the end. */
  quit(): Promise<number>;
  /** The exit code, however the app came to quit. */
  readonly ended: Promise<number>;
}

/** Opens the app on a new computer. Both are gone when the test is over. */
export async function openApp(
  t: Ending,
  options: ComputerOptions & { clock?: Clock } = {},
): Promise<OpenApp> {
  return (await newComputer(t, options)).open(options);
}

/** Opens the app outside a test. */
export function withApp<Result>(use: (open: OpenApp) => Promise<Result>): Promise<Result> {
  return withComputer(async (computer) => use(await computer.open()));
}

export async function withComputer<Result>(
  use: (computer: Computer) => Promise<Result>,
  options?: ComputerOptions,
): Promise<Result> {
  const cleanUps: (() => unknown)[] = [];
  try {
    return await use(
      await newComputer({ after: (cleanUp: () => unknown) => void cleanUps.push(cleanUp) }, options),
    );
  } finally {
    for (const cleanUp of cleanUps) await cleanUp();
  }
}

export async function newComputer(t: Ending, options: ComputerOptions = {}): Promise<Computer> {
  await provideBuild();
  provideBackend();

  const stage = openStage([...new Set([...(options.agents ?? ["claude"]), ...realAgents()])], LIVED_IN);
  const backend = stageBackend(stage);
  const cloud = await stageCloud();
  const home = stage.env.HOME!;
  const dataDir = join(home, "data");
  const logFile = join(home, "logs", "backend.log");
  const env = {
    ...process.env,
    ...backend.env,
    ...cloud.variablesFor(process.env),
    ZP_USER_DATA_DIR: dataDir,
    TAMSEL_LOG_DIR: join(home, "logs"),
    TAMSEL_HEADLESS: "1",
    TAMSEL_AGENT_AUTOUPDATE: "off",
    ...installersAt(NOWHERE),
    ...(options.dictation && { ZP_APPLE_SPEECH_HELPER: provideSpeechHelper() }),
    ...options.env,
  };
  if (options.signedIn !== false) signIn(dataDir, cloud.accounts, OWNER, options);

  const stops: (() => Promise<unknown>)[] = [];
  t.after(async () => {
    await Promise.all(stops.map((stop) => stop()));
    cloud.close();
    stage.close();
  });

  const computer: Computer = {
    home,
    dataDir,
    stage,
    backend,
    cloud,
    log: () => (existsSync(logFile) ? readFileSync(logFile, "utf8") : ""),

    async open({ clock, env: more } = {}) {
      const { promise: ended, resolve: exitProcess } = Promise.withResolvers<number>();
      const facts = {
        os: hostOs(),
        env: { ...env, ...more },
        home,
        version: APP_VERSION,
        buildFolder: BUILD,
      };
      const launched = await launch({ ...facts, outside: false, exitProcess });
      if (!launched) throw new Error("The app runs already on this computer.");
      const app = await startApp(launched, clock);
      const open = steer(app, computer, ended);
      stops.push(
        async () => (await within(systemClock, PATIENCE_MS, open.quit(), null)) ?? app.desktop.close(),
      );
      await open.pane(await until(app.mainWindow.activePane, "the first pane"));
      return open;
    },

    spawn(more, witness) {
      const child = spawn(process.execPath, [...(witness ? [witness] : []), join(BUILD, "main.js")], {
        env: { ...env, ...more },
        stdio: ["ignore", witness ? "pipe" : "ignore", "ignore"],
      });
      const ended = once(child, "exit");
      stops.push(async () => {
        child.kill("SIGTERM");
        if (!(await within(systemClock, PATIENCE_MS, ended, null))) child.kill("SIGKILL");
      });
      return child;
    },
  };
  return computer;
}

/** The agents of the developer's own computer that a journey's app would find. Stand-ins take their place. */
export function realAgents(): string[] {
  const shell = createAgentShell({ home: join(BUILD, "nobody") });
  return AGENT_BINARIES.filter((name) => shell.resolveExecutable(name));
}

function steer(app: App, computer: Computer, ended: Promise<number>): OpenApp {
  const pane = (name: PaneName) =>
    until(() => {
      const page = app.mainWindow.pane(name);
      return app.mainWindow.activePane() === name && page && !page.isLoading() && !page.isCrashed()
        ? page
        : null;
    }, `the ${name} pane`);

  return {
    app,
    computer,
    ended,
    pane,
    dashboard: () => pane("dashboard"),
    quit() {
      if (!app.quit.isClosing()) app.quit.quitWithoutAsking();
      return ended;
    },
  };
}
