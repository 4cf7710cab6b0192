/** What a page is told of Wren. The orb asks right after the start, so this reads two small files at most. */
import type { VoiceStatus } from "../../common/contract/records/voice.ts";
import { MODELS, PAUSES, STYLE_CHARS, VOICES } from "../../common/rules/voice/voice-choices.ts";
import type { KeyStore } from "./key.ts";
import type { SettingsStore } from "./settings.ts";

export function voiceStatus(available: boolean, keys: KeyStore, settings: SettingsStore): VoiceStatus {
  const keyEnding = available ? keys.ending() : "";
  return {
    ok: true,
    available,
    hasKey: keyEnding !== "",
    keyEnding,
    voices: [...VOICES],
    models: [...MODELS],
    pauses: Object.keys(PAUSES) as VoiceStatus["pauses"],
    styleChars: STYLE_CHARS,
    ...settings.read(),
  };
}
