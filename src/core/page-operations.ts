/**
 * Installs everything that pages may call. It runs once, before any page loads, because a page calls its operations
 * as soon as it can.
 */

import type { Answer } from "../contract/answers.ts";
import {
  type ConnectorFacts,
  zpBackend,
  zpConnectors,
  zpWindowsDictation,
} from "../contract/small-objects.ts";
import { zpDash } from "../contract/zp-dash.ts";
import type { Sender } from "../platform/desktop.ts";
import { type BackendRelayParts, createBackendRelay } from "./backend-relay.ts";
import { type ClipboardParts, registerClipboardOperations } from "./clipboard-operations.ts";
import { type MeetingLinkParts, registerMeetingLinks } from "./meeting-links.ts";
import { messageOf, type PageRegistry } from "./page-registry.ts";
import { type PageReportParts, registerPageReports } from "./page-reports.ts";
import {
  type CriticalBatteryParts,
  type MeetingPromptParts,
  type PopoverParts,
  registerCriticalBatteryOperations,
  registerMeetingPromptOperations,
  registerPopoverOperations,
} from "./small-window-operations.ts";
import { registerUpdateOperations, type UpdateParts } from "./update-operations.ts";
import { registerWindowOperations, type WindowParts } from "./window-operations.ts";

export type RegisterOperations = (registry: PageRegistry) => void;

export interface PageOperationParts {
  registry: PageRegistry;
  /** Null on every system but Windows. */
  windowsDictation: RegisterOperations | null;
  /** Puts the observer of product analytics on the registry. */
  analytics: RegisterOperations;

  window: WindowParts;
  backend: BackendRelayParts;
  reports: PageReportParts;
  clipboard: ClipboardParts;
  popover: PopoverParts;
  meetingPrompt: MeetingPromptParts;
  criticalBattery: CriticalBatteryParts;
  meetingLinks: MeetingLinkParts;
  updates: UpdateParts;
  connectors: ConnectorsPart;
  /** Brings the account's usage and the dictation gate up to date. */
  syncUsage(): Promise<unknown>;

  /** The operations of every other domain. */
  domains: readonly RegisterOperations[];
  /** Hears of a domain that could not register; the others still do. */
  reportError(source: string, error: unknown): void;
  /** Called at the end, whatever happened: the dashboard doesn't open before. */
  ready(): void;
}

export interface ConnectorsPart {
  handle(sender: Sender, action: string, payload: Record<string, unknown>): Promise<Answer<ConnectorFacts>>;
}

export function registerPageOperations(parts: PageOperationParts): void {
  const steps: RegisterOperations[] = [
    parts.windowsDictation ?? ((registry) => registry.notOnThisComputer(zpWindowsDictation.members.request)),
    // Only what is registered after this is observed.
    parts.analytics,
    (registry) => registerWindowOperations(registry, parts.window),
    (registry) => registerBackendRelay(registry, parts.backend),
    (registry) => registerPageReports(registry, parts.reports),
    (registry) => registerClipboardOperations(registry, parts.clipboard),
    (registry) => registerPopoverOperations(registry, parts.popover),
    (registry) => registerMeetingPromptOperations(registry, parts.meetingPrompt),
    (registry) => registerCriticalBatteryOperations(registry, parts.criticalBattery),
    (registry) => registerMeetingLinks(registry, parts.meetingLinks),
    (registry) => registerUpdateOperations(registry, parts.updates),
    (registry) => registerConnectors(registry, parts.connectors),
    (registry) => registerUsageSync(registry, parts.syncUsage),
    ...parts.domains,
  ];
  for (const register of steps) {
    try {
      register(parts.registry);
    } catch (error) {
      parts.reportError("pages.register", error);
    }
  }
  parts.ready();
}

function registerBackendRelay(registry: PageRegistry, parts: BackendRelayParts): void {
  const relay = createBackendRelay(parts);
  registry.handle(zpBackend.members.request, (_sender, call) => relay(call));
}

function registerConnectors(registry: PageRegistry, connectors: ConnectorsPart): void {
  registry.handle(
    zpConnectors.members.request,
    async (sender, { action, payload }) => {
      try {
        return await connectors.handle(sender, action, payload ?? {});
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      }
    },
    { refused: { ok: false, error: "Connectors can only be managed from the Tamsel dashboard." } },
  );
}

/** The dashboard reads nothing from the answer but that the sync is over. */
function registerUsageSync(registry: PageRegistry, syncUsage: () => Promise<unknown>): void {
  registry.handle(zpDash.members.syncUsageNow, async () => {
    await syncUsage().catch(() => {});
  });
}
