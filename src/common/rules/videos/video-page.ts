/** All that the app assumes about YouTube's pages. They are another company's, and may change any day. */
export const SELECTORS = {
  player: "#movie_player",
  video: "video.html5-main-video",
  captionLine: ".caption-visual-line",
  /** Used when there are no caption lines. */
  captionSegment: ".ytp-caption-segment",
  captionButton: ".ytp-subtitles-button",
  /** These are classes of the player. */
  adShowing: "ad-showing",
  autohide: "ytp-autohide",
  fullscreen: "ytp-fullscreen",
} as const;

export const SKIP_AD = ".ytp-skip-ad-button, .ytp-ad-skip-button-modern, .ytp-ad-skip-button";
export const CHANNEL = "ytd-watch-metadata ytd-channel-name a, #owner #channel-name a";

/** A page of search results. All but the first two lie inside a result. */
export const RESULTS = {
  page: "ytd-search",
  result: "ytd-video-renderer",
  title: "a#video-title",
  channel: "ytd-channel-name a, #channel-name a",
  length: "ytd-thumbnail-overlay-time-status-renderer, .yt-badge-shape__text",
  /** Two of them: how often it was seen, and how old it is. */
  facts: "#metadata-line span.inline-metadata-item",
} as const;

/** From the tab's title, which also counts the user's notifications. */
export function videoTitle(title: string): string {
  return title
    .replace(/^\(\d+\+?\)\s*/, "")
    .replace(/\s*-\s*YouTube$/, "")
    .trim()
    .slice(0, 160);
}
