/** The switches of Settings. A value that can't be saved fails the call, and the page puts the switch back. */
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SettingsStore, SwitchName } from "../../base/settings-store.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { fieldsOf } from "../../rules/loose-json.ts";

const unlessFalse = (sent: unknown) => sent !== false;
const onlyIfTrue = (sent: unknown) => sent === true;

/** How each reads what a page sends. Turns ask the store when they start, so nobody has to be told of a change. */
const AGENT_SWITCHES = [
  ["AgentCaffeinate", "agentCaffeinate", unlessFalse],
  ["AgentMeetings", "agentMeetings", unlessFalse],
  ["AgentSelectionCopy", "agentSelectionCopy", unlessFalse],
  ["AgentNewButton", "agentNewButton", unlessFalse],
  ["AgentNewWorktree", "agentNewWorktree", onlyIfTrue],
  ["AgentModePicker", "agentModePicker", onlyIfTrue],
  ["AgentApprovalPicker", "agentApprovalPicker", onlyIfTrue],
  ["AgentChatsInProjects", "agentChatsInProjects", onlyIfTrue],
  ["AgentBackupModel", "agentBackupModel", onlyIfTrue],
  ["AgentCodeChanges", "agentCodeChanges", onlyIfTrue],
  ["AgentSendNow", "agentSendNow", onlyIfTrue],
] as const satisfies [operation: string, key: SwitchName, read: (sent: unknown) => boolean][];

/** Their setters answer that they are done, where the agents' answer the stored value. */
const GENERAL_SWITCHES = [
  ["LiveTranscript", "liveTranscript"],
  ["ShareCrashReports", "shareCrashReports"],
] as const satisfies [operation: string, key: SwitchName][];

export function registerSettingsSwitches(registry: PageRegistry, settings: SettingsStore): void {
  for (const [name, key, read] of AGENT_SWITCHES) {
    registry.handle(zpDash.members[`get${name}`], () => settings.isOn(key));
    registry.handle(zpDash.members[`set${name}`], (_, sent) => {
      settings.writeSettingsOrThrow({ [key]: read(sent) });
      return read(sent);
    });
  }

  for (const [name, key] of GENERAL_SWITCHES) {
    registry.handle(zpDash.members[`get${name}`], () => settings.isOn(key));
    registry.handle(zpDash.members[`set${name}`], (_, sent) => {
      settings.writeSettingsOrThrow({ [key]: unlessFalse(sent) });
      return true;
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
