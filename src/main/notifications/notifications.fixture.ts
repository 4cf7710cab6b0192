/** The domain on a desktop of two displays, whose windows and pages only note what is done to them. */
import type { TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { NoticeState } from "../../common/contract/agent-notice.ts";
import type {
  AgentNudge,
  BackendEvent,
  BackendResult,
  NotificationSwitches,
} from "../../common/contract/records/backend.ts";
import type { NotificationList } from "../../common/contract/records/outputs.ts";
import { createScreen } from "../../platform/chromium/computer.ts";
import type { AppWindow, Display, Page, Rect, SystemNotification } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { createNudgeAwareRequest } from "../backend/nudge-requests.ts";
import { type HostChanges, hostIn } from "../base/host.fixture.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import type { SmallWindow } from "../base/small-window.ts";
import { createNotifications, type NotificationsNeeds } from "./index.ts";

const displayAt = (id: number, x: number): Display => {
  const bounds = { x, y: 0, width: 1000, height: 800 };
  return { id, bounds, workArea: bounds, scaleFactor: 1 };
};
export const RIGHT_DISPLAY = displayAt(2, 1000);

export interface CardWindow {
  page: Page;
  state?: NoticeState;
  countdowns: number[];
  pose: { x?: number; y?: number; shift?: number; opacity?: number };
  life: "hidden" | "shown" | "released";
}

export async function openNotifications(
  t: TestContext,
  changes: HostChanges & { folder?: string; isBackendUp?: boolean } = {},
) {
  const { folder = scratchFolder(t), isBackendUp = true, ...hostChanges } = changes;
  const clock = turnedClock();
  const registry = createPageRegistry();
  const world = {
    isBackendUp,
    isActive: false,
    hasPanels: true,
    pagesLoad: true,
    displays: [displayAt(1, 0), RIGHT_DISPLAY],
    switches: { enabled: true, popup: true, sound: true },
  };
  const windows: CardWindow[] = [];
  const systemNotifications: (SystemNotification & { click(): void })[] = [];
  const did: string[] = [];
  const lines: string[] = [];
  const signals = {
    active: new Signal(),
    displays: new Signal<["removed", Display]>(),
    status: new Signal<["ready"]>(),
    event: new Signal<[BackendEvent]>(),
  };
  const heard = new Signal<[Partial<NotificationSwitches>]>();

  function smallWindow(): SmallWindow {
    const send = (_channel: string, payload: NoticeState | number) =>
      typeof payload === "number" ? card.countdowns.push(payload) : Object.assign(card, { state: payload });
    const page = {
      kind: "agent-notice",
      isAppPage: true,
      send,
      isLoading: () => !world.pagesLoad,
      isCrashed: () => false,
    } as unknown as Page;
    const card: CardWindow = { page, countdowns: [], pose: {}, life: "hidden" };
    const note = (pose: object) => void Object.assign(card.pose, pose);
    const open = { page, window: { setBounds: note, setTransition: note } as unknown as AppWindow };
    const become = (life: CardWindow["life"]) => () => void Object.assign(card, { life });
    windows.push(card);
    return {
      current: () => open,
      ensure: () => open,
      isShown: () => card.life === "shown",
      show: become("shown"),
      hide: become("hidden"),
      release: become("released"),
    };
  }

  async function request(_: string, path: string): Promise<BackendResult> {
    if (!world.isBackendUp) return { status: 0 };
    if (path.includes("?enabled=")) world.switches.enabled = path.endsWith("true");
    if (!path.includes("nudge")) did.push(path);
    return { status: 200, data: world.switches };
  }

  let mainWindow: AppWindow | null = null;
  const moveWindow = (bounds: Rect | null) => {
    const window = { isVisible: () => true, isMinimized: () => false, getBounds: () => bounds };
    mainWindow = bounds && (window as unknown as AppWindow);
  };

  const host = hostIn(folder, {
    os: "linux",
    clock,
    log: (line) => void lines.push(line),
    smallWindow,
    mainWindow: {
      window: () => mainWindow,
      dashboard: () => null,
      openDashboard: async (view) => did.push(`open ${view}`) > 0,
    },
    desktop: {
      app: {
        onDidBecomeActive: signals.active.listen,
        isActive: () => world.isActive,
        focus: () => did.push("focus"),
        hide: () => did.push("hide"),
        show: () => did.push("show"),
      },
      windows: { onFocus: new Signal<[AppWindow]>().listen, canShowPanels: async () => world.hasPanels },
      screen: createScreen(
        () => world.displays,
        signals.displays.listen,
        async () => ({ x: 5, y: 5 }),
      ),
      sound: { play: async () => void did.push("tone") },
      notifications: {
        isSupported: () => true,
        show: (shown, click) => void systemNotifications.push({ ...shown, click }),
      },
    },
    ...hostChanges,
  });
  const backend = {
    backendRequest: request,
    nudgeAwareRequest: createNudgeAwareRequest({
      request,
      file: null,
      report() {},
      heard: (now) => heard.emit(now),
    }),
    onNotificationSwitches: heard.listen,
    onEvent: signals.event.listen,
    status: { current: () => "ready", onChange: signals.status.listen },
  };
  const notifications = createNotifications(host, { backend, chats: {} } as NotificationsNeeds);
  notifications.operations!(registry);

  const sender = (page: Page) => ({ page, kind: page.kind, isTopFrame: true, url: "" });
  const dashboard = sender({ kind: "dashboard", isAppPage: true } as Page);
  const ask = (name: string) => registry.receiver.request(dashboard, `zpAgent.${name}`, []);
  async function becomeReady(): Promise<void> {
    signals.status.emit("ready");
    await clock.turn(0);
  }
  if (isBackendUp) await becomeReady();

  return {
    notifications,
    folder,
    clock,
    world,
    windows,
    moveWindow,
    systemNotifications,
    did,
    lines,
    signals,
    ask,
    becomeReady,
    shown: () => windows.filter(({ life }) => life === "shown"),
    bell: async () => ((await ask("notifications")) as NotificationList).items,
    /** What a card's page says. */
    say: ({ page }: CardWindow, name: string, ...values: unknown[]) =>
      registry.receiver.notice(sender(page), `zpAgentNotice.${name}`, values),
    async nudge(fields: Partial<AgentNudge> = {}) {
      notifications.showAgentNudge({
        type: "agent_nudge",
        source: "tamsel",
        target_id: "tamsel:chat:a",
        reason: "finished",
        ...fields,
      });
      await clock.turn(0);
    },
  };
}
