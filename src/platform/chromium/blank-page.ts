/** What a new window shows until the host's own page has loaded. */
import { createHash } from "node:crypto";
import type { Look } from "../desktop.ts";

export interface BlankPage {
  /** No other window has this address, so the browser's page is known by it. */
  url: string;
  /** The part of the address that ends up in the window's class. */
  name: string;
  /** The key under which the browser remembers where windows with this name were. */
  placementKey: string;
  /** The name by which a Wayland desktop finds the entry of the window's app. */
  desktopId: string;
}

/**
 * Refuses keys and the context menu in a window or a frame that has no page yet. Otherwise the browser itself
 * would act on them.
 */
export const IGNORE_INPUT_WHILE_EMPTY = `for (const type of ["keydown", "contextmenu"])
  addEventListener(type, (event) => {
    if (self === top ? !document.body?.firstElementChild : document.URL === "about:blank") event.preventDefault();
  });`;

/** The browser names a window by its address up to the question mark, so the name stands there, in a comment. */
export function blankPage(
  kind: "main" | "other",
  number: number,
  { background }: Look,
  profile: string,
): BlankPage {
  // Two copies of the app have a profile each. It stays the same, or the browser would forget where its windows were.
  const name = `tamsel-${createHash("sha256").update(profile).digest("hex").slice(0, 8)}-${kind}`;
  const path = `text/html,<!--${name}`;
  const html = `${number}--><title>Tamsel</title><style>html{background:${background}}</style><script>${IGNORE_INPUT_WHILE_EMPTY}</script>`;
  // The browser reports the address as it has normalised it, which would change an apostrophe too.
  const query = encodeURIComponent(html).replaceAll("'", "%27");
  const placementKey = `_${path}`;
  return {
    url: `data:${path}?${query}`,
    name,
    placementKey,
    desktopId: `chrome-${placementKey.replace(/[/<]/g, "_")}-Default`,
  };
}
