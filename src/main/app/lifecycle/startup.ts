/** The start: the domains' phases, with the page operations and the launch window in their places between them. */
import type { Domains } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { registerPageOperations, runStartPhase } from "./phases.ts";

export interface StartupParts {
  domains: Domains;
  registry: PageRegistry;
  openLaunchWindow(): Promise<void>;
}

/** Resolves when the browser is up, and rejects when it can't start. The launch window is on its way by then. */
export async function runStartup(host: Host, parts: StartupParts): Promise<void> {
  await Promise.all([host.desktop.app.whenReady(), startBeforeWindow(host, parts)]);
  void startWindow(host, parts);
}

async function startBeforeWindow(host: Host, parts: StartupParts): Promise<void> {
  await runStartPhase(host, parts.domains, "prepare");
  await runStartPhase(host, parts.domains, "recover");
  await runStartPhase(host, parts.domains, "settle");
  host.desktop.bridge.setReceiver(parts.registry.receiver);
  await registerPageOperations(host, parts.domains, parts.registry);
  await runStartPhase(host, parts.domains, "serve");
}

async function startWindow(host: Host, { domains, openLaunchWindow }: StartupParts): Promise<void> {
  await openLaunchWindow().catch((error) => host.errors.reportError("start: launch window", error));
  // A quit that has begun meanwhile would not stop what this phase starts.
  if (!host.quit.isQuitting()) await runStartPhase(host, domains, "afterWindow");
}
