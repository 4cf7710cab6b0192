/** What a chat may do with the project: build, or only plan. */
import type { OutputMode } from "../../../../../common/contract/records/clis.ts";
import { switches } from "../../../../shared/switches.ts";
import type { ShownChat } from "../chats/selection.ts";
import { readLastModels } from "./last-models.ts";

/** For a page that got no list of modes at its start, so that its composer still works. */
const FALLBACK_MODE: OutputMode = {
  id: "build",
  label: "Build",
  description: "Makes the change and runs it to prove it works.",
  icon: "",
};

export function getAvailableModes(): OutputMode[] {
  return window.zpAgent.modes.length ? window.zpAgent.modes : [FALLBACK_MODE];
}

/** The mode with this id, the one that has replaced it, or else the default. */
export function resolveMode(id: string): OutputMode {
  const { legacyModes, defaultMode } = window.zpAgent;
  const modes = getAvailableModes();
  const named = (wanted?: string) => modes.find((mode) => mode.id === wanted);
  const word = id.trim().toLowerCase();
  return named(word) ?? named(legacyModes[word]) ?? named(defaultMode) ?? modes[0]!;
}

/** The id of the mode that the composer shows and sends. */
export function currentMode(chat: ShownChat): string {
  const stored = switches.agentModePicker ? (chat ?? readLastModels()).mode : "";
  return resolveMode(stored ?? "").id;
}
