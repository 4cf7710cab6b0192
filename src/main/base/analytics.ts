/** Product events: counts and kinds, never the user's words. `rules/analytics/` says which there are and what they carry. */
import type { ProductEvent } from "../../common/rules/analytics/events.ts";

export interface EventOptions {
  /** Ties the events of one piece of work together. A UUID. */
  operationId?: string;
  /** Two events of one id count once. A UUID. */
  insertId?: string;
  /** When it happened, if that is not now. */
  time?: number;
  /** -1 for what belongs to no time of use. By default it is the session that is open. */
  sessionId?: number;
  /** Whose event it is, if not the signed-in account's. */
  owner?: string;
}

export interface Analytics {
  /** Never throws, and touches neither the disk nor the network. */
  track(name: ProductEvent, props?: Record<string, unknown>, options?: EventOptions): void;
}
