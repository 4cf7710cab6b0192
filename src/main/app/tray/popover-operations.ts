/** What the menu-bar popover asks for. */

import { zpMenu } from "../../../common/contract/menubar.ts";
import type { DashboardView } from "../../../common/contract/records/app.ts";
import type { PresentOptions } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";

export interface PopoverParts {
  hide(): void;
  /** Shows sign-in or onboarding instead where the user is not that far. False while the app quits. */
  openDashboard(view: DashboardView, how: PresentOptions): Promise<boolean>;
  /** May ask the user first. */
  quit(): void;
  reportError(source: string, error: unknown): void;
}

export function registerPopoverOperations(registry: PageRegistry, popover: PopoverParts): void {
  const open = async (view: DashboardView, reason: string) => {
    popover.hide();
    try {
      return await popover.openDashboard(view, { userAsked: true, reason });
    } catch (error) {
      popover.reportError("menubar.open", error);
      return false;
    }
  };

  registry.handle(zpMenu.members.openDashboard, () => open("today", "menubar-open-dashboard"));
  registry.handle(zpMenu.members.setup, () => void open("settings", "menubar-setup"));
  registry.handle(zpMenu.members.quit, () => popover.quit());
}
