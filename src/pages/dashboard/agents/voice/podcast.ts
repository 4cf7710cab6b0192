/** The preview tab that plays what Wren was asked for, and the sound that steps back while somebody talks. */
import type { Answer } from "../../../../common/contract/answers.ts";
import { watchedVideo } from "../../../../common/rules/voice/youtube.ts";
import { showScreen } from "../model/other-screens.ts";
import { ownState } from "../model/own-state.ts";
import { previewColumn } from "../model/preview/column.ts";
import { activeTab, findTab } from "../preview/tabs/places.ts";
import { holdRadioLow } from "../radio/radio.ts";

const podcast = ownState(() => ({ tabId: "" }));

/** With `orActive`, a video that the user opened in the tab in front counts too. Empty when there is none. */
export function podcastTab({ orActive = false } = {}): string {
  if (!findTab(podcast.tabId)) podcast.tabId = "";
  const inFront = activeTab();
  const isVideo = inFront?.type === "browser" && watchedVideo(inFront.url) !== "";
  return podcast.tabId || (orActive && isVideo ? inFront.id : "");
}

/** There is one such tab, and it plays on when the user goes to another project. */
export async function podcastOpen(address: string): Promise<Answer<{ tabId: string }>> {
  void showScreen("agents");
  const panel = await previewColumn();
  const known = podcastTab();
  const tab = (known && panel.navigateTab(known, address)) || panel.openUrl(address);
  if (!tab) return { ok: false, error: "The preview could not open YouTube." };
  tab.global = true;
  podcast.tabId = tab.id;
  return { ok: true, tabId: tab.id };
}

export function radioLow(on: boolean, fadeMs: number): void {
  holdRadioLow("voice", on, fadeMs);
  const id = podcastTab();
  if (id) window.zpVoice.podcast({ action: "duck", id, on, fadeMs }).catch(() => {});
}
