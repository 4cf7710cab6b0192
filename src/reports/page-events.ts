/** Product events that a page sends. A page may name only these. */
import type { Analytics } from "../base/analytics.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { zpDash } from "../contract/zp-dash.ts";
import { zp } from "../contract/zp-onboarding.ts";
import { fieldsOf, textOf } from "../rules/loose-json.ts";

const PAGE_EVENTS = new Set([
  "screen_viewed",
  "permission_requested",
  "permission_granted",
  "permission_denied",
  "dictation_setup_blocked",
  "model_download_started",
  "model_download_completed",
  "model_download_failed",
  "model_download_retried",
]);

export function registerPageEvents(registry: PageRegistry, analytics: Analytics): void {
  for (const { members } of [zpDash, zp]) {
    // Both contracts get the same handler, so an event counts alike from either page. What was
    // sent is read loosely: a missing name becomes empty text, which is not in the set, and props
    // that are no record become an empty one.
    registry.handle(members.track, (_, sent) => {
      const { name, props } = fieldsOf(sent);
      const isKnown = PAGE_EVENTS.has(textOf(name));
      if (isKnown) analytics.track(textOf(name), fieldsOf(props));
      // The page learns whether its event was accepted.
      return isKnown;
    });
  }
}
