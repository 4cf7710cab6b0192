/** The app's own microphone, which a page records: the pill's, or the dashboard's where there is no pill. */

import { zpMicrophone } from "../../../common/contract/microphone.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { Host } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { floatToPcm } from "../agy/pcm.ts";
import type { Microphone } from "./recorder.ts";

export interface MicrophoneEvents {
  hear(pcm: Buffer): void;
  /** From 0 to 1, for the pill's wave. */
  level(value: number): void;
  failed(why: string): void;
}

export interface PageMicrophone extends Microphone {
  registerOperations(registry: PageRegistry): void;
}

/** Raises the level so that an ordinary voice moves the wave. */
const LEVEL_GAIN = 12;
const NO_PAGE = "Open Tamsel's window to dictate.";

export function createPageMicrophone(
  { pages, mainWindow }: Pick<Host, "pages" | "mainWindow">,
  events: MicrophoneEvents,
): PageMicrophone {
  const { onRecord, sound, failed } = zpMicrophone.members;
  let recording: { page: Page; stopListening(): void } | null = null;

  function stop(): void {
    if (!recording) return;
    const { page, stopListening } = recording;
    recording = null;
    stopListening();
    pages.pushTo(page, onRecord, false);
  }

  return {
    start() {
      const page = pages.all().find(({ kind }) => kind === "overlay") ?? mainWindow.dashboard();
      if (!page) {
        events.failed(NO_PAGE);
        return;
      }
      const gone = () => events.failed("");
      const ends = [page.onDestroyed(gone), page.onGone(gone)];
      recording = { page, stopListening: () => ends.forEach((end) => void end()) };
      pages.pushTo(page, onRecord, true);
    },
    stop,

    registerOperations(registry) {
      registry.onNotice(sound, ({ page }, samples) => {
        if (page !== recording?.page || !(samples instanceof Uint8Array) || samples.length === 0) return;
        let pcm: Buffer;
        try {
          pcm = floatToPcm(samples);
        } catch {
          // A single bad block is skipped.
          return;
        }
        events.level(loudnessOf(pcm));
        events.hear(pcm);
      });
      registry.onNotice(failed, ({ page }, why) => {
        if (page === recording?.page) events.failed(textOf(why));
      });
    },
  };
}

function loudnessOf(pcm: Buffer): number {
  const samples = new Int16Array(pcm.buffer, pcm.byteOffset, pcm.length / 2);
  const power = samples.reduce((sum, sample) => sum + (sample / 32_767) ** 2, 0) / samples.length;
  return Math.min(1, Math.sqrt(power) * LEVEL_GAIN);
}
