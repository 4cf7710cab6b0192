/**
 * Product analytics: what is used and how it goes, in counts and kinds. `host.analytics` is this domain's, so every
 * other one can tell of an event, and none needs to know where it goes.
 */
import { join } from "node:path";
import type { BackendEvent } from "../../common/contract/records/backend.ts";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { Listen } from "../../platform/desktop.ts";
import type { Account } from "../base/account.ts";
import type { EventOptions } from "../base/analytics.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import type { Host, Services } from "../base/host.ts";
import { attempt } from "../base/thrown.ts";
import { spoolVariables } from "../base/tool-analytics.ts";
import type { Cloud } from "../cloud/index.ts";
import type { Turn, TurnParticipant } from "../turns/index.ts";
import { trackAppClick } from "./clicks.ts";
import { hearBackendEvent } from "./dictation.ts";
import { recordUsableAnalyticsLaunch, trackFirstLaunchOnce } from "./launch.ts";
import { AnalyticsOutbox } from "./outbox.ts";
import { registerPageEvents } from "./page-events.ts";
import { createProductAnalytics, type ProductAnalytics } from "./product-analytics.ts";
import { createReferences } from "./references.ts";
import { eventSender } from "./send-events.ts";
import { collectSpool, type SpoolParts, type SpoolTurn, spoolFolder } from "./spool.ts";
import { turnAnalytics } from "./turns.ts";
import { watchOperations } from "./watched-operations.ts";

export { trackAppClick };

const AWAY_SECONDS = 60;
/** How often the events of the agents' commands are collected. Each holds its time, so there is no hurry. */
const COLLECT_MS = 30_000;

export interface AnalyticsParts extends Services {
  account: Account;
  cloud: Pick<Cloud, "auth" | "cloudFetch" | "config" | "countHourly">;
}

/** Domains that are made later. */
export interface AnalyticsSources {
  backend: { readonly onEvent: Listen<[event: BackendEvent]> };
  terminals: {
    readonly onTyped: Listen<[id: string]>;
    readonly onEnded: Listen<[id: string]>;
    isHidden(id: string): boolean;
  };
  mainWindow: Host["mainWindow"];
}

export interface AnalyticsDomain extends Domain {
  readonly analytics: ProductAnalytics;
  readonly participant: TurnParticipant;
  listenTo(sources: AnalyticsSources): void;
  /** Drops what waits to be sent for an account that was deleted. */
  forgetAccount(userId: string): Promise<unknown>;
}

export function createAnalytics(parts: AnalyticsParts): AnalyticsDomain {
  const { account, clock, cloud, dataDir, desktop, env, flags, settings } = parts;
  let deviceId: string | undefined;
  const readDeviceId = () => {
    deviceId ??= account.deviceId();
    return deviceId;
  };
  /** What happens while an account is deleted must not be kept under its name. */
  const owner = () => (account.isBeingDeleted() ? "" : (account.currentUser()?.sub ?? ""));
  const properties = {
    schema_version: 1,
    app_version: desktop.app.version,
    platform: "macos",
    release_environment: cloud.config.env === "dev" ? "development" : "production",
    source: "desktop_app",
    surface: "dashboard",
    trigger: "user",
  };

  const outbox = new AnalyticsOutbox({
    file: join(dataDir, "analytics-outbox.json"),
    clock,
    context: () => ({
      deviceId: readDeviceId(),
      owner: owner(),
      sessionId: analytics.sessionId(),
      properties,
    }),
    isEligible: (other) => other === "" || other === owner(),
    send: eventSender({ account, cloud, region: () => desktop.app.regionCode(), deviceId: readDeviceId }),
  });
  function count(name: ProductEvent, props: Fields, options: EventOptions): boolean {
    if (outbox.has(options.insertId)) return true;
    cloud.countHourly(name, props);
    return outbox.track(name, props, options);
  }
  const analytics = createProductAnalytics(clock, count);
  /** The latest turn of each chat. */
  const turns = new Map<string, SpoolTurn & { startedAt: number }>();
  const spool: SpoolParts = {
    root: join(dataDir, "analytics-spool"),
    now: clock.now,
    turnOf(chatId, time) {
      const turn = turns.get(chatId);
      return turn && turn.startedAt <= time ? turn : undefined;
    },
    queue: count,
    persist: () => outbox.persist(),
  };
  function noteTurn({ address, trigger, startedAt }: Turn): void {
    turns.set(address.chatId, { trigger, startedAt, sessionId: analytics.sessionId() });
  }
  let isCollecting = false;
  async function collect(): Promise<void> {
    if (isCollecting) return;
    isCollecting = true;
    await collectSpool(spool, owner()).catch(() => {});
    isCollecting = false;
  }
  const reference = createReferences(readDeviceId);
  const launch = { app: desktop.app, analytics, env, flags, settings };
  let others: AnalyticsSources | undefined;
  const timers: CancelTimer[] = [];

  const stopWaitingForFirstPane = parts.pages.onLoaded(({ kind }) => {
    if (kind !== "dashboard" && kind !== "onboarding") return;
    stopWaitingForFirstPane();
    recordUsableAnalyticsLaunch(launch);
  });

  function isActive(): boolean {
    if (others?.mainWindow.window()?.isFocused() !== true) return false;
    // Where the system doesn't tell the idle time, the last input in the app's own pages decides.
    return (attempt(() => desktop.power.idleSeconds()) ?? 0) < AWAY_SECONDS;
  }

  return {
    analytics,
    participant: {
      ...turnAnalytics({ analytics, clock, reference, submitted: noteTurn }),
      launch: ({ chat }) => ({
        env: spoolVariables(spoolFolder(spool.root, owner()), cliOf(chat.coderChoiceId), chat.id),
      }),
    },
    listenTo(sources) {
      others = sources;
      sources.backend.onEvent(
        hearBackendEvent(analytics, join(dataDir, "first-dictation-analytics.json"), clock),
      );
      sources.terminals.onTyped(analytics.terminalInput);
      sources.terminals.onEnded(analytics.terminalEnded);
    },
    forgetAccount: (userId) => outbox.clearOwner(userId),

    operations(registry) {
      registry.observe(watchOperations({ analytics, clock, reference }));
      registerPageEvents(registry, analytics);
    },
    startSteps: {
      prepare: { "first launch": () => trackFirstLaunchOnce(launch) },
      afterWindow: {
        "time of use": () => {
          timers.push(
            clock.every(1000, () =>
              analytics.tick(isActive(), (id) => others?.terminals.isHidden(id) === true),
            ),
          );
          timers.push(clock.every(COLLECT_MS, () => void collect()));
          desktop.power.on("lock-screen", () => analytics.endSession("lock"));
          desktop.power.on("suspend", () => analytics.endSession("idle"));
        },
      },
    },
    quitSteps: {
      stopIntake: { "time of use": () => analytics.endSession("quit") },
      exit: {
        events() {
          for (const cancel of timers) cancel();
          return outbox.close();
        },
      },
    },
  };
}
