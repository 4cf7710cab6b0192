/**
 * Runs inside a YouTube page, in a world of its own. It reads and works what the user sees, and asks YouTube for
 * nothing.
 */

import type { PodcastPick, PodcastState } from "../../../common/contract/records/voice.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { createLineLog } from "../../../common/rules/videos/caption-lines.ts";
import { CHANNEL, RESULTS, SELECTORS, SKIP_AD, videoTitle } from "../../../common/rules/videos/video-page.ts";

const LOOK_MS = 250;
/** Some six hours of talk. */
const MAX_LINES = 12_000;
const MAX_PICKS = 5;
const CHANNEL_CHARS = 80;
const LINE_CHARS = 300;
/** The share of its own volume that a video keeps while somebody talks. */
const DUCKED = 0.2;
const FADE_STEP_MS = 50;

const log = createLineLog({ max: MAX_LINES });
let loggedVideo = "";
let isWatching = false;
let fading: number | undefined;
let isLow = false;
/** The volume from before it was lowered, until it has been restored. */
let usual: number | null = null;

const one = <Found extends HTMLElement>(selector: string, from: ParentNode = document) =>
  from.querySelector<Found>(selector);
const videoId = () => (location.pathname === "/watch" && new URLSearchParams(location.search).get("v")) || "";
const player = () => one(SELECTORS.player);
const video = () =>
  (player()?.querySelector("video") ?? one<HTMLVideoElement>(SELECTORS.video)) as HTMLVideoElement | null;
const isAd = () => player()?.classList.contains(SELECTORS.adShowing) === true;
const textOf = (element: Element | null | undefined, most: number) =>
  oneLine(element?.textContent ?? "").slice(0, most);

/** Null on a page without a video. */
export function state(): (PodcastState & { skip: boolean }) | null {
  const shown = video();
  if (!shown) return null;
  return {
    videoId: videoId(),
    title: videoTitle(document.title),
    channel: textOf(one(CHANNEL), CHANNEL_CHARS),
    playing: !shown.paused && !shown.ended,
    ended: shown.ended,
    time: shown.currentTime,
    length: Number.isFinite(shown.duration) ? shown.duration : 0,
    volume: Math.round((usual ?? shown.volume) * 100),
    ad: isAd(),
    skip: one(SKIP_AD) !== null,
    hasCaptions: one(SELECTORS.captionButton)?.checkVisibility() === true,
  };
}

/** Follows the captions, and skips ads as soon as YouTube lets anybody. It goes on until the page is left. */
export function watch(): void {
  if (!isWatching) window.setInterval(look, LOOK_MS);
  isWatching = true;
}

function look(): void {
  const shown = video();
  if (isAd()) one(SKIP_AD)?.click();
  if (!shown || isAd()) return;
  // YouTube goes from one video to the next without a new page.
  if (videoId() !== loggedVideo) {
    loggedVideo = videoId();
    log.reset();
    showCaptions();
  }
  const lines = document.querySelectorAll(SELECTORS.captionLine);
  const found = lines.length > 0 ? lines : document.querySelectorAll(SELECTORS.captionSegment);
  log.update(
    [...found].map((line) => textOf(line, LINE_CHARS)),
    shown.currentTime,
  );
}

/** Turns the captions on, since only shown ones can be read. */
function showCaptions(): void {
  const button = one(SELECTORS.captionButton);
  if (button?.ariaPressed === "false") button.click();
}

export function play(): void {
  watch();
  // A page that has just loaded may start by itself, or the browser may refuse to start it.
  video()
    ?.play()
    .catch(() => {});
}

export function heard(seconds: number): { at: number; text: string }[] {
  const shown = video();
  if (!shown || isAd()) return [];
  return log.recent(shown.currentTime, seconds).map(({ start, text }) => ({ at: start, text }));
}

export function act(step: string, value: number): void {
  const shown = video();
  if (!shown) return;
  if (step === "pause") shown.pause();
  else if (step === "resume") play();
  else if (step === "back") shown.currentTime = Math.max(shown.currentTime - value, 0);
  else if (step === "forward") shown.currentTime = Math.min(shown.currentTime + value, shown.duration);
  else if (step === "volume") {
    const level = Math.min(Math.max(value / 100, 0), 1);
    clearInterval(fading);
    usual = isLow ? level : null;
    shown.volume = isLow ? level * DUCKED : level;
  }
}

export function duck(on: boolean, fadeMs: number): void {
  const shown = video();
  if (!shown || on === isLow) return;
  isLow = on;
  // Kept while the volume is still coming back. Otherwise each interruption would lower it from where it is
  // by then, and the video would become quieter each time.
  usual ??= shown.volume;
  const from = shown.volume;
  const target = on ? usual * DUCKED : usual;
  const start = performance.now();
  clearInterval(fading);
  // By the clock, because the timers of a page that nobody sees run only once a second.
  fading = window.setInterval(() => {
    const passed = Math.min((performance.now() - start) / Math.max(fadeMs, 1), 1);
    shown.volume = from + (target - from) * passed;
    if (passed < 1) return;
    clearInterval(fading);
    if (!on) usual = null;
  }, FADE_STEP_MS);
}

/** Null until the page shows the results for these words. Live streams have no length, and are left out. */
export function results(words: string): PodcastPick[] | null {
  const asked = new URLSearchParams(location.search).get("search_query");
  if (location.pathname !== "/results" || asked !== words || !one(RESULTS.page)) return null;
  const picks = new Map<string, PodcastPick>();
  for (const result of document.querySelectorAll(RESULTS.result)) {
    const title = one<HTMLAnchorElement>(RESULTS.title, result);
    const id = title?.href ? new URL(title.href).searchParams.get("v") : null;
    const length = /\d+(?::\d{2})+/.exec(textOf(one(RESULTS.length, result), 40))?.[0];
    if (!title || !id || !length || picks.has(id)) continue;
    const [views, age] = result.querySelectorAll(RESULTS.facts);
    picks.set(id, {
      n: picks.size + 1,
      title: textOf(title, 160),
      channel: textOf(one(RESULTS.channel, result), CHANNEL_CHARS),
      length,
      minutes: minutesOf(length),
      views: textOf(views, 40),
      age: textOf(age, 40),
      videoId: id,
    });
    if (picks.size === MAX_PICKS) break;
  }
  return [...picks.values()];
}

function minutesOf(length: string): number {
  const seconds = length.split(":").reduce((sum, part) => sum * 60 + Number(part), 0);
  return Math.round(seconds / 60);
}
