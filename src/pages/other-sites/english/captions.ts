/** Reads what the player shows: its captions, which it also turns on, as the lines that were said. */
import { createLineLog } from "../../../common/rules/videos/caption-lines.ts";
import { SELECTORS } from "../../../common/rules/videos/video-page.ts";

/** A longer line can't be looked up. */
const MAX_LINE_CHARS = 300;
const SILENT_MS = 8000;
const MAX_WAKES = 2;
const WAKE_MS = 300;
/** If the video's time changes by this many seconds more than playing explains, somebody has moved it. */
const JUMP_SECONDS = 1;
const FASTEST = 2;
/**
 * For so many looks after a jump, the player may go on showing the line from before it. No time is counted: a busy
 * computer holds up the player as well.
 */
const LEFT_OVER_LOOKS = 4;

export interface Moment {
  player: HTMLElement;
  video: HTMLVideoElement;
  /** Since the last look. */
  passedMs: number;
}

export function createCaptions() {
  const log = createLineLog();
  let isDealtWith = false;
  let silentMs = 0;
  let wakes = 0;
  let areMissing = false;
  let lastTime = 0;
  let lastShown = "";
  /**
   * The caption from before a jump or from the last video. The player may still show it, so it isn't logged.
   */
  let leftOver = { shown: "", looks: 0 };

  const leavePlace = () => {
    leftOver = { shown: lastShown, looks: LEFT_OVER_LOOKS };
  };
  const buttonOf = (player: HTMLElement) => {
    const button = player.querySelector<HTMLElement>(SELECTORS.captionButton);
    return button?.checkVisibility() ? button : null;
  };

  function turnOn(player: HTMLElement): void {
    const button = buttonOf(player);
    if (isDealtWith || !button) return;
    isDealtWith = true;
    if (button.ariaPressed === "false") button.click();
  }

  /**
   * After an ad or a jump the player may say that captions are on, and yet draw none until they are turned on again.
   */
  function wake(player: HTMLElement, passedMs: number): void {
    const button = buttonOf(player);
    if (button?.ariaPressed !== "true") {
      if (passedMs > 0 && !player.querySelector(SELECTORS.captionButton)) areMissing = true;
      return;
    }
    silentMs += passedMs;
    if (silentMs < SILENT_MS) return;
    silentMs = 0;
    if (wakes === MAX_WAKES) {
      areMissing = true;
      return;
    }
    wakes++;
    button.click();
    setTimeout(() => button.ariaPressed === "false" && button.click(), WAKE_MS);
  }

  return {
    recent: log.recent,
    areMissing: () => areMissing,
    newVideo(): void {
      log.reset();
      leavePlace();
      isDealtWith = areMissing = false;
      silentMs = wakes = 0;
    },
    adShown(): void {
      silentMs = 0;
      leavePlace();
    },
    look({ player, video, passedMs }: Moment): void {
      turnOn(player);
      const lines = shownLines(player);
      const shown = lines.join("\n");
      const time = video.currentTime;
      if (Math.abs(time - lastTime) > JUMP_SECONDS + (passedMs / 1000) * FASTEST) leavePlace();
      if (shown !== leftOver.shown) leftOver.looks = 0;
      else if (!video.seeking && video.readyState >= video.HAVE_CURRENT_DATA) leftOver.looks--;
      lastTime = time;
      lastShown = shown;
      if (leftOver.looks <= 0 && !video.seeking) log.update(lines, time);
      if (lines.length > 0) silentMs = 0;
      else if (!video.paused && !video.seeking) wake(player, passedMs);
    },
  };
}

function shownLines(player: HTMLElement): string[] {
  const texts = (selector: string) =>
    [...player.querySelectorAll(selector)].map(({ textContent }) => textContent);
  const lines = texts(SELECTORS.captionLine);
  const segments = lines.length > 0 ? [] : texts(SELECTORS.captionSegment);
  return [...lines, ...(segments.length > 0 ? [segments.join(" ")] : [])].map((line) =>
    line.slice(0, MAX_LINE_CHARS),
  );
}
