/** The switches of Settings. A value that can't be saved fails the call, and the page puts the switch back. */
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SettingsStore } from "../../base/settings-store.ts";
import { getterOf, SWITCH_NAMES, SWITCHES, setterOf } from "../../contract/switches.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { fieldsOf } from "../../rules/loose-json.ts";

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
  registerOverlaySwitches(registry, settings);
}

/** `overlayHidden` is the same switch the other way round, as earlier versions read and wrote it. */
function registerOverlaySwitches(registry: PageRegistry, settings: SettingsStore): void {
  function showsWaveform(): boolean {
    const { showWaveform, overlayHidden } = settings.readSettings();
    return showWaveform === undefined ? overlayHidden !== true : showWaveform !== false;
  }

  const save = (showWaveform: boolean) =>
    settings.writeSettingsOrThrow({ showWaveform, overlayHidden: !showWaveform });

  registry.handle(zpDash.members.getOverlayPrefs, () => ({ showWaveform: showsWaveform() }));
  registry.handle(zpDash.members.setOverlayPrefs, (_, prefs) => {
    const { showWaveform } = fieldsOf(prefs);
    save(typeof showWaveform === "boolean" ? showWaveform : showsWaveform());
    return { showWaveform: showsWaveform() };
  });
  registry.handle(zpDash.members.getOverlayHidden, () => !showsWaveform());
  registry.handle(zpDash.members.setOverlayHidden, (_, hidden) => {
    save(!hidden);
    return true;
  });
}
