import type { PageEvent } from "../../common/rules/analytics/page-events.ts";

/** One event of product analytics. It never fails its caller. */
export function productEvent(name: PageEvent, props: Record<string, unknown> = {}): void {
  window.zpDash.track(name, props).catch(() => {});
}
