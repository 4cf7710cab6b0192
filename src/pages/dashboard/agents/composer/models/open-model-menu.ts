/** The ways into the model menu, whose own code is read only after the page's start. */
import { menu as popups } from "../../../../design/menu.ts";
import { ownState } from "../../model/own-state.ts";
import { focusedPane } from "../../model/panes.ts";
import { loadModelCatalog } from "../../model/settings/model-catalog.ts";
import type { Role } from "../../model/settings/model-choices.ts";

/** The chip that was pressed before the menu's code was there. */
const awaited = ownState(() => ({ chip: null as HTMLElement | null }));

export const readModelMenu = () => import("./model-menu.ts");

/** A chip's click: the second one closes the menu. */
export function openModelMenu(chip: HTMLElement, tab: Role): void {
  void loadModelCatalog();
  void popups.toggle(chip, async () => {
    awaited.chip = awaited.chip === chip ? null : chip;
    const { showModelMenu } = await readModelMenu();
    if (awaited.chip !== chip) return;
    awaited.chip = null;
    showModelMenu(chip, { tab });
  });
}

/** The "/model" command. */
export async function openModelList(): Promise<void> {
  void loadModelCatalog();
  const { showModelMenu } = await readModelMenu();
  showModelMenu(focusedPane().part("agentModelBtn"), { view: "models", fromComposer: true });
}
