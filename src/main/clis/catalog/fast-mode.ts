/** The paid faster speeds, which only some Claude and Codex models have. */
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { ModelRow } from "./built-in-models.ts";

export type ServiceTier = "default" | "priority" | "ultrafast";

export interface Speed {
  fast: boolean;
  ultrafast: boolean;
}

/** A tier that the model lacks runs at the standard speed, never at the other paid one. */
export function serviceTierOf(choice: ModelChoice | null, { fast, ultrafast }: Speed): ServiceTier {
  if (ultrafast) return choice?.ultrafast ? "ultrafast" : "default";
  return fast && choice?.fast ? "priority" : "default";
}

export function speedArgs(choice: ModelChoice | null, speed: Speed): string[] {
  // The tier is always passed, so that a tier in the user's own configuration never decides what a run costs.
  if (choice?.cli === "codex") return ["-c", `service_tier="${serviceTierOf(choice, speed)}"`];
  const isFastClaude = choice?.cli === "claude" && choice.fast && speed.fast;
  return isFastClaude ? ["--settings", JSON.stringify({ fastMode: true })] : [];
}

/** The speeds of one entry of Codex's own list. */
export function codexFast(entry: { service_tiers?: unknown }): Partial<ModelRow> {
  const tier = (id: ServiceTier) => recordsOf(entry.service_tiers).find((each) => each.id === id);
  return {
    fast: tier("priority") !== undefined,
    fastNote: textOf(tier("priority")?.description),
    ultrafast: tier("ultrafast") !== undefined,
    ultrafastNote: textOf(tier("ultrafast")?.description),
  };
}
