/** Where podcasts are looked for and played. The page opens these addresses, and the main process reads only them. */
import { oneLine } from "../one-line.ts";
import { parseUrl } from "../url.ts";

export const YOUTUBE = "https://www.youtube.com";
const MOST_WORDS_CHARS = 120;
/** YouTube's own filter: videos, and no channels or lists. */
const ONLY_VIDEOS = "EgIQAQ==";

/** What is searched for, as it stands in the address. */
export function podcastWords(topic: string): string {
  return oneLine(topic).slice(0, MOST_WORDS_CHARS);
}

export function searchAddress(topic: string, site = YOUTUBE): string {
  const words = encodeURIComponent(podcastWords(topic));
  return `${site}/results?search_query=${words}&sp=${encodeURIComponent(ONLY_VIDEOS)}`;
}

export function watchAddress(videoId: string, site = YOUTUBE): string {
  return `${site}/watch?v=${encodeURIComponent(videoId)}`;
}

export function isVideoId(text: unknown): text is string {
  return typeof text === "string" && /^[\w-]{6,20}$/.test(text);
}

/** The video that a page of exactly that site plays, or empty. */
export function watchedVideo(address = "", site = YOUTUBE): string {
  const url = parseUrl(address);
  const id = url?.searchParams.get("v");
  return url?.origin === site && url.pathname === "/watch" && isVideoId(id) ? id : "";
}
