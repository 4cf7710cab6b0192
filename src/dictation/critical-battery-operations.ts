/** What the critical-battery popup asks for. */
import type { PageRegistry } from "../base/page-registry.ts";
import { zpCriticalBattery } from "../contract/zp-critical-battery.ts";

export interface CriticalBatteryParts {
  /** The last percentage reported, null when there was none. */
  percentage(): number | null;
  hide(): void;
  /** The popup comes back only below this percentage. */
  keepAwayAt(percentage: number): void;
}

export function registerCriticalBatteryOperations(
  registry: PageRegistry,
  battery: CriticalBatteryParts,
): void {
  registry.handle(zpCriticalBattery.members.dismiss, () => {
    battery.hide();
    battery.keepAwayAt(battery.percentage() ?? 0);
    return { ok: true };
  });
}
