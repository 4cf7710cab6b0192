import { zpDash } from "../../../common/contract/app.ts";
import type { PageRegistry } from "../../base/page-registry.ts";

/** The dashboard reads nothing from the answer but that the sync is over. */
export function registerUsageSync(registry: PageRegistry, syncUsage: () => Promise<unknown>): void {
  registry.handle(zpDash.members.syncUsageNow, async () => {
    await syncUsage().catch(() => {});
  });
}
