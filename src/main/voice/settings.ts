/** How Wren is called, sounds and behaves, as the user chose it. */
import { join } from "node:path";
import type { VoiceSettings } from "../../common/contract/records/voice.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import {
  DEFAULT_NAME,
  MODELS,
  NAME_CHARS,
  PAUSES,
  STYLE_CHARS,
  VOICES,
} from "../../common/rules/voice/voice-choices.ts";
import type { Analytics } from "../base/analytics.ts";
import type { ReportError } from "../base/reporting.ts";
import { openStateFile } from "./state-file.ts";

export interface SettingsStore {
  read(): VoiceSettings;
  /** The settings as saved. Throws a sentence for a choice that there isn't. */
  change(changes: Partial<VoiceSettings>): VoiceSettings;
}

export interface SettingsParts {
  folder: string;
  report: ReportError;
  analytics: Analytics;
}

export function openVoiceSettings({ folder, report, analytics }: SettingsParts): SettingsStore {
  const file = openStateFile(join(folder, "voice-agent-settings.json"), report);
  const read = () => settingsFrom(file.read());
  return {
    read,
    change(changes) {
      const before = read();
      const next = changed(before, changes);
      file.write(next);
      for (const event of eventsFor(before, next)) analytics.track("setting_changed", event);
      return next;
    },
  };
}

function settingsFrom(stored: Fields): VoiceSettings {
  return {
    name: cleanName(stored.name) || DEFAULT_NAME,
    userName: cleanName(stored.userName),
    voice: VOICES.find((voice) => voice === stored.voice) ?? "marin",
    model: MODELS.find((model) => model === stored.model) ?? "gpt-realtime-mini",
    style: cleanStyle(stored.style),
    pause: isPause(stored.pause) ? stored.pause : "normal",
    seeScreen: stored.seeScreen === true,
    enabled: stored.enabled !== false,
  };
}

function changed(before: VoiceSettings, changes: Partial<VoiceSettings>): VoiceSettings {
  const has = (name: keyof VoiceSettings) => changes[name] !== undefined;
  const { voice = before.voice, model = before.model, pause = before.pause } = changes;
  if (!VOICES.includes(voice)) throw new PlainError("That voice is not one OpenAI offers.");
  if (!MODELS.includes(model)) throw new PlainError("That model is not one Wren offers.");
  if (!isPause(pause)) throw new PlainError("That pause is not one Wren offers.");
  return {
    name: has("name") ? cleanName(changes.name) || DEFAULT_NAME : before.name,
    userName: has("userName") ? cleanName(changes.userName) : before.userName,
    voice,
    model,
    style: has("style") ? cleanStyle(changes.style) : before.style,
    pause,
    seeScreen: has("seeScreen") ? changes.seeScreen === true : before.seeScreen,
    enabled: has("enabled") ? changes.enabled === true : before.enabled,
  };
}

function isPause(value: unknown): value is VoiceSettings["pause"] {
  return typeof value === "string" && Object.hasOwn(PAUSES, value);
}

/** The names go into the model's instructions, so nothing in them may look like more than a name. */
function cleanName(value: unknown): string {
  const letters = textOf(value)
    .replaceAll(/[^\p{L}\p{M}\p{N} .'-]/gu, "")
    .replaceAll(/ +/g, " ");
  return firstChars(letters, NAME_CHARS);
}

function cleanStyle(value: unknown): string {
  const paragraph = textOf(value)
    .replaceAll(/[\p{Cc}\p{Cf}]/gu, " ")
    .replaceAll(/\s+/g, " ");
  return firstChars(paragraph, STYLE_CHARS);
}

function firstChars(text: string, count: number): string {
  return [...text.trim()].slice(0, count).join("").trim();
}

/** What the user wrote stays on this computer: only that it changed is counted. */
function eventsFor(before: VoiceSettings, after: VoiceSettings): Record<string, unknown>[] {
  const events: [keyof VoiceSettings, Record<string, unknown>][] = [
    ["voice", { setting_key: "wren_voice", value_enum: after.voice }],
    ["model", { setting_key: "wren_model", value_enum: after.model }],
    ["pause", { setting_key: "wren_pause", value_enum: after.pause }],
    ["seeScreen", { setting_key: "wren_see_screen", enabled: after.seeScreen }],
    ["name", { setting_key: "wren_name" }],
    ["userName", { setting_key: "wren_user_name" }],
    ["style", { setting_key: "wren_style" }],
  ];
  return events.filter(([name]) => before[name] !== after[name]).map(([, event]) => event);
}
