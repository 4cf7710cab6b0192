import { zpDash } from "../../../../common/contract/app.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";
import type { ThemeScheduler } from "./theme-schedule.ts";

export function registerThemeOperations(registry: PageRegistry, schedule: ThemeScheduler): void {
  registry.handle(zpDash.members.setAgentTheme, (_sender, id, options) =>
    schedule.report(id, { manual: options?.manual === true }),
  );
  registry.handle(zpDash.members.getThemeSchedule, () => schedule.get());
  registry.handle(zpDash.members.setThemeSchedule, (_sender, changes) => schedule.set(changes));
}
