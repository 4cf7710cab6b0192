/**
 * Installs everything that pages may call. It runs once, before any page loads, because a page calls its operations
 * as soon as it can.
 */
import type { PageRegistry } from "../../base/page-registry.ts";

export type RegisterOperations = (registry: PageRegistry) => void;

export interface PageOperationParts {
  registry: PageRegistry;
  /** In this order: an observer of the registry sees only what is registered after it. */
  operations: readonly RegisterOperations[];
  /** Hears of operations that could not be registered; the others still are. */
  reportError(source: string, error: unknown): void;
  /** Called at the end, whatever happened: the dashboard doesn't open before. */
  ready(): void;
}

export function registerPageOperations({
  registry,
  operations,
  reportError,
  ready,
}: PageOperationParts): void {
  for (const register of operations) {
    try {
      register(registry);
    } catch (error) {
      reportError("pages.register", error);
    }
  }
  ready();
}
