/**
 * The main half of a talk with Wren: the user's key, and all that is paid with it. Each question asks anew whether Wren
 * is on.
 */

import type { Answer } from "../../common/contract/answers.ts";
import type { VoiceLogEntry, VoiceSettings, VoiceUsageEntry } from "../../common/contract/records/voice.ts";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { NOT_TURNED_ON } from "../../common/rules/voice/not-turned-on.ts";
import type { Host } from "../base/host.ts";
import { addLogLine } from "./action-log.ts";
import type { KeyStore } from "./key.ts";
import { openAiAt } from "./openai.ts";
import { SAMPLE_MODEL, sample } from "./samples.ts";
import type { SettingsStore } from "./settings.ts";
import { openOlderNotes } from "./talk/older-notes.ts";
import { type CallOffer, startCall, TRANSCRIBE_MODEL } from "./talk/start-call.ts";
import { instructionsFor, memoryBlock } from "./talk/talk-instructions.ts";
import { createTalkSums } from "./talk/talk-sums.ts";
import { THINK_MODEL, think } from "./think.ts";
import { createWrenUsage, type Spent } from "./usage/wren-usage.ts";

export interface VoiceAgentParts {
  settings: SettingsStore;
  keys: KeyStore;
  available(): boolean;
  /** Where OpenAI is. */
  openAiUrl: string;
}

export type VoiceAgent = ReturnType<typeof createVoiceAgent>;

const KEY_LOCKED =
  "Your OpenAI key is kept in your computer's secret store, which is locked. Unlock it, then try again.";

export function createVoiceAgent(host: Host, { settings, keys, available, openAiUrl }: VoiceAgentParts) {
  const { analytics, clock, dataDir, desktop, os } = host;
  const report = host.errors.reportError;
  const usage = createWrenUsage({ userDataDir: dataDir, now: clock.now, report });
  const notes = openOlderNotes(dataDir, report);
  const sums = createTalkSums(analytics);
  const openAi = openAiAt(openAiUrl);
  /** The choices of the talk that was set up last. They price and label it, whatever the user has chosen since. */
  let lastTalk: Pick<VoiceSettings, "model" | "voice"> | null = null;

  /** Notes what something has cost. A failure to write that down must not end a talk. */
  function spend(spent: Spent): number | null {
    try {
      return usage.add(spent).costUsd;
    } catch (error) {
      report("voice-usage", error);
      return null;
    }
  }

  function requireOn(): void {
    if (!available()) throw new PlainError(NOT_TURNED_ON);
  }

  /** The user's key, or empty when there is none. */
  async function keyAtHand(): Promise<string> {
    if (!keys.ending()) return "";
    await host.secrets.unlock();
    const key = keys.read();
    if (!key && host.secrets.isLocked()) throw new PlainError(KEY_LOCKED);
    return key;
  }

  return {
    async setKey(key: unknown) {
      requireOn();
      await host.secrets.unlock();
      keys.save(key);
      return { ok: true as const };
    },
    clearKey() {
      keys.clear();
      return { ok: true as const };
    },
    setSettings(changes: Partial<VoiceSettings>): Answer<VoiceSettings> {
      requireOn();
      return { ok: true, ...settings.change(changes) };
    },

    async sample(voice: unknown) {
      requireOn();
      return sample(voice, {
        folder: dataDir,
        clock,
        openAi,
        key: await keyAtHand(),
        settings: settings.read(),
        allow: desktop.files.allow,
        spent: (spent) => spend({ model: SAMPLE_MODEL, usage: spent }),
      });
    },

    async startCall(offer: CallOffer & { memory: string }) {
      requireOn();
      const chosen = settings.read();
      const answer = await startCall(offer, {
        openAi,
        key: await keyAtHand(),
        settings: chosen,
        instructions: (voice) =>
          instructionsFor({ ...chosen, voice, at: clock.now(), os }) + memoryBlock(offer.memory, notes.read),
      });
      if (answer.ok) lastTalk = { model: answer.model, voice: answer.voice };
      return answer;
    },

    async think(asked: Fields) {
      requireOn();
      return think(asked, {
        openAi,
        key: await keyAtHand(),
        spent: (spent) => sums.spent(spend({ model: THINK_MODEL, usage: spent }) ?? 0),
      });
    },

    remember(text: unknown) {
      requireOn();
      return { ok: true as const, kept: notes.add(text, clock.now()) };
    },
    forget() {
      notes.forget();
      return { ok: true as const };
    },
    readMemory: notes.read,

    logAction(entry: VoiceLogEntry) {
      if (!available()) return { ok: false };
      sums.acted({ ...entry });
      addLogLine(dataDir, { ...entry }, clock.now());
      return { ok: true };
    },

    addUsage(entry: VoiceUsageEntry): { ok: true; costUsd: number } | { ok: false } {
      const { kind, usage: used, talkMs, talk, end } = fieldsOf(entry);
      // Counted also when Wren was just turned off, since that may be what ended the talk.
      if (talkMs !== undefined) sums.end(talkMs, end);
      if (!available()) return { ok: false };

      const { model, voice } = lastTalk ?? settings.read();
      const priced = kind === "talk" ? model : kind === "heard" ? TRANSCRIBE_MODEL : "";
      const costUsd = spend({
        ...(priced && { model: priced, usage: fieldsOf(used) }),
        talkMs,
        talk: talk === true,
      });
      if (talk === true) sums.begin({ model, voice });
      if (priced && used && kind === "talk") sums.answered();
      if (costUsd === null) return { ok: false };
      sums.spent(costUsd);
      return { ok: true, costUsd };
    },

    usageSummary: usage.summary,
  };
}
