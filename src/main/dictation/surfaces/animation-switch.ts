/** The switch "Show dictation animation". Earlier versions read and wrote it the other way round, as `overlayHidden`. */

import { zpDash } from "../../../common/contract/app.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SettingsStore } from "../../base/settings-store.ts";

export function showsAnimation(settings: Pick<SettingsStore, "readSettings">): boolean {
  const { showWaveform, overlayHidden } = settings.readSettings();
  return showWaveform === undefined ? overlayHidden !== true : showWaveform !== false;
}

export function registerAnimationSwitch(
  registry: PageRegistry,
  settings: Pick<SettingsStore, "readSettings" | "writeSettingsOrThrow">,
  changed: () => void,
): void {
  const { members } = zpDash;
  const isOn = () => showsAnimation(settings);

  function save(showWaveform: boolean): void {
    settings.writeSettingsOrThrow({ showWaveform, overlayHidden: !showWaveform });
    changed();
  }

  registry.handle(members.getOverlayPrefs, () => ({ showWaveform: isOn() }));
  registry.handle(members.setOverlayPrefs, (_, prefs) => {
    const { showWaveform } = fieldsOf(prefs);
    save(typeof showWaveform === "boolean" ? showWaveform : isOn());
    return { showWaveform: isOn() };
  });
  registry.handle(members.getOverlayHidden, () => !isOn());
  registry.handle(members.setOverlayHidden, (_, hidden) => {
    save(!hidden);
    return true;
  });
}
