import { parseUrl } from "../url.ts";

/** Whether English learning can help with the page at this address. */
export function isWatchPage(address: string): boolean {
  const url = parseUrl(address);
  return (
    url?.protocol === "https:" &&
    /^(?:www\.|m\.)?youtube\.com$/.test(url.host) &&
    url.pathname === "/watch" &&
    Boolean(url.searchParams.get("v"))
  );
}
