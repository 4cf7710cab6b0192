/** The switches of Settings. A value that can't be saved fails the call, and the page puts the switch back. */

import { zpDash } from "../../../common/contract/app.ts";
import { getterOf, SWITCH_NAMES, SWITCHES, setterOf } from "../../../common/contract/switches.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SettingsStore } from "../../base/settings-store.ts";

export function registerSettingsSwitches(registry: PageRegistry, settings: SettingsStore): void {
  for (const name of SWITCH_NAMES) {
    const { byDefault, whenUnclear = byDefault, answersDone = false } = SWITCHES[name];
    registry.handle(zpDash.members[getterOf(name)], () => settings.isOn(name));
    registry.handle(zpDash.members[setterOf(name)], (_, sent) => {
      const enabled = typeof sent === "boolean" ? sent : whenUnclear;
      settings.setSwitch(name, enabled);
      return answersDone || enabled;
    });
  }
}
