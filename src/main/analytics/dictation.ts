/** The backend program counts what it does by itself, and hands its events over here. */
import { existsSync } from "node:fs";
import type { BackendEvent } from "../../common/contract/records/backend.ts";
import { isProductEvent } from "../../common/rules/analytics/events.ts";
import { isUuid } from "../../common/rules/analytics/values.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import type { ProductAnalytics } from "./product-analytics.ts";

/** `marker`: the file that says that this computer's first dictation has been counted. */
export function hearBackendEvent(
  analytics: ProductAnalytics,
  marker: string,
  clock: Clock,
): (event: BackendEvent) => void {
  function countFirstDictation(duration: unknown): void {
    if (existsSync(marker)) return;
    try {
      writeWhole(marker, JSON.stringify({ at: clock.now() }), { ownerOnly: true });
    } catch {
      // The disk is full. The next dictation tries again.
      return;
    }
    analytics.track("first_dictation_completed", { duration_ms: duration });
  }

  return (event) => {
    if (event.type !== "product_analytics" || !isProductEvent(event.name)) return;
    const { name, insert_id, occurred_at } = event;
    const props = fieldsOf(event.props);
    if (name === "dictation_started") analytics.interaction();
    analytics.track(
      name,
      {
        ...props,
        source: "dictation_backend",
        surface: props.entry_point === "overlay" ? "overlay" : "dashboard",
      },
      {
        ...(isUuid(insert_id) && { insertId: insert_id }),
        ...(Number.isFinite(occurred_at) && { time: occurred_at }),
      },
    );
    if (name === "dictation_paste_completed") countFirstDictation(props.release_to_paste_ms);
  };
}
