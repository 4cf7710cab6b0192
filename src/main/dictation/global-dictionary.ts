/** The words that the cloud service corrects for everybody, brought to the backend program. */

import { listOf } from "../../common/rules/loose-json.ts";
import type { Backend } from "../backend/index.ts";
import type { Host } from "../base/host.ts";
import type { Cloud } from "../cloud/index.ts";

const DAY_MS = 24 * 60 * 60_000;
const REQUEST_MS = 3000;

export interface GlobalDictionaryNeeds {
  backend: Pick<Backend, "backendRequest" | "status">;
  cloud: Pick<Cloud, "fetchGlobalDictionary">;
}

export function followGlobalDictionary(
  { clock, log, quit }: Pick<Host, "clock" | "log" | "quit">,
  { backend, cloud }: GlobalDictionaryNeeds,
): void {
  let isDaily = false;

  /** Without an answer the backend keeps the words that it has. */
  async function bring(): Promise<void> {
    const words = await cloud.fetchGlobalDictionary();
    if (!words) return;
    const { status, error } = await backend.backendRequest(
      "POST",
      "/api/dictionary/global",
      words,
      REQUEST_MS,
    );
    const count = listOf(words.entries).length;
    log(
      status === 200
        ? `[tamsel] global dictionary synced (${count} entries)`
        : `[tamsel] global dictionary sync failed: ${error ?? status}`,
    );
  }

  backend.status.onChange((now) => {
    if (now !== "ready") return;
    void bring();
    if (!isDaily) quit.cancelOnQuit(clock.every(DAY_MS, bring));
    isDaily = true;
  });
}
