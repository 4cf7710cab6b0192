/** How a domain joins the app. `app/app.ts` lists the domains, and start-up and quit go through that list. */
import type { PageRegistry } from "./page-registry.ts";

export interface Domain {
  /** Registers the handlers of what pages may call. It runs once, before any page loads. */
  operations?(registry: PageRegistry): void;
  /** What a quit would stop now. The user is asked first when anything would. */
  running?(): RunningCounts;
  /** Within a phase the domains take turns in the order of the list, so each starts after those that it needs. */
  readonly startSteps?: { readonly [Phase in StartPhase]?: Steps };
  /**
   * Within a phase the domains take turns against the order of the list, so each stops before those that it needs. A
   * quit can be tried again, so a step must be harmless the second time.
   */
  readonly quitSteps?: { readonly [Phase in QuitPhase]?: Steps };
}

/** The domains by the names that the log gives them, in order. */
export type Domains = Readonly<Record<string, Domain>>;

/**
 * Steps by the name that the log gives them when they fail or are slow. They are called in the order written, and none
 * waits for another. One that throws or rejects is reported, and the others run all the same.
 */
export type Steps = Readonly<Record<string, () => unknown>>;

/** The counts of all domains are added up. */
export interface RunningCounts {
  meeting?: boolean;
  agents?: number;
  reviews?: number;
  terminals?: number;
  /** Commands that run in the user's own terminals. */
  commands?: number;
  tasks?: number;
  /** Whether chats have running jobs, which go on without the app. */
  jobs?: boolean;
  servers?: number;
  dictation?: boolean;
}

export interface PhaseRule {
  /** How long the next phase waits for the promises of this one's steps. With 0 they go on in the background. */
  readonly waitMs: number;
}

export type StartPhase = keyof typeof START_PHASES;
export type QuitPhase = keyof typeof QUIT_PHASES;

/**
 * The first four phases run while the browser starts, and hold up the window: by what a step does before it returns,
 * and by `waitMs`. A step that needs the browser awaits `desktop.app.whenReady()`.
 */
export const START_PHASES = {
  /**
   * For what later steps and the first paint build on. It restores stored choices (the theme's tone), starts slow
   * readings early (the login PATH, the dictation probe), and clears up after the last run (its dev servers, crash
   * dumps). A promise is not waited for.
   */
  prepare: { waitMs: 0 },
  /**
   * Finishes what a crash cut short and nothing may start beside, such as the deletion of an account. In a usual start
   * its steps find nothing and return at once.
   */
  recover: { waitMs: 30_000 },
  /**
   * The only wait of a usual start, for an answer that no window or child may start without: onboarding and the backend
   * both read whether dictation is supported. The page operations are registered right after it.
   */
  settle: { waitMs: 1500 },
  /**
   * Opens the ways into the app, now that its operations answer: the menu, the tray, shortcuts, small windows, the
   * sockets of agent commands, remote access and the backend, with the monitors that must not miss the first turn.
   */
  serve: { waitMs: 0 },
  /**
   * Never holds up the window: it runs once the launch window has been chosen, with or without success. For timers,
   * syncs, update checks and whatever else can wait.
   */
  afterWindow: { waitMs: 0 },
} as const satisfies Record<string, PhaseRule>;

export const QUIT_PHASES = {
  /** Runs at every request to quit, also when the user then cancels: the question comes after it. */
  requested: { waitMs: 3000 },
  /**
   * Stops whatever could start new work: schedules, connectors, the job watch, sockets and remote access. Counts that
   * describe the app as it ran (the analytics checkpoint, the last usage) are taken here.
   */
  stopIntake: { waitMs: 0 },
  /** Stops the running turns. They still write their last words and a closing row, which `save` must find. */
  stopWork: { waitMs: 2000 },
  /**
   * Ends what the work ran on. Agent processes, terminals and dev servers have process groups of their own, so nothing
   * else would end them with the app. Timers, monitors and shortcuts go too. The wait must outlast the two seconds
   * that a process gets between being asked to end and being killed, or its turn would end after `save`.
   */
  release: { waitMs: 3000 },
  /** Sends what the phases before have counted. */
  report: { waitMs: 0 },
  /**
   * Brings the user's words to the disk, without a limit: a slow disk is no reason to lose one. A step that rejects
   * keeps the app open, and its message is shown, so it must be a sentence for the user. The steps also run before
   * `stopIntake`: on a full disk the app then stays open with nothing stopped.
   */
  save: { waitMs: Number.POSITIVE_INFINITY },
  /**
   * Ends what an app that stays open after a failed `save` still needs: the backend. When the time is up, the app
   * exits whatever its children do.
   */
  exit: { waitMs: 4500 },
} as const satisfies Record<string, PhaseRule>;
