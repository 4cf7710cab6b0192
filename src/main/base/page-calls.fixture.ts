import type { PageKind } from "../../common/contract/operations.ts";
import type { Page, Sender } from "../../platform/desktop.ts";
import { createPageRegistry, type PageRegistry } from "./page-registry.ts";

/** A caller as the host describes it: the top frame of one of the app's pages, unless told otherwise. */
export function senderFrom(kind: PageKind, { isAppPage = true, isTopFrame = true } = {}): Sender {
  const page = { id: 7, kind, isAppPage, isDestroyed: () => false } as Page;
  return { page, kind, isTopFrame, url: `app://${kind}` };
}

/** Registers operations on a registry of their own and calls them as a page does, by name. */
export function callsFrom(kind: PageKind, register: (registry: PageRegistry) => void) {
  const registry = createPageRegistry();
  register(registry);
  const sender = senderFrom(kind);
  return {
    request: (name: string, ...values: unknown[]) => registry.receiver.request(sender, name, values),
    notice: (name: string, ...values: unknown[]) => registry.receiver.notice(sender, name, values),
  };
}
