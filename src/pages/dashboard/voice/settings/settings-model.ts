/** What Settings > Wren shows, as the main process last told it. */
import type { VoiceSettings, VoiceStatus } from "../../../../common/contract/records/voice.ts";
import { inlineResult } from "../../../design/hud.ts";
import { answerOf } from "../../../shared/main-answers.ts";

export const SAVED = "Saved. Used the next time you start talking.";
export const NOT_SAVED = "Could not save. Try again.";
const HINT_BACK_MS = 4000;

export interface SettingsModel {
  /** Null until it was read. */
  readonly status: VoiceStatus | null;
  refresh(): Promise<void>;
  /** Resolves to the reason why the change wasn't saved, or to "". */
  save(change: Partial<VoiceSettings>): Promise<string>;
}

export function createSettingsModel(draw: () => void): SettingsModel {
  let status: VoiceStatus | null = null;
  return {
    get status() {
      return status;
    },
    async refresh() {
      const read = await window.zpVoice.status().catch(() => null);
      if (!read?.available) return;
      status = read;
      draw();
    },
    async save(change) {
      const answer = await answerOf(window.zpVoice.setSettings(change));
      if (!answer.ok) return answer.error || NOT_SAVED;
      // The answer holds the values as saved, since the main process tidies names and texts.
      if (status) status = { ...status, ...answer };
      draw();
      return "";
    },
  };
}

/** The quiet line under a row. It shows what has just happened, and then its usual text again. */
export function hintOf(row: HTMLElement, resting: () => string) {
  const line = row.querySelector<HTMLElement>(".t-set-row__sub")!;
  let isError = false;
  let back: number | undefined;

  function rest(): void {
    back = undefined;
    isError = false;
    line.replaceChildren(resting());
  }

  return {
    /** Shows a text for a moment. An error stays until the next text. */
    flash(text: string, { error = false } = {}): void {
      clearTimeout(back);
      isError = error;
      inlineResult(line, text, { error });
      back = error ? undefined : window.setTimeout(rest, HINT_BACK_MS);
    },
    /** Shows the usual text, unless something else is being shown. */
    draw(): void {
      if (back === undefined && !isError) rest();
    },
    clear: rest,
  };
}
